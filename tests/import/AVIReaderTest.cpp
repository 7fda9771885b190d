/*
 * Builds movies from AVI files and compares their samples with what is known from elsewhere:
 * ffprobe's packets, the movie of the same file before it was damaged, or the offsets that
 * AVIWriter answered. Clips come from ffmpeg where it can make them and from AVIWriter where it
 * can't. The damage tests read a clip into memory, change a few bytes and write the result back to
 * the same path, so the expected movie has to be built before the first change. GetEntries
 * flattens a track's sample table, and ExpectSameSamples compares two movies with it.
 */
#include "AVIWriter.h"
#include "ReaderProof.h"
#include "import/readers/avi/CAVIImporter.h"

// A row holds ffmpeg's options, then the formats expected for picture and sound. Sound without a
// name of its own is called "ms" and its WAVE tag, high byte first: AC-3 has the tag 0x2000 and
// becomes "ms\x20\0", Microsoft's ADPCM has 2 and becomes "ms\0\2".
TEST(AVIReader, SamplesAreThePacketsThatFFprobeFinds) {
    ExpectMoviesOfClips("avi",
                        {{"-c:v mpeg4 -bf 2 -g 12 -c:a libmp3lame", FourCC("XVID"), FourCC(".mp3")},
                         {"-c:v msmpeg4 -vtag DIV3 -c:a pcm_s16le", FourCC("DIV3"), FourCC("sowt")},
                         {"-c:v msmpeg4v2 -c:a pcm_s24le", FourCC("DIV2"), FourCC("in24")},
                         {"-c:v mjpeg -c:a ac3", FourCC("dmb1"), FourCC("ms\x20\0")},
                         {"-s 160x120 -c:v cinepak -c:a pcm_u8", FourCC("cvid"), FourCC("raw ")},
                         {"-c:v libx264 -bf 2 -g 12 -c:a mp2", FourCC("H264"), FourCC(".mp2")},
                         {"-c:v rawvideo -pix_fmt bgr24 -c:a adpcm_ms", FourCC("WRAW"), FourCC("ms\0\2")}},
                        {}, {.tolerance = 0.025});
}

namespace {

// The entries are copied, so the track may belong to a movie that lives only for the call, as in
// GetEntries(BuildMovie(path)->GetTrack(0)).
std::vector<SampleTable::Entry> GetEntries(const Track& track) {
    std::vector<SampleTable::Entry> entries;
    const SampleTable& samples = track.GetMedia().GetSamples();
    for (size_t i = 0; i < samples.GetEntryCount(); ++i) entries.push_back(samples.GetEntry(i));
    return entries;
}

// Counts are compared before the entries, which keeps the indexes into the other movie in range. A
// failed ASSERT leaves only this function: the calling test goes on with its next variant, and
// SCOPED_TRACE tells which one failed.
void ExpectSameSamples(const Movie& movie, const Movie& expected) {
    ASSERT_EQ(movie.GetTrackCount(), expected.GetTrackCount());
    for (size_t t = 0; t < movie.GetTrackCount(); ++t) {
        const auto entries = GetEntries(movie.GetTrack(t)), others = GetEntries(expected.GetTrack(t));
        ASSERT_EQ(entries.size(), others.size());
        for (size_t i = 0; i < entries.size(); ++i) {
            ASSERT_EQ(entries[i].offset, others[i].offset);
            ASSERT_EQ(entries[i].size, others[i].size);
            ASSERT_EQ(entries[i].time, others[i].time);
            ASSERT_EQ(entries[i].flags, others[i].flags) << "picture " << i;
        }
    }
}

}  // namespace

