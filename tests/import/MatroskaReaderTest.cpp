#include "ReaderProof.h"
#include "core/BitStream.h"
#include "import/readers/mkv/CMKVImporter.h"
#include "media/mpeg/MPEGAnalysis.h"

TEST(MatroskaReader, SamplesAreThePacketsThatFFprobeFinds) {
    ExpectMoviesOfClips("mkv", {{"-c:v libx264 -bf 2 -g 12 -c:a aac", FourCC("avc1"), FourCC("mp4a")},
                                // Written live, with clusters that begin before the last one
                                {"-c:v libx264 -bf 2 -g 12 -c:a aac -seekable 0 -cluster_size_limit 5000",
                                 FourCC("avc1"), FourCC("mp4a")},
                                {"-c:v mpeg4 -bf 2 -c:a libmp3lame", FourCC("mp4v"), FourCC(".mp3")},
                                {"-c:v mpeg2video -bf 2 -c:a ac3", FourCC("mp2v"), FourCC("ac-3")},
                                {"-c:v mjpeg -c:a pcm_s24le", FourCC("dmb1"), FourCC("lpcm")},
                                {"-c:v libvpx -deadline realtime -cpu-used 8 -g 12 -c:a libvorbis",
                                 FourCC("VP80"), FourCC("XiVs")},
                                {"-c:v wmv2 -c:a flac", FourCC("WMV2"), FourCC("XiFL")},
                                {"-c:v rawvideo -pix_fmt yuv420p -c:a mp2", FourCC("I420"), FourCC(".mp2")}});
}

// What is copied from a QuickTime movie comes without its table of colors.
TEST(MatroskaReader, PicturesOfIndexedColorsHaveTheStandardOnes) {
    const ScratchFolder folder;
    const auto movie = BuildMovie(MakeClip(folder / "clip.mkv", "-c:v smc -an"));
    ASSERT_TRUE(movie);
    const Handle description = movie->GetTrack(0).GetMedia().GetSampleDescription();
    const SampleDescriptionReader fields(description.GetBytes());
    EXPECT_EQ(fields.Get16(ImageField::kWidth), 320);
    EXPECT_EQ(fields.Get16(ImageField::kDepth), 8);
    EXPECT_EQ(fields.Get16(ImageField::kColorTable), 0xFFFF);

    // Nor does it say how deep the colors are, which nothing else tells of these.
    CMKVImporter animation(TFSSpec(MakeClip(folder / "rle.mkv", "-c:v qtrle -an")));
    ASSERT_EQ(animation.Open(1), noErr);
    ImporterMovieInfo info;
    animation.GetStreamInfo(info);
    EXPECT_EQ(info.video.codec, 0u);
    EXPECT_EQ(animation.GetRefusedVideoCodec(), FourCC("rle "));
}

TEST(MatroskaReader, EveryWayToStoreBlocks) {
    ScratchFolder folder;
    const std::string source = MakeClip(folder / "source.mkv", "-c:v libx264 -bf 2 -g 12 -c:a libmp3lame");
    const std::string path = folder / "clip.mkv";
    for (const char* options :
         {"", "--engage lacing_xiph", "--engage lacing_ebml", "--engage no_simpleblocks",
          "--compression 0:zlib --compression 1:zlib", "--timestamp-scale 100000"}) {
        SCOPED_TRACE(options);
        RunCommand("mkvmerge -q -o " + Quoted(path) + " " + options + " " + Quoted(source));
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        ASSERT_EQ(movie->GetTrackCount(), 2u);
        ExpectSamplesArePackets(movie->GetTrack(0), path, "v:0");
        ExpectSamplesArePackets(movie->GetTrack(1), path, "a:0");
    }
}

