// The queue of coded pictures in front of a video decoder, which reads it as one buffer for each picture.
#pragma once

#include "Lib/AV/core/frames/AVFrameQueue.h"
#include "Lib/AV/core/frames/AVFrameVideo.h"
#include "Lib/AV/mpegvideo/engine/MDEmitter.h"
#include "Lib/AV/runtime/CBitSource.h"

#include <optional>

namespace av {

/// Travels through a decoder with a picture, so that the picture finds its frame again.
class AVFrameRack : public MDExternalRef {
public:
    explicit AVFrameRack(TCounted<AVFrameVideo> frame = nullptr) : frame_(std::move(frame)) {}
    const TCounted<AVFrameVideo>& GetFrame() const { return frame_; }
    TCounted<AVFrameVideo> TakeFrame() { return std::move(frame_); }

private:
    TCounted<AVFrameVideo> frame_;
};

/// Tells pictures that were decoded before a reset from newer ones.
class AVResetSeedSource {
public:
    virtual ~AVResetSeedSource() = default;
    virtual int64_t GetResetSeed() const = 0;
};

/// Decides which pictures are not decoded; the base of AVFrameDropper.
class AVFrameGate : public virtual CCountedObject {
public:
    /// False when the drop level changes with this picture.
    virtual bool UpdateLevel(const AVFrameVideo& frame) = 0;
    virtual bool ShouldSkip(const AVFrameVideo& frame) = 0;
};

/// Who decodes the source's pictures; the base of AVVideoProcessor. Called on the thread that reads.
class AVFrameSourceReader : public virtual CCountedObject {
public:
    /// The frame of the buffer that is handed out next; none when there is no buffer.
    virtual void SetFrameRack(TCounted<AVFrameRack> rack) = 0;
    /// The stream has ended: deliver the pictures still inside the decoder, then an end marker.
    virtual void EndStream() = 0;
    /// A run of pictures ended before a gap or a change of the drop level.
    virtual void EndRun() {}
};

class AVFrameSource : public CBitBufferSource, public AVResetSeedSource {
public:
    AVFrameSource(int64_t durationLimit, size_t capacity, TCounted<AVFrameGate> dropper, AVFrameTimer& timer,
                  AVFrameConsumer& consumer);

    /// While nobody reads.
    void SetVideoProcessor(TCounted<AVFrameSourceReader> processor) { processor_ = std::move(processor); }

    // For the thread that decodes
    /// Waits for a picture. None after an Abort, at the end of the stream, and before a picture that begins a
    /// new run; the next run starts with that picture, after ResumeAfterSkip.
    Buffer GetBuffer() override;
    /// The run has ended because something is missing before the next picture.
    bool IsAtGap() const { return isAtGap_; }
    /// After every decode step.
    void ResumeAfterSkip();

    // For the others
    /// Waits for room. An Abort meanwhile makes it answer false, or with `retry` push again.
    bool Push(const TCounted<AVFrame>& frame, bool retry);
    /// Raises the reset seed, empties the queue and ends every wait.
    void Abort();
    int64_t GetResetSeed() const override { return resetSeed_; }
    bool WaitUntilEmpty(std::chrono::milliseconds patience) { return queue_.WaitUntilEmpty(patience); }
    bool IsAtEnd() const { return queue_.IsPushWaiting(); }  // a producer waits for room
    bool IsReaderWaiting() const { return queue_.IsPopWaiting(); }
    int64_t GetQueuedDuration() const { return queue_.GetQueuedDuration(); }
    int64_t GetQueuedBytes() const { return queue_.GetQueuedBytes(); }
    /// The packet flag of the next picture, when there is one.
    std::optional<bool> PeekHeadFlag() const;

private:
    friend class StAVFrameSourceLock;

    TCounted<AVFrameVideo> GetNextFrame();

    AVFrameQueue queue_;
    const TCounted<AVFrameGate> dropper_;
    AVFrameTimer& timer_;
    AVFrameConsumer& consumer_;
    TCounted<AVFrameSourceReader> processor_;
    std::atomic<int64_t> resetSeed_ = 0;
    bool isSkipPending_ = false, isAtGap_ = false;
    TCounted<AVFrame> firstOfRun_;  // the dropper has seen it, and it waits at the head of the queue
};

/// Keeps a source's queue still; a Push that waits for room gives the lock up meanwhile.
class StAVFrameSourceLock {
public:
    explicit StAVFrameSourceLock(AVFrameSource& source) : queue_(source.queue_) { queue_.Lock(); }
    ~StAVFrameSourceLock() { queue_.Unlock(); }
    StAVFrameSourceLock(const StAVFrameSourceLock&) = delete;

private:
    AVFrameQueue& queue_;
};

}  // namespace av