// The variants start from a fresh copy of the bytes, so that damage doesn't add up. Only the last
// one changes the bytes themselves.
TEST(AVIReader, WithoutItsIndexAFileIsTheSame) {
    ScratchFolder folder;
    const std::string path = MakeClip(folder / "clip.avi", "-c:v msmpeg4v2 -g 10 -c:a libmp3lame");
    const auto expected = BuildMovie(path);
    auto bytes = ReadWholeFile(path);
    const std::string index = "idx1", list = "movi";
    const auto place = std::search(bytes.begin(), bytes.end(), index.begin(), index.end());
    // The index counts its offsets from this word. Adding the word's own position to them
    // therefore gives offsets from the start of the file, the first of the shifts below.
    const auto movie = std::search(bytes.begin(), bytes.end(), list.begin(), list.end());
    ASSERT_NE(place, bytes.end());

    // Adds a number to one field of all index entries. An entry has 16 bytes: chunk name at 0,
    // flags at 4, offset at 8 and size at 12. The entries begin 8 bytes behind the index's name
    // and are taken to reach to the end of the file.
    const auto changeIndex = [&](size_t field, int64_t change) {
        auto changed = bytes;
        for (size_t i = size_t(place - bytes.begin()) + 8; i + 16 <= changed.size(); i += 16) {
            // The sum wraps at 32 bits, so a negative change works as well: -4 is added as
            // 0xFFFFFFFC, which takes 4 away.
            const auto value = ByteWriter().LE32(GetLE32(&changed[i + field]) + uint32_t(change)).Take();
            std::ranges::copy(value, changed.begin() + ptrdiff_t(i + field));
        }
        return changed;
    };
    // Offsets from the file's start, and those that nobody changed when the chunks moved.
    for (const int64_t shift : {movie - bytes.begin(), ptrdiff_t(4), ptrdiff_t(-4), ptrdiff_t(2048)}) {
        SCOPED_TRACE(shift);
        WriteWholeFile(path, changeIndex(8, shift));
        ExpectSameSamples(*BuildMovie(path), *expected);
    }
    WriteWholeFile(path, changeIndex(12, 8));  // false sizes
    ExpectSameSamples(*BuildMovie(path), *expected);

    auto damaged = bytes;  // one place of hundreds
    // Byte 11 of entry 40 is the highest byte of its little-endian offset. With 0x7F there the
    // offset is at least 0x7F000000, nearly 2 GB and far behind the end of the clip.
    damaged[size_t(place - bytes.begin()) + 8 + 16 * 40 + 11] = 0x7F;
    WriteWholeFile(path, damaged);
    ExpectSameSamples(*BuildMovie(path), *expected);

    auto unwritten = bytes;  // the last piece of a download is missing
    // Forty entries of 16 bytes, the last 640 bytes of the file, become zeros while the index
    // still states its full size.
    std::fill(unwritten.end() - 16 * 40, unwritten.end(), uint8_t(0));
    WriteWholeFile(path, unwritten);
    ExpectSameSamples(*BuildMovie(path), *expected);

    for (const int first : {0, 40, 80}) {  // a repaired index lists only a part of the film
        SCOPED_TRACE(first);
        auto partial = bytes;
        // The last forty entries move up to entry number "first", and the file ends behind them.
        // With 0 only the end of the film is listed; with 40 the index knows entries 0 to 39 and
        // the last forty, with a gap in between.
        const auto entry = partial.begin() + (place - bytes.begin()) + 8 + 16 * first;
        std::copy(partial.end() - 16 * 40, partial.end(), entry);
        partial.resize(size_t(entry - partial.begin()) + 16 * 40);
        // The index has to state its new length, or it would seem to be cut off: for 40 that is 16
        // * 80 = 1280 bytes.
        const auto size = ByteWriter().LE32(uint32_t(16 * (first + 40))).Take();
        std::ranges::copy(size, partial.begin() + (place - bytes.begin()) + 4);
        WriteWholeFile(path, partial);
        ExpectSameSamples(*BuildMovie(path), *expected);
    }

    auto repeated = bytes;  // made for hours out of seconds
    // The entries are taken from the untouched bytes, since a vector can't insert a range of
    // itself. The index then lists the same chunks 101 times.
    for (int i = 0; i < 100; ++i) repeated.insert(repeated.end(), place + 8, bytes.end());
    // The index now reaches to the new end of the file. Its size leaves out the 8 bytes of its own
    // name and size.
    const auto size =
        ByteWriter().LE32(uint32_t(repeated.end() - repeated.begin() - (place - bytes.begin()) - 8)).Take();
    std::ranges::copy(size, repeated.begin() + (place - bytes.begin()) + 4);
    WriteWholeFile(path, repeated);
    ExpectSameSamples(*BuildMovie(path), *expected);

    // A chunk named JUNK is passed over, and a name of the same length moves nothing else. This
    // writes through an iterator into the original bytes, so it has to be the last variant.
    std::copy_n("JUNK", 4, place);
    WriteWholeFile(path, bytes);
    ExpectSameSamples(*BuildMovie(path), *expected);
}