// x264 writes its settings in front of the first picture.
TEST(MatroskaReader, KeyPicturesAreFoundWhereNoneOrAllAreMarked) {
    ScratchFolder folder;
    const std::string path = MakeClip(folder / "clip.mkv", "-c:v libx264 -bf 2 -g 12 -c:a aac");
    const auto marked = BuildMovie(path);
    ASSERT_TRUE(marked);
    const SampleTable& right = marked->GetTrack(0).GetMedia().GetSamples();
    auto bytes = ReadWholeFile(path);
    for (const uint8_t flags : {0, 0x80}) {
        for (size_t i = 0; i < right.GetEntryCount(); ++i)
            bytes[size_t(right.GetEntry(i).offset) - 1] = flags;  // they end a SimpleBlock's header
        WriteWholeFile(path, bytes);
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        const SampleTable& samples = movie->GetTrack(0).GetMedia().GetSamples();
        ASSERT_EQ(samples.GetEntryCount(), right.GetEntryCount());
        for (size_t i = 0; i < right.GetEntryCount(); ++i)
            EXPECT_EQ(samples.GetEntry(i).IsSync(), right.GetEntry(i).IsSync()) << i;
    }
}

// Without it the standard means 8000 Hz.
TEST(MatroskaReader, AudioKeepsItsLengthWhereTheContainerDoesNotTellTheRate) {
    ScratchFolder folder;
    const std::string path = folder / "clip.mkv";
    for (const char* codec : {"aac", "ac3", "mp2"}) {
        SCOPED_TRACE(codec);
        auto bytes = ReadWholeFile(MakeClip(path, "-c:v mpeg4 -ar 48000 -c:a " + std::string(codec)));
        constexpr uint8_t kSamplingFrequency[] = {0xB5, 0x88, 0x40, 0xE7, 0x70}, kVoid = 0xEC;
        const auto rate = std::ranges::search(bytes, kSamplingFrequency).begin();
        ASSERT_NE(rate, bytes.end());
        *rate = kVoid;
        WriteWholeFile(path, bytes);
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        EXPECT_EQ(movie->GetTrack(1).GetMedia().GetTimeScale(), 48000);
        EXPECT_NEAR(movie->GetSeconds(), 2, 0.1);
    }
}

// No free tool writes it: silence at 24 kHz, and in a fill element the replication that doubles the rate.
TEST(MatroskaReader, TellsTheWholeRateOfHEAAC) {
    const ScratchFolder folder;
    for (const bool isHE : {true, false}) {
        std::array<uint8_t, 13> frame{0xFF, 0xF1, 0x58, 0x40, 0x01, 0xBF, 0xFC};  // of LC, mono, 13 bytes
        CBitStream out(&frame[7], 6);
        out.PutBits(29, 0);               // single_channel_element
        out.PutBits(3, 6);                // ID_FIL
        out.PutBits(4, 1);                // count
        out.PutBits(8, isHE ? 0xD0 : 0);  // EXT_SBR_DATA
        out.PutBits(3, 7);                // ID_END
        std::vector<uint8_t> sound;
        for (int i = 0; i < 50; ++i) sound.insert(sound.end(), frame.begin(), frame.end());
        WriteWholeFile(folder / "sound.aac", sound);
        for (const char* name : {"film.mkv", "film.ts"})
            RunFFmpeg("-f lavfi -i color=duration=2 -i " + folder / "sound.aac" + " -c:v mpeg4 -c:a copy " +
                      folder / name);
        const int32_t rate = isHE ? 48000 : 24000;
        ImporterMovieInfo info;
        const auto reader = COwnReader::ForSource(TFSSpec(folder / "film.mkv"));
        ASSERT_EQ(reader->Open(-1), noErr);
        ASSERT_EQ(reader->GetStreamInfo(info), noErr);
        EXPECT_EQ(info.audio.at(0).sampleRate, rate);
        EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(folder / "film.ts")).info.audio.at(0).sampleRate, rate);
    }
}

