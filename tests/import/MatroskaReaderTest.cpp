#include "ReaderProof.h"
#include "core/BitStream.h"
#include "import/readers/mkv/CMKVImporter.h"

TEST(MatroskaReader, SamplesAreThePacketsThatFFprobeFinds) {
    ScratchFolder folder;
    struct {
        const char* coding;
        OSType video, audio;
    } cases[] = {
        {"-c:v libx264 -bf 2 -g 12 -c:a aac", FourCC("avc1"), FourCC("mp4a")},
        {"-c:v mpeg4 -bf 2 -c:a libmp3lame", FourCC("mp4v"), FourCC(".mp3")},
        {"-c:v mpeg2video -bf 2 -c:a ac3", FourCC("mp2v"), FourCC("ac-3")},
        {"-c:v mjpeg -c:a pcm_s24le", FourCC("dmb1"), FourCC("lpcm")},
        {"-c:v libvpx -deadline realtime -cpu-used 8 -c:a libvorbis", FourCC("VP80"), FourCC("XiVs")},
        {"-c:v wmv2 -c:a flac", FourCC("WMV2"), FourCC("XiFL")},
        {"-c:v rawvideo -pix_fmt yuv420p -c:a mp2", FourCC("I420"), FourCC(".mp2")},
    };
    for (const auto& [coding, video, audio] : cases) {
        SCOPED_TRACE(coding);
        const std::string path = MakeClip(folder / "clip.mkv", coding);
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        ASSERT_EQ(movie->GetTrackCount(), 2u);
        EXPECT_EQ(movie->GetTrack(0).GetMedia().GetFormat(), video) << coding;
        EXPECT_EQ(movie->GetTrack(1).GetMedia().GetFormat(), audio) << coding;
        ExpectSamplesArePackets(movie->GetTrack(0), path, "v:0");
        ExpectSamplesArePackets(movie->GetTrack(1), path, "a:0");
        EXPECT_NEAR(movie->GetSeconds(), 2, 0.1);
    }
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
    const std::string video = MakeClip(folder / "video.mkv", "-c:v libx264 -c:a aac", 4);
    const std::string srt = folder / "a.srt", ass = folder / "b.ass", path = folder / "film.mkv";
    std::ofstream(srt) << "1\n00:00:00,500 --> 00:00:01,500\nGrüße\n\n"
                          "2\n00:00:02,000 --> 00:00:03,000\n<i>two</i>\n\n";
    RunFFmpeg("-i " + Quoted(srt) + " " + Quoted(ass));
    RunCommand("mkvmerge -q -o " + Quoted(path) + " " + Quoted(video) +
               " --language 0:ger --compression 0:zlib " + Quoted(srt) + " --language 0:eng " + Quoted(ass));
    std::filesystem::rename(srt, folder / "film.fr.srt");  // one more beside the film

    const auto movie = BuildMovie(path);
    ASSERT_TRUE(movie);
    ASSERT_EQ(movie->GetTrackCount(), 5u);
    for (uint32_t id : {3, 4, 5}) {
        const Track* track = movie->FindTrack(id);
        ASSERT_TRUE(track);
        EXPECT_EQ(track->IsEnabled(), id == 4) << "English is chosen";
        EXPECT_NE(track->GetAlternateGroup(), 0);
        EXPECT_THAT(GetShownTexts(*track), testing::ElementsAre("0.5-1.5 Grüße", "2-3 two"));
    }
}