// The marks of key frames go away with the index. As ExpectSameSamples compares flags too, they
// have to be found again in the coded pictures, which look different for each of these codecs.
TEST(AVIReader, WithoutItsIndexTheKeyFramesAreTheSame) {
    ScratchFolder folder;
    for (const std::string codec : {"mpeg4 -bf 2", "libx264", "mpeg2video -bf 2", "msmpeg4"}) {
        SCOPED_TRACE(codec);
        const std::string path = MakeClip(folder / "clip.avi", "-an -g 10 -c:v " + codec);
        const auto expected = BuildMovie(path);
        auto bytes = ReadWholeFile(path);
        const std::string index = "idx1";
        std::copy_n("JUNK", 4, std::search(bytes.begin(), bytes.end(), index.begin(), index.end()));
        WriteWholeFile(path, bytes);
        ExpectSameSamples(*BuildMovie(path), *expected);
    }
}

// Sixty small pictures with 100 MB of hole behind each make a file of about 6 GB, of which little
// is written where the file system keeps holes. A part begins at pictures 9, 19 and so on to 59,
// which keeps a part near 1 GB and its sizes and offsets within 32 bits.
TEST(AVIReader, PartsBehindFourGigabytes) {
    ScratchFolder folder;
    const std::string path = folder / "large.avi";
    for (const auto index : {AVIWriter::Index::kOpenDML, AVIWriter::Index::kNone}) {
        AVIWriter writer(path, {{"vids", "MJPG", "dc", 1, 25, 0, BitmapFormat("MJPG", 64, 48)}}, index);
        std::vector<int64_t> offsets;
        for (uint8_t frame = 0; frame < 60; ++frame) {
            if (frame % 10 == 9) writer.BeginPart();
            // Sizes run from 100 to 159, so that a mix-up of two pictures shows in the sizes as
            // well as in the offsets.
            offsets.push_back(writer.Add(0, std::vector<uint8_t>(100 + frame, frame), frame % 4 == 0));
            writer.SkipBytes(100'000'000);
        }
        writer.Finish();
        // Fifty-nine holes lie before the last picture, 5.9 billion bytes, more than the 5.37
        // billion asked for here. An offset cut to 32 bits would fail below.
        ASSERT_GT(offsets.back(), int64_t(5) << 30);

        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        const auto entries = GetEntries(movie->GetTrack(0));
        ASSERT_EQ(entries.size(), offsets.size());
        for (size_t i = 0; i < entries.size(); ++i) {
            EXPECT_EQ(entries[i].offset, offsets[i]);
            EXPECT_EQ(entries[i].size, 100 + int(i));
            // Motion JPEG codes every picture by itself, so without an index all of them are key
            // frames. With one, its marks count, and these were set for every fourth picture.
            EXPECT_EQ(entries[i].IsSync(), index == AVIWriter::Index::kNone || i % 4 == 0);
        }
        // ffprobe has to find the same places, which shows that the writer's OpenDML file is right
        // and not just read by the same mistake.
        if (index == AVIWriter::Index::kOpenDML) {
            const auto packets = Probe(path, "-show_packets");
            ASSERT_EQ(packets.size(), offsets.size());
            for (size_t i = 0; i < packets.size(); ++i)
                EXPECT_EQ(std::stoll(packets[i].at("pos")), offsets[i]);
            // The last part has lost its index.
            std::filesystem::resize_file(path, uintmax_t(offsets.back()) + 1000);
            // The cut is 1000 bytes behind the start of the last picture's data. Its 159 bytes
            // remain, but the index behind the hole is gone, although the header still points to
            // it. The picture has to be found without it.
            EXPECT_EQ(GetEntries(BuildMovie(path)->GetTrack(0)).size(), offsets.size());
        }
    }
}