TEST(MatroskaReader, HeadersThatMissOrMistakeSomething) {
    ScratchFolder folder;
    const std::string source = MakeClip(folder / "whole.mkv",
                                        "-c:v mpeg4 -c:a ac3 -cluster_time_limit 500 -output_ts_offset 1"),
                      path = folder / "clip.mkv";
    const auto whole = ReadWholeFile(source);
    using Bytes = std::vector<uint8_t>;
    const Bytes language = {0x9C, 0x81, 0, 0x22, 0xB5, 0x9C, 0x83, 'u', 'n', 'd'};
    const struct {
        const char* what;
        Bytes written, instead;  // where it stands last: in the audio's track
    } cases[] = {
        {"a Segment's size of 0", {0x18, 0x53, 0x80, 0x67}, {0x18, 0x53, 0x80, 0x67, 1, 0, 0, 0, 0, 0, 0, 0}},
        {"no PixelWidth", {0xB0, 0x82, 1, 0x40}, {0xEC}},
        {"a Duration of a millisecond", {0x44, 0x89, 0x88}, {0x44, 0x89, 0x88, 0x3F, 0xF0, 0, 0, 0, 0, 0, 0}},
        {"CodecDelay", language, {0x56, 0xAA, 0x84, 0x1D, 0xCD, 0x65, 0, 0xEC, 0x81, 0}},
        {"TrackTimestampScale", language, {0x23, 0x31, 0x4F, 0x84, 0x3F, 0x40, 0, 0, 0xEC, 0x80}},
    };
    for (const auto& [what, written, instead] : cases) {
        SCOPED_TRACE(what);
        auto bytes = whole;
        const auto place = std::ranges::find_end(bytes, written).begin();
        ASSERT_NE(place, bytes.end());
        std::ranges::copy(instead, place);
        WriteWholeFile(path, bytes);
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        ASSERT_EQ(movie->GetTrackCount(), 2u);
        const std::string& judged = std::string_view(what) == "no PixelWidth" ? source : path;  // or refused
        ExpectSamplesArePackets(movie->GetTrack(0), judged, "v:0");
        ExpectSamplesArePackets(movie->GetTrack(1), judged, "a:0");
        EXPECT_EQ(std::to_string(int(movie->GetTrack(0).GetWidth())),
                  Probe(judged, "-select_streams v:0 -show_streams").at(0).at("width"));
    }
}

// Films of phones that were held upright, put into Matroska.
TEST(MatroskaReader, PicturesAreTurnedAsTheFileSays) {
    ScratchFolder folder;
    const std::string source = MakeClip(folder / "source.mkv", "-c:v libx264 -an", 0.2),
                      path = folder / "turned.mkv";
    const struct {
        const char* roll;  // counter-clockwise
        Rect firstPixel;
        int width, height, rotation;
    } cases[] = {{"-90", {0, 239, 1, 240}, 240, 320, 90},
                 {"180", {239, 319, 240, 320}, 320, 240, 180},
                 {"-90 --projection-pose-yaw 0:180", {319, 239, 320, 240}, 240, 320, 90},  // mirrored
                 {"90", {319, 0, 320, 1}, 240, 320, 270}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.roll);
        RunCommand("mkvmerge -q -o " + Quoted(path) +
                   " --projection-type 0:0 --projection-pose-roll 0:" + row.roll + " " + Quoted(source));
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        EXPECT_EQ(movie->GetTrack(0).GetMatrix().Transform({0, 0, 1, 1}), row.firstPixel);
        const auto reader = COwnReader::ForSource(TFSSpec(path));
        ImporterMovieInfo info;
        ASSERT_EQ(reader->Open(1), noErr);
        ASSERT_EQ(reader->GetStreamInfo(info), noErr);
        EXPECT_EQ(info.video.width, row.width);
        EXPECT_EQ(info.video.height, row.height);
        EXPECT_EQ(reader->GetKeyFrameAtTime(0).rotation, row.rotation);
    }
}

