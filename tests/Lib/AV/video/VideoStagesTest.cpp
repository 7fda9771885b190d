// The rules of single stages that a whole chain doesn't bring out.
#include "Lib/AV/core/host/AVTransferTarget.h"
#include "Lib/AV/video/decoder/AV3rdPartyDecoderAdapter.h"
#include "Lib/AV/video/decoder/AVVideoProcessorFactory.h"
#include "support/VideoChain.h"

#include <future>

using namespace video_chain;

namespace {

// Marks the crop as valid without setting its edges, so a test that wants a crop fills them in
// afterwards.
AVPictureInfo Describe(int32_t width, int32_t height) {
    AVPictureInfo info;
    info.format = kMDFormatPacked422;
    info.width = width;
    info.height = height;
    info.isCropValid = true;
    return info;
}

TEST(AVPictureInfo, VisibleRectIsWhatTheCropLeaves) {
    AVPictureInfo info = Describe(720, 576);
    info.cropLeft = info.cropRight = 8;
    EXPECT_EQ(info.GetVisibleRect(), (MDVisibleRect{8, 0, 704, 576}));
    info = Describe(1920, 1080);
    // Whole macroblocks of 16 come off the origin: 40 leaves 8 and 18 leaves 2. The size still
    // loses the full crop: 1920 - 80 = 1840 and 1080 - 36 = 1044.
    info.cropLeft = info.cropRight = 40;
    info.cropTop = info.cropBottom = 18;
    EXPECT_EQ(info.GetVisibleRect(), (MDVisibleRect{8, 2, 1840, 1044}));
    info.isHalfSize = true;
    EXPECT_EQ(info.GetVisibleRect(), (MDVisibleRect{4, 1, 920, 522}));
}

TEST(AVImageBufferPool, WaitsForOthersButNeverForItself) {
    AVImageBufferPool pool(3, AVImageBufferPool::kNeverWaitsForSelf);
    const AVPictureInfo info = Describe(64, 64);
    EXPECT_FALSE(pool.GetBuffer(Describe(0, 64)));
    const std::vector buffers = {pool.GetBuffer(info), pool.GetBuffer(info), pool.GetBuffer(info)};
    // One buffer is delivered and two are still held undelivered. The request has to fail at once:
    // it runs on the test's own thread, so nobody could end a wait.
    buffers[0]->SetDelivered();
    EXPECT_FALSE(pool.GetBuffer(info));

    buffers[1]->SetDelivered();
    // Asks on a second thread and runs the action once the pool reports that it is starved.
    // Without that check the action could come before the request and would end no wait.
    const auto waitEndedBy = [&](const std::function<void()>& action) {
        auto waiting = std::async(std::launch::async, [&] { return pool.GetBuffer(info); });
        EXPECT_TRUE(WaitUntil([&] { return pool.IsStarved(); }));
        action();
        return waiting.get();
    };
    // The cancel object lives just as long as the action, so this wait ends without a buffer and
    // the next request can wait again.
    EXPECT_FALSE(waitEndedBy([&] { const StAVImageBufferPoolCancel cancel(pool); }));
    EXPECT_EQ(waitEndedBy([&] { buffers[1]->Recycle(); }), buffers[1]);

    // The count shrinks while buffers are out, so the surplus has to go as they come back: three
    // are recycled, one stays free.
    pool.SetCount(1);
    for (const auto& buffer : buffers) buffer->Recycle();
    EXPECT_EQ(pool.CountFree(), 1);
}

TEST(AVImageBufferPool, NeverHandsOutPixelsThatAreStillOnScreen) {
    AVImageBufferPool pool(1, 0);
    const auto buffer = pool.GetBuffer(Describe(64, 64));
    // Holding the bitmap keeps its memory allocated, so new pixels can't get the same address by
    // chance.
    const std::shared_ptr<AVBitmap> shown = buffer->GetBitmap();
    shown->AddDisplayUser();
    buffer->Recycle();
    EXPECT_NE(pool.GetBuffer(Describe(64, 64))->GetBaseAddress(), shown->GetPixels());
}

TEST(AVImageBufferQueue, LendsTheHostsMemoryUntilTheFrameEnds) {
    struct Queue : AVTransferQueue {
        AVTransferBuffer* WaitForBuffer(LXTime) override { return nullptr; }
        void PutBuffer(AVTransferBuffer*) override { ++count; }
        int32_t GetCount() const override { return count; }
        int32_t count = 0;
    } freeQueue;
    AVImageBufferQueue queue(freeQueue);
    AVVideoTransferBuffer host;
    host.pixels = std::make_shared<uint8_t[]>(200 * 50);
    host.rowBytes = 200, host.height = 50, host.inUseTag = 1;

    const auto buffer = queue.Wrap(host);
    // A packed pixel takes two bytes: 101 pixels need 202 and don't fit the host's rows of 200,
    // while 90 need 180 and do.
    EXPECT_FALSE(buffer->Allocate(Describe(101, 50)));
    ASSERT_TRUE(buffer->Allocate(Describe(90, 50)));
    EXPECT_EQ(std::pair(buffer->GetBaseAddress(), buffer->GetRowBytes()), std::pair(host.pixels.get(), 200));
    buffer->BlendFields();  // within the 50 rows, although macroblocks would make 64
    // The temporary frame is destroyed at the end of this statement. That has to give the memory
    // back and clear the tag, although the local variable still refers to the buffer.
    MakeCounted<AVFrameVideoYUV>()->SetImageBuffer(buffer);
    EXPECT_EQ(std::pair(freeQueue.count, host.inUseTag), std::pair(1, 0u));
}

TEST(AVImageBuffer, TakesPackedPicturesOfBothByteOrdersWithoutTheCroppedMacroblocks) {
    constexpr int kWidth = 104, kHeight = 64;
    std::vector<uint8_t> pixels(2 * kWidth * kHeight);
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = uint8_t(i % 251);
    AVPictureInfo info = Describe(kWidth, kHeight);
    info.cropLeft = info.cropRight = info.cropTop = info.cropBottom = 16;
    AVImageBufferPool pool(2, 0);
    for (const OSType format : {kPicture2vuy, kPictureYuvs}) {
        const auto buffer = pool.GetBuffer(info);
        AV3rdPartyDecoderAdapter::CopyPackedPicture(
            {{.y = pixels.data(), .yRowBytes = 2 * kWidth}, kWidth, kHeight, 0, format}, *buffer);
        // The crop leaves 72 by 32 pixels. The first byte comes from 16 * 208 + 32 = 3360, or from
        // 3361 for kPictureYuvs, where the exclusive or swaps each pair. Both formats thus end up
        // in the byte order of kPicture2vuy.
        for (int row = 0; row < kHeight - 32; ++row)
            for (int byte = 0; byte < 2 * (kWidth - 32); ++byte)
                ASSERT_EQ(buffer->GetBaseAddress()[row * buffer->GetRowBytes() + byte],
                          pixels[size_t((16 + row) * 2 * kWidth + 32 + (byte ^ (format == kPictureYuvs)))]);
    }
}

class AVFrameDropperTest : public testing::Test {
protected:
    AVFrameDropperTest() { synchronizer->NoteVideoTime(0); }