TEST(AVIReader, OpenDMLIndexesThatAreWrongOrKnowOnlyAPart) {
    ScratchFolder folder;
    const std::string path = folder / "parts.avi";
    AVIWriter writer(path, {{"vids", "MJPG", "dc", 1, 25, 0, BitmapFormat("MJPG", 64, 48)}},
                     AVIWriter::Index::kOpenDML);
    std::vector<int64_t> offsets;
    for (uint8_t frame = 0; frame < 60; ++frame) {
        // Parts begin at pictures 19, 39 and 59, so the four parts hold 19, 20, 20 and 1 pictures.
        if (frame % 20 == 19) writer.BeginPart();
        offsets.push_back(writer.Add(0, std::vector<uint8_t>(100 + frame, frame)));
    }
    writer.Finish();
    const auto bytes = ReadWholeFile(path);
    struct Case {
        std::string chunk;
        int field;
        uint8_t change;
    };
    // Places counted from the chunk's name: 8 bytes of name and size and two 16-bit fields come
    // before the count, then the count and a stream's chunk name before the base offset.
    constexpr int kCount = 12, kBase = 20;
    // First the header's index forgets the last of four parts. Then the first part's index lists
    // 10 of its 19 pictures. Last, its base is 4 too high, which shifts all offsets of that part.
    for (const auto& [chunk, field, change] :
         {Case{"indx", kCount, uint8_t(-1)}, Case{"ix00", kCount, uint8_t(-9)}, Case{"ix00", kBase, 4}}) {
        SCOPED_TRACE(chunk + " " + std::to_string(field));
        auto changed = bytes;
        // Only the lowest byte changes, and it wraps: 19 + 247 is 266, which leaves 10. The search
        // stops at the first chunk of that name, so the other parts keep their indexes.
        std::search(changed.begin(), changed.end(), chunk.begin(), chunk.end())[field] += change;
        WriteWholeFile(path, changed);
        const auto entries = GetEntries(BuildMovie(path)->GetTrack(0));
        ASSERT_EQ(entries.size(), offsets.size());
        for (size_t i = 0; i < entries.size(); ++i) ASSERT_EQ(entries[i].offset, offsets[i]);
    }
}

// In type 1 a chunk is a whole DV frame with picture and sound inside. The reader has to make two
// tracks of the one stream, both pointing into the same chunks.
TEST(AVIReader, DVOfTypeOneHasPictureAndAudioInOneStream) {
    ScratchFolder folder;
    const std::string dv = folder / "tape.dv";
    RunFFmpeg(
        "-f lavfi -i testsrc2=size=720x576:rate=25:duration=0.4 -f lavfi -i sine=duration=0.4 -ar 48000 -ac "
        "2 "
        "-pix_fmt yuv420p " +
        Quoted(dv));
    const auto tape = ReadWholeFile(dv);
    // The size of a DV frame at 25 pictures a second in 720 x 576. The tape must divide evenly, as
    // the loop below copies whole frames.
    constexpr size_t kFrame = 144000;
    ASSERT_EQ(tape.size() % kFrame, 0u);
    const std::string path = folder / "tape.avi";
    AVIWriter writer(path, {{"iavs", "dvsd", "__", 1, 25, 0, std::vector<uint8_t>(32)}},
                     AVIWriter::Index::kLegacy);
    for (size_t i = 0; i < tape.size(); i += kFrame) {
        writer.Add(0, {tape.begin() + ptrdiff_t(i), tape.begin() + ptrdiff_t(i + kFrame)});
    }
    writer.Finish();

    const auto movie = BuildMovie(path);
    ASSERT_TRUE(movie);
    ASSERT_EQ(movie->GetTrackCount(), 2u);
    EXPECT_EQ(movie->GetTrack(0).GetMedia().GetFormat(), FourCC("dvcp"));
    EXPECT_EQ(movie->GetTrack(1).GetMedia().GetFormat(), FourCC("dvca"));
    EXPECT_EQ(movie->GetTrack(1).GetMedia().GetTimeScale(), 48000);
    const auto pictures = GetEntries(movie->GetTrack(0)), audios = GetEntries(movie->GetTrack(1));
    ASSERT_EQ(pictures.size(), tape.size() / kFrame);
    ASSERT_EQ(audios.size(), pictures.size());
    EXPECT_EQ(audios[1].offset, pictures[1].offset);
    // A frame lasts 1/25 of a second: 48000 / 25 = 1920 samples.
    EXPECT_EQ(audios[1].GetLength(), 1920);
    EXPECT_NEAR(movie->GetSeconds(), 0.4, 0.01);
}