// Browsers and other live writers leave the sizes open.
TEST(MatroskaReader, ClustersOfUnknownSize) {
    ScratchFolder folder;
    const std::string path =
        MakeClip(folder / "live.webm",
                 "-c:v libvpx -deadline realtime -cpu-used 8 -g 10 -c:a libvorbis -cluster_time_limit 300");
    auto bytes = ReadWholeFile(path);
    int count = 0;
    for (const std::vector<uint8_t>& id :
         {std::vector<uint8_t>{0x1F, 0x43, 0xB6, 0x75}, {0x18, 0x53, 0x80, 0x67}}) {
        for (auto place = bytes.begin();;) {
            place = std::search(place, bytes.end(), id.begin(), id.end());
            if (place == bytes.end()) break;
            place += 4;
            const int length = std::countl_zero(*place) + 1;
            *place = uint8_t(0xFF >> (length - 1));
            std::fill_n(place + 1, length - 1, 0xFF);
            ++count;
        }
    }
    ASSERT_GT(count, 4);
    WriteWholeFile(path, bytes);
    const auto movie = BuildMovie(path);
    ASSERT_TRUE(movie);
    ExpectSamplesArePackets(movie->GetTrack(0), path, "v:0");
    ExpectSamplesArePackets(movie->GetTrack(1), path, "a:0");
}

// A live recording doesn't say where it ends. One that was stopped may break off inside of a cluster.
TEST(MatroskaReader, OfJoinedLiveRecordingsTheFirstIsRead) {
    ScratchFolder folder;
    const std::string path = folder / "joined.mkv", live = "-c:v mpeg4 -g 5 -c:a libmp3lame -live 1 ";
    const auto first = ReadWholeFile(MakeClip(folder / "first.mkv", live + "-cluster_time_limit 500"));
    const auto second = ReadWholeFile(MakeClip(folder / "second.mkv", live));
    for (const size_t missing : {0, 3000}) {
        SCOPED_TRACE(missing);
        auto bytes = first;
        bytes.resize(first.size() - missing);
        WriteWholeFile(path, bytes);
        const auto alone = BuildMovie(path);
        bytes.insert(bytes.end(), second.begin(), second.end());
        WriteWholeFile(path, bytes);
        const auto joined = BuildMovie(path);
        ASSERT_TRUE(alone && joined);
        for (size_t i = 0; i < 2; ++i) {
            EXPECT_EQ(joined->GetTrack(i).GetMedia().GetSampleCount(),
                      alone->GetTrack(i).GetMedia().GetSampleCount());
        }
        EXPECT_EQ(joined->GetDuration(), alone->GetDuration());
        EXPECT_TRUE(joined->GetDamage().breaksOff);
    }
}

// A stream breaks off, comes back with a clock that begins anew, and is written on into the same file.
TEST(MatroskaReader, RecordingsInOneFileFollowEachOther) {
    ScratchFolder folder;
    const std::string path = folder / "joined.mkv";
    for (const char* coding : {"-c:v libx264 -bf 2 -c:a aac", "-c:v libx264 -bf 2 -an"}) {
        SCOPED_TRACE(coding);
        auto bytes = ReadWholeFile(MakeClip(path, std::string(coding) + " -cluster_time_limit 700"));
        const auto alone = BuildMovie(path);
        constexpr uint8_t kSegment[] = {0x18, 0x53, 0x80, 0x67}, kCluster[] = {0x1F, 0x43, 0xB6, 0x75},
                          kCues[] = {0x1C, 0x53, 0xBB, 0x6B};
        std::fill_n(std::ranges::search(bytes, kSegment).end() + 1, 7, 0xFF);  // unknown size
        const std::vector<uint8_t> clusters(std::ranges::search(bytes, kCluster).begin(),
                                            std::ranges::find_end(bytes, kCues).begin());
        bytes.erase(std::ranges::find_end(bytes, kCues).begin(), bytes.end());
        for (int i = 0; i < 2; ++i) bytes.insert(bytes.end(), clusters.begin(), clusters.end());
        WriteWholeFile(path, bytes);
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(alone && movie);
        EXPECT_NEAR(movie->GetSeconds(), 3 * alone->GetSeconds(), 0.1);
        for (size_t i = 0; i < alone->GetTrackCount(); ++i) {
            const SampleTable& samples = movie->GetTrack(i).GetMedia().GetSamples();
            const Media& media = alone->GetTrack(i).GetMedia();
            ASSERT_EQ(samples.GetEntryCount(), 3 * media.GetSamples().GetEntryCount());
            for (size_t sample = 0; sample < samples.GetEntryCount(); ++sample)
                EXPECT_GT(samples.GetEntry(sample).GetLength(), media.GetTimeScale() / 100) << sample;
        }
        EXPECT_TRUE(movie->GetDamage().holes.empty());
    }
}

