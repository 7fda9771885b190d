#include "ReaderProof.h"
#include "import/readers/avi/CAVIImporter.h"

TEST(AVIReader, SamplesAreThePacketsThatFFprobeFinds) {
    ScratchFolder folder;
    struct {
        const char* coding;
        OSType video, audio;
    } cases[] = {
        {"-c:v mpeg4 -bf 2 -g 12 -c:a libmp3lame", FourCC("XVID"), FourCC(".mp3")},
        {"-c:v msmpeg4 -vtag DIV3 -c:a pcm_s16le", FourCC("DIV3"), FourCC("sowt")},
        {"-c:v msmpeg4v2 -c:a pcm_s24le", FourCC("DIV2"), FourCC("in24")},
        {"-c:v mjpeg -c:a ac3", FourCC("dmb1"), FourCC("ms\x20\0")},
        {"-c:v cinepak -c:a pcm_u8", FourCC("cvid"), FourCC("raw ")},
        {"-c:v libx264 -bf 2 -c:a mp2", FourCC("H264"), FourCC(".mp2")},
        {"-c:v rawvideo -pix_fmt bgr24 -c:a adpcm_ms", FourCC("WRAW"), FourCC("ms\0\2")},
    };
    for (const auto& [coding, video, audio] : cases) {
        SCOPED_TRACE(coding);
        const std::string path = MakeClip(folder / "clip.avi", coding);
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        ASSERT_EQ(movie->GetTrackCount(), 2u);
        EXPECT_EQ(movie->GetTrack(0).GetMedia().GetFormat(), video);
        EXPECT_EQ(movie->GetTrack(1).GetMedia().GetFormat(), audio);
        ExpectSamplesArePackets(movie->GetTrack(0), path, "v:0");
        // The writer leaves chunks empty where sound begins later than the picture; ffprobe passes over their
        // time.
        ExpectSamplesArePackets(movie->GetTrack(1), path, "a:0", {.tolerance = 0.1});
        EXPECT_NEAR(movie->GetSeconds(), 2, 0.1);
    }
}