// The first subtitle asks for half a second but has room until the next one at 4 s, so it stays
// for a whole one. In thousandths that gives 1000 of picture, 2000 of nothing from 2 s to 4 s, and
// 1000 for the second subtitle. The empty second before the first is an edit and no sample.
TEST(AVIReader, SubtitlePicturesStayForASecondWhenTheyCan) {
    ScratchFolder folder;
    const std::string path = folder / "subtitles.avi";
    AVIWriter writer(path,
                     {{"vids", "MJPG", "dc", 1, 25, 0, BitmapFormat("MJPG", 640, 360)},
                      {"vids", "DXSB", "sb", 1, 25, 0, BitmapFormat("DXSB", 640, 360)}},
                     AVIWriter::Index::kLegacy);
    // 200 pictures last 8 seconds, longer than the last subtitle.
    for (int i = 0; i < 200; ++i) writer.Add(0, std::vector<uint8_t>(10));
    for (const std::string timestamp : {"[00:00:01.000-00:00:01.500]", "[00:00:04.000-00:00:05.000]"}) {
        writer.Add(1, {timestamp.begin(), timestamp.end()});
    }
    writer.Finish();
    const auto movie = BuildMovie(path);
    ASSERT_TRUE(movie);
    ASSERT_EQ(movie->GetTrackCount(), 2u);
    const Track& track = movie->GetTrack(1);
    EXPECT_EQ(track.GetID(), 2u) << "the file has no sound";
    EXPECT_EQ(track.GetEdits()[0].duration, 600) << "nothing is shown for a second";
    std::vector<int> durations;
    for (const auto& entry : GetEntries(track)) durations.push_back(entry.duration);
    EXPECT_THAT(durations, testing::ElementsAre(1000, 2000, 1000));
}

// A stream header may state a slightly different rate than the sound format, to fit sound that
// drifts, and that is followed. A rate of 1 would make 32000 samples last 32000 seconds, so there
// the format's rate has to win.
TEST(AVIReader, ADamagedHeaderCanNotStretchPCM) {
    ScratchFolder folder;
    const std::string path = folder / "slow.avi";
    constexpr uint32_t kRate = 8000, kDrifting = 7900;
    const auto format =
        ByteWriter().LE16(1).LE16(1).LE32(kRate).LE32(2 * kRate).LE16(2).LE16(16).LE16(0).Take();
    for (const uint32_t stated : {kDrifting, 1u}) {
        AVIWriter writer(path,
                         {{"vids", "MJPG", "dc", 1, 25, 0, BitmapFormat("MJPG", 64, 48)},
                          {"auds", "pcm ", "wb", 1, stated, 2, format}},
                         AVIWriter::Index::kLegacy);
        for (int i = 0; i < 100; ++i) {
            writer.Add(0, std::vector<uint8_t>(10));
            // 640 bytes are 320 samples of 16 bits, as long as one picture. A hundred of them last
            // 4 seconds at 8000 Hz.
            writer.Add(1, std::vector<uint8_t>(2 * kRate / 25));
        }
        writer.Finish();
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        // At 7900 Hz the 32000 samples last 4.05 seconds. The tolerance is small enough to tell
        // that from 4.
        EXPECT_NEAR(movie->GetSeconds(), 4.0 * kRate / (stated == kDrifting ? kDrifting : kRate), 0.01);
    }
}