// Only what is damaged is missing, and no number in it moves the rest.
TEST(MatroskaReader, ReadsOnBehindDamage) {
    ScratchFolder folder;
    const std::string path = folder / "damaged.mkv";
    const auto whole = ReadWholeFile(
        MakeClip(folder / "whole.mkv", "-c:v mpeg4 -g 5 -c:a libmp3lame -cluster_time_limit 200"));
    std::vector<std::ptrdiff_t> clusters;
    constexpr uint8_t kCluster[] = {0x1F, 0x43, 0xB6, 0x75};
    for (auto at = whole.begin(); (at = std::search(at, whole.end(), kCluster, kCluster + 4)) != whole.end();)
        clusters.push_back(at++ - whole.begin());
    ASSERT_GE(clusters.size(), 8u);
    constexpr uint8_t kTime[] = {0xE7, 0x82};
    const std::ptrdiff_t time =
        std::search(whole.begin() + clusters[3], whole.end(), kTime, kTime + 2) - whole.begin();
    const std::ptrdiff_t block = time + 4;
    ASSERT_EQ(whole[size_t(block)], 0xA3);
    const auto put = [](std::ptrdiff_t place, std::vector<uint8_t> bytes) {
        return [=](std::vector<uint8_t>& file) { std::ranges::copy(bytes, file.begin() + place); };
    };
    const struct {
        const char* damage;
        std::function<void(std::vector<uint8_t>&)> apply;
        size_t leastPictures;
    } kCases[] = {
        {"a cluster's time", put(time + 2, {0xFF, 0xFF}), 40},
        {"a second time in a cluster", put(block, {0xE7, 0x88, 0, 0, 1, 0, 0, 0, 0, 0}), 40},
        {"a block's header", put(block + 3, {0, 0x7F, 0xFF}), 50},
        {"a piece that is gone",
         [&](std::vector<uint8_t>& file) {
             file.erase(file.begin() + clusters[3] + 2000, file.begin() + clusters[5] - 2000);
         },
         35},
    };
    for (const auto& [damage, apply, leastPictures] : kCases) {
        SCOPED_TRACE(damage);
        auto bytes = whole;
        apply(bytes);
        WriteWholeFile(path, bytes);
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        EXPECT_NEAR(movie->GetSeconds(), 2, 0.1);
        EXPECT_GE(movie->GetTrack(0).GetMedia().GetSampleCount(), int64_t(leastPictures));
        EXPECT_FALSE(movie->GetDamage().holes.empty());
    }
}

// Each head leads to the same children, which end in garbage. Reading them for each would take hours.
TEST(MatroskaReader, ManyClustersMayClaimTheSameChildren) {
    constexpr uint64_t kHeads = 60'000, kVoids = 600'000, kHeadLength = 24;
    ScratchFolder folder;
    const std::string path = MakeClip(folder / "clip.mkv", "-c:v mpeg4 -live 1");
    auto bytes = ReadWholeFile(path);
    constexpr uint8_t kCluster[] = {0x1F, 0x43, 0xB6, 0x75};
    const auto first = std::search(bytes.begin(), bytes.end(), kCluster, kCluster + 4);
    ASSERT_NE(first, bytes.end());
    const uint64_t tail = 2 * kVoids + 100;
    ByteWriter heads;
    for (uint64_t behind = (kHeads - 1) * kHeadLength; heads.GetSize() < kHeads * kHeadLength;
         behind -= kHeadLength) {
        heads.Bytes(kCluster).BE64(uint64_t(1) << 56 | (12 + behind + tail));
        heads.U8(0xE7).U8(0x81).U8(0).U8(0xEC).BE64(uint64_t(1) << 56 | behind);
    }
    for (uint64_t i = 0; i < kVoids; ++i) heads.U8(0xEC).U8(0x80);
    heads.Zeros(100);
    bytes.insert(first, heads.Get().begin(), heads.Get().end());
    WriteWholeFile(path, bytes);
    EXPECT_TRUE(BuildMovie(path));
}

