#include "ReaderProof.h"
#include "core/ByteWriter.h"
#include "import/readers/flv/CAMFObject.h"
#include "import/readers/flv/CFLVImporter.h"
#include "import/readers/flv/DisplayOrder.h"

using testing::ElementsAre;

TEST(FLVReader, SamplesAreThePacketsThatFFprobeFinds) {
    ScratchFolder folder;
    struct {
        const char* coding;
        OSType video, audio;
    } cases[] = {
        {"-c:v libx264 -bf 2 -g 12 -c:a aac", FourCC("avc1"), FourCC("mp4a")},
        {"-c:v flv1 -g 10 -c:a libmp3lame -ar 44100", FourCC("FLV1"), FourCC(".mp3")},
        {"-c:v flashsv -c:a adpcm_swf -ar 22050", FourCC("FSV1"), FourCC("FlAd")},
        {"-c:v flashsv2 -c:a nellymoser -ar 11025 -ac 1", FourCC("FSV2"), FourCC("NELL")},
        {"-c:v flv1 -c:a libspeex -ar 16000 -ac 1", FourCC("FLV1"), FourCC("XiSp")},
    };
    for (const auto& [coding, video, audio] : cases) {
        SCOPED_TRACE(coding);
        const std::string path = MakeClip(folder / "clip.flv", coding);
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        ASSERT_EQ(movie->GetTrackCount(), 2u);
        EXPECT_EQ(movie->GetTrack(0).GetMedia().GetFormat(), video);
        EXPECT_EQ(movie->GetTrack(1).GetMedia().GetFormat(), audio);
        ExpectSamplesArePackets(movie->GetTrack(0), path, "v:0", {.tolerance = 0.021});
        ExpectSamplesArePackets(movie->GetTrack(1), path, "a:0", {.tolerance = 0.0021});
        EXPECT_NEAR(movie->GetSeconds(), 2, 0.1);
    }
}