TEST(AVIReader, HeadersThatLackSizesAndRates) {
    ScratchFolder folder;
    for (const std::string audio : {"pcm_s16le", "libmp3lame"}) {
        SCOPED_TRACE(audio);
        const std::string path = MakeClip(folder / "clip.avi", "-c:v mpeg4 -c:a " + audio);
        const auto expected = BuildMovie(path);
        auto bytes = ReadWholeFile(path);
        const auto find = [&](std::string_view id, size_t from) {
            return std::search(bytes.begin() + ptrdiff_t(from), bytes.end(), id.begin(), id.end()) -
                   bytes.begin();
        };
        const auto setZero = [&](ptrdiff_t offset) { std::fill_n(bytes.begin() + offset, 4, uint8_t(0)); };
        // The first "strf" belongs to the picture, so the next "strh" behind it is the sound's.
        // The order of these searches matters.
        const auto main = find("avih", 0), picture = find("strf", 0), sound = find("strh", size_t(picture));
        // Width and height, in the main header and in the picture's format. With both gone, the
        // size can come only from the coded pictures.
        for (const ptrdiff_t offset : {main + 40, main + 44, picture + 12, picture + 16}) setZero(offset);
        // The size of a sample makes chunks last as long as a sample, or a film's bytes for days.
        setZero(sound + 8 + 44);
        // The field is little-endian and was just cleared, so its first byte alone makes it 1.
        // Zero stands for one sample per chunk, which is false for PCM; 1 stands for one sample
        // per byte, which is false for MP3.
        if (audio == "libmp3lame") bytes[size_t(sound) + 8 + 44] = 1;
        WriteWholeFile(path, bytes);
        const auto movie = BuildMovie(path);
        ASSERT_EQ(movie->GetTrackCount(), 2u);
        EXPECT_EQ(movie->GetTrack(0).GetWidth(), expected->GetTrack(0).GetWidth());
        EXPECT_EQ(movie->GetTrack(0).GetHeight(), expected->GetTrack(0).GetHeight());
        EXPECT_NEAR(movie->GetTrack(1).GetDuration(), expected->GetTrack(1).GetDuration(),
                    movie->GetTimeScale() / 10.0);
    }
}