TEST(MatroskaReader, ASlideShowKeepsItsReorderedPictures) {
    ScratchFolder folder;
    const std::string path = folder / "slides.mkv",
                      slides = "-f lavfi -i testsrc2=s=320x180:", sound = "-f lavfi -i sine=d=200 ";
    const struct {
        std::string inputs, order;
        size_t pictures;
    } films[] = {
        {slides + "r=1/20:d=200 ", "-bf 2", 10},
        {slides + "r=1/20:d=200 " + sound, "-bf 2", 10},      // all slides come behind the sound
        {slides + "r=2:d=200 " + sound, "-bf 8 -g 40", 400},  // some do
    };
    for (const auto& [inputs, order, pictures] : films) {
        RunFFmpeg(inputs + "-c:v libx264 -b_strategy 0 " + order + " " + Quoted(path));
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        EXPECT_EQ(movie->GetTrack(0).GetMedia().GetSamples().GetEntryCount(), pictures) << inputs;
        EXPECT_TRUE(movie->GetDamage().holes.empty());
        EXPECT_FALSE(movie->GetDamage().breaksOff);
    }
}

TEST(MatroskaReader, TheLastPictureLastsNoLongerThanTheFile) {
    ScratchFolder folder;
    const std::string path =
        MakeClip(folder / "still.mkv", "-vf \"select='eq(n,0)+eq(n,24)'\" -fps_mode vfr", 1);
    const auto movie = BuildMovie(path);
    ASSERT_TRUE(movie);
    EXPECT_NEAR(movie->GetSeconds(), 1, 0.1);
}

TEST(MatroskaReader, AFilmMayBeginBeforeZero) {
    ScratchFolder folder;
    const std::string path =
        MakeClip(folder / "early.mkv", "-output_ts_offset -0.5 -avoid_negative_ts disabled", 2);
    const auto movie = BuildMovie(path);
    ASSERT_TRUE(movie);
    ASSERT_EQ(movie->GetTrackCount(), 2u);
    for (size_t i = 0; i < 2; ++i)
        EXPECT_NEAR(double(movie->GetTrack(i).GetDuration()) / movie->GetTimeScale(), 2, 0.1);
}

TEST(MatroskaReader, TellsOfChaptersInOtherFiles) {
    ScratchFolder folder;
    const std::string source = MakeClip(folder / "source.mkv", "-c:v libx264 -an", 0.2);
    const std::string path = folder / "episode.mkv", chapters = folder / "chapters.xml";
    for (const auto& [segment, ordered, expected] :
         {std::tuple("11112222333344445555666677778888", "1", true),
          {"11112222333344445555666677778888", "0", false},
          {"", "1", false}}) {
        const std::string place =
            *segment ? "<ChapterSegmentUID format=\"hex\">" + std::string(segment) + "</ChapterSegmentUID>"
                     : "";
        const std::string text =
            "<?xml version=\"1.0\"?><Chapters><EditionEntry><EditionFlagOrdered>" + std::string(ordered) +
            "</EditionFlagOrdered><ChapterAtom><ChapterTimeStart>00:00:00.000</ChapterTimeStart>"
            "<ChapterTimeEnd>00:00:04.000</ChapterTimeEnd>" +
            place + "</ChapterAtom></EditionEntry></Chapters>";
        WriteWholeFile(chapters, {text.begin(), text.end()});
        RunCommand("mkvmerge -q -o " + Quoted(path) + " --chapters " + Quoted(chapters) + " " +
                   Quoted(source));
        const auto reader = COwnReader::ForSource(TFSSpec(path));
        ImporterMovieInfo info;
        ASSERT_EQ(reader->Open(1), noErr);
        ASSERT_EQ(reader->GetStreamInfo(info), noErr);
        EXPECT_EQ(info.hasPartsInOtherFiles, expected) << text;
    }
}

