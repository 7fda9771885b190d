// The decoding half of a video pipeline: queues coded frames, and on its thread "video decoder" has a
// processor turn them into decoded ones for the consumer. The processor is replaced when the coding changes.
#pragma once

#include "Lib/AV/core/host/AVPipelineConfig.h"
#include "Lib/AV/video/decoder/AVVideoEmitter.h"
#include "Lib/AV/video/decoder/AVVideoProcessor.h"
#include "platform/graphics/Geometry.h"

#include <condition_variable>

namespace av {

class AVThread;
class AVVideoLogic;

/// Knows the time of the latest frame that the decoder was given.
class AVVideoBlanker {
public:
    struct Timing {
        int64_t pts, cts, duration;
        AVFrameType type;
    };
    /// False for one that lies before it.
    bool NoteFrame(const AVFrameVideo& frame);
    std::optional<Timing> GetLatest() const;

private:
    mutable std::mutex mutex_;
    std::optional<Timing> latest_;
};

/// One thread pushes frames; everything else works on any, and never waits for a picture to be decoded.
class AVVideoDecoder {
public:
    enum PlayMode : int32_t { kForward, kReverse };

    /// Pool and consumer outlive it.
    AVVideoDecoder(const AVPipelineConfig& config, AVImageBufferPool& pool, AVFrameConsumer& consumer,
                   TCounted<AVFrameDropper> dropper);
    ~AVVideoDecoder();

    /// A video frame or an end marker. Waits for room; a frame whose wait is ended by Reset is dropped.
    void PushFrame(const TCounted<AVFrame>& frame);
    /// While set, frames are dropped. Setting it ends the wait of PushFrame and empties the queue.
    void SetAborting(bool isAborting);
    /// Forgets all frames; none of them reaches the consumer. Answers the new generation.
    int32_t Reset();
    /// The decode index of the frames that are pushed now.
    int32_t GetGeneration() const { return generation_; }
    /// Disabling aborts the consumer and waits for a delivery in progress.
    void SetOutputEnabled(bool isEnabled) { emitter_.SetOutputEnabled(isEnabled); }

    void SetVideoLogic(TCounted<AVVideoLogic> logic);
    void SetPlayMode(int32_t mode);
    /// While held, as in reverse and during seeks, no more than one frame is queued.
    void SetHold(bool isHeld) { isHeld_ = isHeld; }
    /// True when the picture on screen was decoded at half its size, which no longer will do.
    bool SetDisplayRect(const platform::Rect& rect);
    void SetPerformanceControl(bool isEnabled);
    AVVideoSettings GetVideoSettings() const;
    void SetVideoSettings(const AVVideoSettings& settings);
    void SetOverscanSettings(const MDOverscanSettings& settings);
    void SetAspectOverride(AVAspectOverride aspect) { emitter_.SetAspectOverride(aspect); }

    void GetStatus(AVPlayerStatus& status) const;
    /// PushFrame waits: for room, or for the pictures before another coding.
    bool IsSourceAtEnd() const { return source_.IsAtEnd() || emitter_.IsDraining(); }
    bool IsConsumerAtEnd() const { return consumer_.IsAtEnd(); }
    bool IsWaitingForInput() const;
    int64_t GetQueuedDuration() const { return source_.GetQueuedDuration(); }
    /// The packet flag of the next frame, when there is one.
    std::optional<bool> PeekNextFrame() const { return source_.PeekHeadFlag(); }
    const AVVideoBlanker& GetBlanker() const { return blanker_; }

private:
    using StateLock = std::unique_lock<std::mutex>;

    bool EnsureProcessor(const AVCodingInfo& coding);
    void BuildChain(const AVCodingInfo& coding);
    void DrainChain();
    void TearDownChain();
    bool Enqueue(const TCounted<AVFrame>& frame, int32_t generation);
    void NoteFrame(const AVFrameVideo& frame);
    bool IsFreeRun() const;
    bool QueuesOneFrame() const;
    void Pace(const AVFrameVideo& frame);
    void PassOptions();

    const AVPipelineConfig config_;
    AVImageBufferPool& pool_;
    AVFrameConsumer& consumer_;
    const TCounted<AVFrameDropper> dropper_;
    const int32_t pacingRate_;  // pixels for each microsecond; 0 for none
    AVVideoBlanker blanker_;
    AVVideoDecoderTimer timer_;
    AVFrameSource source_;
    AVVideoEmitter emitter_;
    std::atomic<int32_t> generation_ = 1;
    std::atomic<bool> isAborting_ = false, isHeld_ = false, isReverse_ = false, isRunning_ = false;

    // The pushing thread's.
    std::unique_ptr<AVThread> thread_;

    mutable std::mutex mutex_;
    std::condition_variable paceEnded_;
    TCounted<AVVideoProcessor> processor_;  // changed by the pushing thread only
    AVCodingInfo coding_;
    TCounted<AVVideoLogic> logic_;
    AVVideoProcessorOptions options_;
    bool controlsPerformance_ = true;
    bool hasReceivedFrames_ = false;
    int32_t lastGOPMask_ = 0, gopMask_ = 0;
};

}  // namespace av