// The header states one and a half times the true mean rate. Timed by bytes, the 4 seconds of
// sound would seem to last only 2.7, so the time has to come from the coded frames.
TEST(AVIReader, SoundOfVaryingBitRateIsNotTimedByItsBytes) {
    constexpr double kTooMuch = 1.5;
    ScratchFolder folder;
    const std::string path = folder / "film.avi", source = folder / "sound";
    const struct {
        std::string coding;
        uint16_t tag;
    } kSounds[] = {{"libmp3lame -q:a 2 -id3v2_version 0 -write_xing 0 -f mp3", 0x55},
                   {"libmp3lame -b:a 128k -id3v2_version 0 -write_xing 0 -f mp3", 0x55},
                   {"libvorbis -page_duration 100000 -f ogg", 0x674F}};
    for (const auto& [coding, tag] : kSounds) {
        SCOPED_TRACE(coding);
        // floor(t/2)/2 is 0 for the first two seconds and 0.5 for the last two: silence, then
        // noise. With a varying bit rate the silence takes few bytes, so bytes and time run far
        // apart.
        RunFFmpeg("-f lavfi -i aevalsrc='random(0)*floor(t/2)/2':d=4:s=48000 -c:a " + coding + " " +
                  Quoted(source));
        const auto sound = ReadWholeFile(source);
        const auto mean = uint32_t(double(sound.size()) / 4 * kTooMuch);
        const auto format =
            ByteWriter().LE16(tag).LE16(1).LE32(48000).LE32(mean).LE16(1).LE16(0).LE16(0).Take();
        AVIWriter writer(path,
                         {{"vids", "MJPG", "dc", 1, 25, 0, BitmapFormat("MJPG", 64, 48)},
                          {"auds", "mp3 ", "wb", 1, mean, 1, format}},
                         AVIWriter::Index::kLegacy);
        for (int i = 0; i < 100; ++i) writer.Add(0, std::vector<uint8_t>(10));
        // At 128 kbit/s and 48000 Hz an MP3 frame has 384 bytes, so frames begin in the middle of
        // chunks and run on into the next.
        constexpr size_t kChunk = 300;  // less than a frame
        for (size_t i = 0; i < sound.size(); i += kChunk)
            writer.Add(1, {sound.begin() + ptrdiff_t(i),
                           sound.begin() + ptrdiff_t(std::min(i + kChunk, sound.size()))});
        writer.Finish();
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        // Half of the bytes lie in the noisy end, which counts where the film is cut.
        double heard = 0, told = 0;
        size_t size = 0;
        // Finds when the last packet starts that begins in the first half of the bytes.
        for (const auto& packet : Probe(source, "-show_packets")) {
            if (std::stoul(packet.at("pos")) > sound.size() / 2) break;
            heard = std::stod(packet.at("pts_time"));
        }
        // The same for the movie. The sizes are summed up because an entry's offset counts from
        // the start of the AVI file, where pictures and chunk headers lie in between.
        for (const SampleTable::Entry& entry : GetEntries(movie->GetTrack(1))) {
            if (size >= sound.size() / 2) break;
            size += size_t(entry.size);
            told = double(entry.time) / 48000;
        }
        EXPECT_NEAR(told, heard, 0.1);
        EXPECT_NEAR(double(movie->GetTrack(1).GetDuration()) / movie->GetTimeScale(), 4, 0.2);
    }
}

// Chunks of the eleventh stream are called "10wb", or "0Awb" by some writers.
TEST(AVIReader, AFileMayHaveManyStreams) {
    const ScratchFolder folder;
    const std::string path = folder / "many.avi";
    std::string maps = "-map 0";
    for (int i = 0; i < 12; ++i) maps += " -map 1";
    RunFFmpeg("-f lavfi -i testsrc2=s=64x48:d=1 -f lavfi -i sine=d=1 " + maps + " -c:v mpeg4 -c:a mp3 " +
              path);
    const std::vector<uint8_t> film = ReadWholeFile(path);
    // Changes every occurrence in the file on disk, so calls add up. Names in the index change
    // along with those of the chunks, and as old and new names are equally long, no offset moves.
    const auto rename = [&](const std::string& from, const std::string& to) {
        std::vector<uint8_t> bytes = ReadWholeFile(path);
        for (auto at = bytes.begin();
             (at = std::search(at, bytes.end(), from.begin(), from.end())) != bytes.end();)
            at = std::copy(to.begin(), to.end(), at);
        WriteWholeFile(path, bytes);
    };
    for (const bool isHexadecimal : {false, true}) {
        // The round before has renamed the index, so the film is restored first.
        WriteWholeFile(path, film);
        // The two characters are the old last digit and the new one: "1B" turns "11wb" into
        // "0Bwb".
        if (isHexadecimal)
            for (const char* digit : {"0A", "1B", "2C"})
                rename(std::string("1") + digit[0] + "wb", std::string("0") + digit[1] + "wb");
        // The round with the index has to come first, because renaming it is not undone until the
        // film is written again.
        for (const bool hasIndex : {true, false}) {
            if (!hasIndex) rename("idx1", "JUNK");
            const std::unique_ptr<COwnReader> reader = COwnReader::ForSource(TFSSpec(path));
            ASSERT_EQ(reader->Open(-1), noErr);
            ImporterMovieInfo info;
            ASSERT_EQ(reader->GetStreamInfo(info), noErr);
            // The sine source is mono, so the twelve sound streams are those with one channel. The
            // message shows both flags, "10" for hexadecimal names without an index.
            EXPECT_EQ(std::ranges::count(info.audio, 1, &ImporterAudioInfo::channels), 12)
                << isHexadecimal << hasIndex;
        }
    }
}