TEST(MatroskaReader, NamesThePicturesThatItRefuses) {
    ScratchFolder folder;
    const std::string path =
        MakeClip(folder / "new.webm", "-c:v libvpx-vp9 -deadline realtime -cpu-used 8 -c:a libopus", 0.2);
    const auto reader = COwnReader::ForSource(TFSSpec(path));
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->Open(1), kErrNoUsableStream);
    EXPECT_EQ(reader->GetRefusedVideoCodec(), FourCC("VP9 "));
}

namespace {

// "start-end text" in seconds for every sample that shows something.
std::vector<std::string> GetShownTexts(const Track& track) {
    std::vector<std::string> texts;
    const Media& media = track.GetMedia();
    SampleData data(media.GetDataReference());
    for (size_t i = 0; i < media.GetSamples().GetEntryCount(); ++i) {
        const auto entry = media.GetSamples().GetEntry(i);
        std::vector<uint8_t> bytes(size_t(entry.size));
        data.Read(entry.offset, bytes);
        const std::string text(bytes.begin() + 2, bytes.begin() + 2 + GetBE16(bytes.data()));
        std::ostringstream line;
        line << double(entry.time) / media.GetTimeScale() << "-"
             << double(entry.time + entry.duration) / media.GetTimeScale() << " "
             << text.substr(0, text.find('\n'));
        if (!text.empty()) texts.push_back(line.str());
    }
    return texts;
}

}  // namespace

TEST(MatroskaReader, TextSubtitlesOfAllKinds) {
    ScratchFolder folder;
    const std::string video = MakeClip(folder / "video.mkv", "-c:v libx264 -c:a flac", 4);
    const std::string srt = folder / "a.srt", ass = folder / "b.ass", path = folder / "film.mkv";
    std::ofstream(srt) << "1\n00:00:00,500 --> 00:00:01,500\nGrüße\n\n"
                          "2\n00:00:02,000 --> 00:00:03,000\n<i>two</i>\n\n";
    RunFFmpeg("-i " + Quoted(srt) + " " + Quoted(ass) + " " + Quoted(folder / "unknown.vtt"));
    RunCommand("mkvmerge -q -o " + Quoted(path) + " " + Quoted(video) + " " + Quoted(folder / "unknown.vtt") +
               " --language 0:ger --compression 0:zlib " + Quoted(srt) + " --language 0:eng " + Quoted(ass));
    std::filesystem::rename(srt, folder / "film.fr.srt");  // one more beside the movie

    const auto movie = BuildMovie(path);
    ASSERT_TRUE(movie);
    ASSERT_EQ(movie->GetTrackCount(), 5u);
    for (uint32_t id : {3, 4, 5}) {
        const Track* track = movie->FindTrack(id);
        ASSERT_TRUE(track);
        EXPECT_EQ(track->IsEnabled(), id == 3) << "the first, as all are marked";
        EXPECT_NE(track->GetAlternateGroup(), 0);
        EXPECT_THAT(GetShownTexts(*track), testing::ElementsAre("0.5-1.5 Grüße", "2-3 two"));
    }
}

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Element(uint32_t id, const Bytes& body) {
    ByteWriter out;
    for (int shift = 24; shift >= 0; shift -= 8)
        if (id >> shift) out.U8(id >> shift);
    return out.BE32(0x10000000 | uint32_t(body.size())).Bytes(body).Take();
}
template <class... Parts>
Bytes Join(const Parts&... parts) {
    ByteWriter out;
    (out.Bytes(parts), ...);
    return out.Take();
}

}  // namespace

