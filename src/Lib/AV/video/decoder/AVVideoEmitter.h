// Where pictures leave a decoder: takes buffers from the pool, attaches each finished picture to the frame
// that it came from, and hands that to the consumer.
#pragma once

#include "Lib/AV/core/frames/AVFrameSource.h"
#include "Lib/AV/video/AVImageBufferPool.h"

#include <semaphore>

namespace av {

class AVFrameDropper;

/// Measures one frame at a time, less what was spent waiting.
class AVVideoDecoderTimer : public AVFrameTimer {
public:
    ~AVVideoDecoderTimer() override { Stop(); }

    void Start(AVFrameVideo& frame) override;
    void AddExcluded(int64_t microseconds) override;
    void Stop() override;
    void StopFor(AVFrameVideo& frame) override;

private:
    void Finish();

    std::mutex mutex_;
    AVFrameVideo* frame_ = nullptr;
    int64_t start_ = 0;  // moved on by what is excluded
};

class AVVideoEmitter : public MDEmitter {
public:
    AVVideoEmitter(AVImageBufferPool& pool, AVFrameConsumer& consumer, AVFrameDropper& dropper,
                   const AVResetSeedSource& source, AVVideoDecoderTimer& timer)
        : pool_(pool), consumer_(consumer), dropper_(dropper), source_(source), timer_(timer) {}

    // Any thread.
    /// The next end marker only tells that all pictures before it have come out.
    void BeginDrain() { isDraining_ = true; }
    bool IsDraining() const { return isDraining_; }
    /// False when the patience is over.
    bool AwaitDrain(std::chrono::milliseconds patience) { return drained_.try_acquire_for(patience); }
    void CancelDrain();
    void SetAspectOverride(AVAspectOverride aspect) { aspect_ = aspect; }
    /// Disabling aborts the consumer and waits for a delivery in progress.
    void SetOutputEnabled(bool isEnabled);
    /// The source was aborted after it had handed the frame out.
    bool IsOvertaken(const AVFrameVideo& frame) const {
        return frame.GetResetSeed() != source_.GetResetSeed();
    }

    // The decoder's thread.
    /// Waits for a buffer; without one the picture is lost.
    TCounted<AVImageBuffer> AllocatePicture(const AVPictureInfo& info);
    /// Delivers the buffer with the frame, or recycles it.
    void PictureDone(const TCounted<AVImageBuffer>& buffer, const MDPictureInfo& timing,
                     const TCounted<AVFrameVideo>& frame);
    void EmitEndMarker();

private:
    // The same for our MPEG decoder.
    void* AllocatePlaneMemory(int32_t width, int32_t height, size_t bytes) override;
    void FreePlaneMemory(void* block, int32_t width, int32_t height, size_t bytes) override;
    TCounted<MDOTFBuffer> CreateOutputBuffer(const MDPlaneLayout& output,
                                             const TCounted<MDExternalRef>& rack) override;
    void ReleaseOutputBuffer(const TCounted<MDOTFBuffer>& buffer, bool wasOutput) override;
    void OutputPicture(const MDOutputPicture& picture) override;

    AVImageBufferPool& pool_;
    AVFrameConsumer& consumer_;
    AVFrameDropper& dropper_;
    const AVResetSeedSource& source_;
    AVVideoDecoderTimer& timer_;
    std::atomic<AVAspectOverride> aspect_ = kAspectAsCoded;
    std::atomic<bool> isEnabled_ = true;
    std::timed_mutex deliveryMutex_;
    std::atomic<bool> isDraining_ = false;
    std::binary_semaphore drained_{0};
};

}  // namespace av
