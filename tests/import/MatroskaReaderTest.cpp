#include "ReaderProof.h"
#include "import/readers/mkv/CMKVImporter.h"

namespace {

[[maybe_unused]] std::string Merge(const std::string& path, const std::string& arguments) {
    RunCommand("mkvmerge -q -o " + Quoted(path) + " " + arguments);
    return path;
}

}  // namespace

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
        {"-c:v libvpx -c:a libvorbis", FourCC("VP80"), FourCC("XiVs")},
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