    /// The pictures that are decoded, with a dot for the others. Each I picture begins a period.
    std::string Offer(std::string types, int64_t lateness) {
        for (char& type : types) {
            CodedFrame frame(kFrameMPEG12, kVideoMPEG12);
            frame.pictureType = AVPictureType(std::string("#IPB").find(type));
            frame.SetFlags(type == 'I' ? uint32_t(AVFrame::kSequenceStart) : 0);
            // With 90000 ticks to the second, 3600 is one picture at 25 per second. The time runs
            // on from call to call, so a test offers one continuous stream.
            time += 3600;
            frame.SetTimes(time, time, 3600);
            frame.SetDecodeTime(200'000);
            clock->SetTime(time + lateness);
            dropper.UpdateLevel(frame);
            if (dropper.ShouldSkip(frame)) type = '.';
            dropper.RecordDecodeTime(frame);
        }
        return types;
    }

    // The order of declaration counts: the synchronizer is built from the clock, and the dropper
    // from both.
    const TCounted<CTimeBase> clock = MakeCounted<CTimeBase>();
    const TCounted<AVSynchronizer> synchronizer = MakeCounted<AVSynchronizer>(clock);
    AVFrameDropper dropper{clock, synchronizer};
    int64_t time = 0;
};

TEST_F(AVFrameDropperTest, GivesUpBPicturesFirstAndTakesPredictedOnesAgainAtAPeriodsStart) {
    // A tenth of a second, 9000 ticks, is still tolerated; one tick more costs the B pictures.
    EXPECT_EQ(Offer("IPBBP", 9000), "IPBBP");
    EXPECT_EQ(Offer("BB", 9001), "..");
    EXPECT_EQ(Offer("PBB", 0), "PBB");
    EXPECT_EQ(Offer("IP", 0), "IP");
    EXPECT_EQ(Offer("PPPPPP", 9001), "PPPPPP");
    EXPECT_EQ(Offer("PBB", 0), "PBB");
    EXPECT_EQ(Offer(std::string(30, 'P'), 9001), std::string(25, 'P') + ".....");
    EXPECT_EQ(Offer("PBBPBB", 0), "......");
    EXPECT_EQ(Offer("IPBB", 0), "IPBB");
    dropper.SetInhibit(2);
    EXPECT_EQ(Offer("IPBB", 90000), "IPBB");
}

TEST_F(AVFrameDropperTest, FastPlayThinsOutWhateverTheLateness) {
    clock->SetRate(3.5);
    EXPECT_EQ(Offer("IPBBPBB", 0), "IP..P..");
    clock->SetRate(8);
    EXPECT_EQ(Offer("IPBBIPBB", 0), "I...I...");
    dropper.SetInhibit(2);  // the rest of the group refers to what is missing
    EXPECT_EQ(Offer("PBBIPBB", 0), "...IPBB");
}

TEST_F(AVFrameDropperTest, ADelegateMakesRoomForTheDecodingTime) {
    const auto processor = AVVideoProcessorFactory::CreateProcessor(nullptr, {kVideoMPEG12});
    EXPECT_EQ(Offer("IPBB", 0), "IPBB");
    // The lateness is 0 before and after, so it is the delegate that makes the difference.
    dropper.SetFineTuneDelegate(processor.get());
    EXPECT_EQ(Offer("B", 0), ".");
}

TEST_F(AVFrameDropperTest, APictureIsTooLateAfterAFifthOfASecondOfNormalPlay) {
    const CodedFrame frame(kFrameMPEG12, kVideoMPEG12);
    clock->SetTime(18000);
    EXPECT_FALSE(dropper.ShouldDropLate(frame));
    clock->SetTime(18001);
    EXPECT_TRUE(dropper.ShouldDropLate(frame));
    // The same 18001 ticks are tolerated at double speed, so the limit depends on the rate. Of the
    // three questions one was answered with a drop, and asking is what counted it.
    clock->SetRate(2);
    EXPECT_FALSE(dropper.ShouldDropLate(frame));
    EXPECT_EQ(dropper.CountRecentDrops(100'000'000), 1);
}

TEST(AVVideoProcessorFactory, DivertsWhatABackEndMayNotTake) {
    using Factory = AVVideoProcessorFactory;
    const AVCodingInfo main = {kVideoH264}, high = {.videoIndex = kVideoH264, .isHighProfile = true};
    GetH264DecoderID();
    SetH264DecoderID(FourCC("H2QT"));
    const auto component = Factory::CreateProcessor(nullptr, main),
               library = Factory::CreateProcessor(nullptr, high);
    EXPECT_EQ(std::pair(component->GetBackEndID(), library->GetBackEndID()),
              std::pair(FourCC("H2QT"), FourCC("H2FF")));
    EXPECT_FALSE(Factory::CanHandle(*component, high));
    EXPECT_FALSE(Factory::CanHandle(*component, {kVideoVC1}));
    EXPECT_TRUE(Factory::IsStillPreferred(*library, high));  // else it would be made anew for every frame

    // Choosing H2CA still yields the H2FF back end for this stream, and uncompressed video gets no
    // processor at all.
    SetH264DecoderID(FourCC("H2CA"));
    EXPECT_EQ(Factory::CreateProcessor(nullptr, main)->GetBackEndID(), FourCC("H2FF"));
    EXPECT_FALSE(Factory::CreateProcessor(nullptr, {kVideoYUV}));
    // The choice outlives this test, so it is left at H2FF for whatever runs next.
    SetH264DecoderID(FourCC("H2FF"));
}

}  // namespace