TEST(MatroskaReader, LacedFramesWithoutTheirFirstBytes) {
    ScratchFolder folder;
    RunFFmpeg("-f lavfi -i sine=duration=1:sample_rate=48000 -c:a ac3 -b:a 192k " + Quoted(folder / "a.ac3"));
    const Bytes audio = ReadWholeFile(folder / "a.ac3"), sync = {0x0B, 0x77};
    constexpr size_t kFrame = 768, kLaced = 4;

    Bytes cluster = Element(0xE7, {0});
    for (size_t i = 0; i + kFrame * kLaced <= audio.size(); i += kFrame * kLaced) {
        ByteWriter block;  // track 1, time, fixed-size lacing
        block.U8(0x81).BE16(uint32_t(i / kFrame) * 32).U8(0x84).U8(kLaced - 1);
        for (size_t frame = i; frame < i + kFrame * kLaced; frame += kFrame) {
            block.Bytes(std::span(audio).subspan(frame + sync.size(), kFrame - sync.size()));
        }
        cluster = Join(cluster, Element(0xA3, block.Take()));
    }
    const Bytes encoding =
        Element(0x6D80, Element(0x6240, Element(0x5034, Join(Element(0x4254, {3}), Element(0x4255, sync)))));
    const Bytes rate = ByteWriter().BE64(std::bit_cast<uint64_t>(48000.0)).Take();
    const Bytes track = Join(Element(0xD7, {1}), Element(0x73C5, {1}), Element(0x83, {2}),
                             Element(0x86, {'A', '_', 'A', 'C', '3'}), encoding,
                             Element(0xE1, Join(Element(0xB5, rate), Element(0x9F, {1}))));
    const std::string path = folder / "a.mka";
    WriteWholeFile(
        path, Join(Element(0x1A45DFA3, Element(0x4282, {'m', 'a', 't', 'r', 'o', 's', 'k', 'a'})),
                   Element(0x18538067,
                           Join(Element(0x1549A966, Element(0x2AD7B1, {0x0F, 0x42, 0x40})),
                                Element(0x1654AE6B, Element(0xAE, track)), Element(0x1F43B675, cluster)))));
    const auto movie = BuildMovie(path);
    ASSERT_TRUE(movie);
    ExpectSamplesArePackets(movie->GetTrack(0), path, "a:0");
}

TEST(MatroskaReader, LaceSizes) {
    ScratchFolder folder;
    struct {
        Bytes header;  // behind track number and time
        size_t size;
        std::vector<int> frames;  // none: damaged
    } cases[] = {
        {{0x00}, 14, {10}},
        {{0x04, 3}, 15, {2, 2, 2, 2}},                 // a remainder belongs to no frame
        {{0x02, 1, 0xFF, 0x00}, 307, {255, 45}},       // Xiph
        {{0x06, 2, 0xE4, 0xBF}, 257, {100, 100, 50}},  // EBML: 100, the same, the rest
        {{0x06, 2, 0x85, 0x81}, 257, {}},              // 5 less 62
        {{0x02, 1, 0xFF, 0x00}, 200, {}},              // more than there is
        {{}, 3, {}},
    };
    for (const auto& row : cases) {
        Bytes block = Join(Bytes{0x81, 0, 0}, row.header);
        block.resize(row.size);
        WriteWholeFile(folder / "block", block);
        EBMLByteReader in(OpenSourceFile(TFSSpec(folder / "block")));
        MatroskaBlock read;
        MatroskaReadBlock(in, int64_t(row.size), read);
        std::vector<int> frames;
        for (int i = 0; in.IsGood() && i < read.GetFrameCount(); ++i) frames.push_back(read.GetFrameSize(i));
        EXPECT_EQ(frames, row.frames) << row.size;
        if (row.frames.empty()) {
            EXPECT_EQ(in.GetStatus(), kErrNoUsableStream);
        }
    }
}
