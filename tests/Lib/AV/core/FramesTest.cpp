#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/frames/AVCodedFrames.h"
#include "Lib/AV/core/host/AVHostInterfaces.h"
#include "Lib/AV/core/parsers/AVPacketHub.h"

#include <gtest/gtest.h>

namespace av {
namespace {

TEST(Frames, APayloadKeepsZerosBehindItAndCanBeProtected) {
    const TCounted<AVFrame> frame = AVFrameFactory::CreateFrame(kFrameDTS);
    frame->SetPayload(std::vector<uint8_t>(100, 7));
    frame->SetPayload(std::array<uint8_t, 2>{3, 4});
    frame->PrependPayload(std::array<uint8_t, 2>{1, 2});
    frame->AppendZeros(2);
    frame->RaiseWriteProtect();
    frame->SetPayload({});
    const TCounted<AVFrame> clone = frame->Clone();
    EXPECT_TRUE(clone->IsAudio());
    EXPECT_EQ(clone->GetDataSize(), 4);
    EXPECT_EQ(std::vector(clone->GetData(), clone->GetData() + 6), (std::vector<uint8_t>{1, 2, 3, 4, 0, 0}));
}

TEST(Frames, TheDisplayedShapeFollowsTheVisiblePictureWhichGoesBackWithItsFrame) {
    struct Picture : AVDecodedPicture {
        const AVPictureInfo& GetPictureInfo() const override { return info; }
        void SetTag(AVColorSpace) override {}
        void OnFrameReleased() override { ++releases; }
        AVPictureInfo info;
        int releases = 0;
    };
    const struct {
        int32_t width, height;
        double pixelRatio, sideBars;
        AVAspectOverride aspect;
        int32_t displayWidth;
    } cases[] = {
        {720, 576, 0.9375, 0, kAspectAsCoded, 768},
        {720, 576, 0.703125, 0, kAspectAsCoded, 1024},
        {720, 576, 0.9375, 0, kAspect14To9, 896},
        {1920, 1080, 1, 240, kAspectAsCoded, 1440},
        {320, 240, 0, 0, kAspectAsCoded, 320},
        {320, 240, 1, 160, kAspectAsCoded, 320},  // nothing to show
    };
    for (const auto& test : cases) {
        const auto picture = MakeCounted<Picture>();
        picture->info.width = test.width;
        picture->info.height = test.height;
        picture->info.pelAspectRatio = test.pixelRatio;
        picture->info.cropLeft = picture->info.cropRight = test.sideBars;
        auto frame = MakeCounted<AVFrameVideoMPEG12>();
        frame->SetImageBuffer(picture, test.aspect);
        EXPECT_EQ(frame->GetDisplayWidth(), test.displayWidth);
        frame->Clone();
        EXPECT_EQ(picture->releases, 0);
        frame.reset();
        EXPECT_EQ(picture->releases, 1);
    }
}

TEST(PacketHub, AnnouncesItsStreamsOnceAndLeavesSubtitlesOutOfFastPlay) {
    struct Output : AVHubOutput, LListener {
        void PushFrame(const TCounted<AVFrame>&) override {}
        void PushVBIFrame(const AVFeedPacket& packet) override {
            vbi.emplace_back(packet.kind, packet.flags);
        }
        void HandleMessage(int32_t message, void* kinds) override {
            if (message == AVPacketHub::kStreamsAnnounced) announced.push_back(*static_cast<int32_t*>(kinds));
        }
        std::vector<std::pair<int32_t, uint32_t>> vbi;
        std::vector<int32_t> announced;
    } output;
    AVPacketHub hub(output, 0);
    hub.AddListener(&output);
    const std::vector<AVFeedPacket> audio(70, {.kind = 6}), video(1, {.kind = 1});
    for (const auto* packets : {&audio, &audio, &video, &audio}) hub.Push(*packets);
    hub.Reset();
    for (const auto* packets : {&audio, &video, &audio}) hub.Push(*packets);
    EXPECT_EQ(output.announced, (std::vector<int32_t>{kKindAudio, kKindVideo | kKindAudio}));

    const AVFeedPacket texts[] = {{.kind = kFeedDVBSubtitles}, {.kind = kFeedVBI}};
    hub.Push(texts);
    hub.SetSlowEnough(false);
    hub.Push(texts);
    EXPECT_EQ(output.vbi, (decltype(output.vbi){
                              {kFeedDVBSubtitles, 0}, {kFeedVBI, 0}, {kFeedVBI, AVFeedPacket::kFastPlay}}));

    AVPacketHub stillHub(output, kPlayerSinglePicture);
    stillHub.AddListener(&output);
    std::vector<AVFeedPacket> batch(71, {.kind = 6});
    batch.insert(batch.begin(), {.kind = kFeedVBI});
    stillHub.Push(batch);
    EXPECT_EQ(output.announced.size(), 2u) << "the batch goes on behind the VBI packet";
    EXPECT_EQ(output.vbi.size(), 3u);
}

}  // namespace
}  // namespace av
