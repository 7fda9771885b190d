// The last stage of a video pipeline: queues decoded frames, and on its thread "video display" waits until
// each is due and has it drawn. Interlaced frames that ask for it become one picture for each field.
#pragma once

#include "Lib/AV/core/frames/AVFrameQueue.h"
#include "Lib/AV/core/host/AVChunks.h"
#include "Lib/AV/core/threads/AVThread.h"
#include "Lib/AV/video/AVVideoLogic.h"
#include "platform/graphics/Image.h"

namespace av {

class AVWeave;

struct AVVideoPictureStatus {
    int32_t displayWidth = 0, displayHeight = 0;
    double displayAspect = 0;  // height / width
    int32_t duration = 0;      // of the whole frame, also for one of its fields
    int64_t frameInSecond = -1;
    int64_t cts = 0;
    bool wantsWeave = false;
    platform::Image snapshot;
};

/// Any thread.
class AVVideoDisplay : public AVFrameConsumer {
public:
    enum WeaveInhibit : int32_t { kInhibitBySettings = 1, kInhibitByRate = 2, kInhibitByHold = 8 };
    struct Times {
        int64_t cts = -1, pts = 0;  // the CTS is -1 after a flush
    };

    /// Frames whose decode index isn't the pipeline's generation are never shown. That function takes no
    /// lock.
    AVVideoDisplay(const AVPipelineConfig& config, std::function<int32_t()> getDecodeGeneration);
    ~AVVideoDisplay() override;

    /// Waits for room. Until the first key picture, frames are dropped.
    void PushFrame(const TCounted<AVFrame>& frame) override;
    /// Nothing more is shown until a flush: what is still being delivered would follow a gap.
    void Abort() override {
        isAborted_ = true;
        queue_.Abort();
    }
    bool IsAtEnd() override { return queue_.IsPushWaiting(); }
    void ResetStart() override { hasStarted_ = false; }
    bool IsWeaving() override { return isWeaving_; }

    /// No frame that came before is drawn once this has returned. The screen keeps what it shows.
    void Flush();
    /// Flushes, and takes nothing but end markers from now on.
    void Stop();
    void SetVideoLogic(TCounted<AVVideoLogic> logic);
    void SetDecodedVideoClient(std::shared_ptr<AVChunkClient> client);
    void SendDecodedVideoChunk(const AVDecodedVideoChunk& chunk);

    void VideoSettingsChanged(const AVVideoSettings& settings);
    void UpdateWeaveInhibit(int32_t set, int32_t clear);
    /// Frames are timed but not drawn.
    void SetHold(bool isHeld);
    /// Clears the screen and drops frames for that long.
    void SuppressFor(int64_t microseconds);
    bool IsSuppressed() const;
    void ClearOutput();
    /// For a pause: stops the clock at the picture on screen, so that presentation resumes from there.
    void ResumePresentation();
    /// For a step: lets the frame through that waits for its time, or that begins to within 0.2 s. Answers
    /// its argument.
    bool WaitForPresentingPicture(bool isEnabled);
    void RedrawCurrentPicture();

    Times GetLastPresentedTimes() const;
    /// The PTS of the frame that is shown next; 0 without one.
    int64_t GetNextPictureTime() const;
    int64_t GetQueuedDuration() const { return queue_.GetQueuedDuration(); }
    bool HasQueuedFrames() const { return queue_.GetCount() > 0; }
    /// None without a picture on screen.
    std::optional<AVVideoPictureStatus> GetCurrentPictureStatus(bool withSnapshot) const;

private:
    friend class StVideoDisplayReset;
    using StateLock = std::unique_lock<std::recursive_mutex>;

    /// What held when a frame left the queue.
    struct Turn {
        TCounted<AVVideoLogic> logic;
        int32_t generation;
        int64_t clockGeneration;
    };

    TCounted<AVVideoLogic> GetLogic() const;
    bool IsStale(const AVFrameVideo& frame) const { return frame.GetDecodeIndex() != getDecodeGeneration_(); }
    void PrimeWeave(const TCounted<AVFrameVideo>& frame);
    bool NoteKeyPicture(const AVFrameVideo& frame);

    void Run();
    void PresentNext();
    void FollowFrameRate(int64_t frameDuration);
    std::vector<TCounted<AVFrameVideo>> MakePictures(const TCounted<AVFrameVideo>& frame, const Turn& turn);
    bool WaitUntilDue(const AVFrameVideo& picture, const Turn& turn);
    bool Draw(const TCounted<AVFrameVideo>& picture, const AVFrameVideo& source, const Turn& turn);

    TCounted<AVFrameVideo> GetCurrentPicture() const;
    void SetCurrentPicture(TCounted<AVFrameVideo> picture);

    const AVPipelineConfig config_;
    const std::function<int32_t()> getDecodeGeneration_;
    const bool isExporting_, isTransferring_, takesOneFrame_;
    AVFrameQueue queue_;
    const std::unique_ptr<AVWeave> weave_;

    std::atomic<bool> hasStarted_ = false, isWeaving_ = false, isHighDefinition_ = false;
    std::atomic<bool> isHeld_ = false, isAborted_ = false, isResetting_ = false, isStopping_ = false,
                      isEnding_ = false;
    std::atomic<int32_t> generation_ = 0;  // of flushes; changed under the draw mutex
    std::atomic<int32_t> weaveInhibit_ = 0;
    std::atomic<int64_t> suppressedUntil_ = 0;

    // Lock order: state, draw, picture.
    mutable std::recursive_mutex stateMutex_;
    TCounted<AVVideoLogic> logic_;
    std::shared_ptr<AVChunkClient> client_;
    int32_t predictedPictures_ = 100;  // that were passed over since weaving was last switched

    std::mutex drawMutex_;

    mutable std::mutex pictureMutex_;
    std::condition_variable waitBegun_;
    std::optional<int64_t> awaitedPTS_;
    TCounted<AVFrameVideo> currentPicture_;
    Times lastPresented_;

    int64_t priorityDuration_ = 0;  // the frame duration that the thread has set its priority for
    AVThread thread_;
};

/// Holds the display still, and has it drop all frames, while the pipeline resets what lies before it.
class StVideoDisplayReset {
public:
    explicit StVideoDisplayReset(AVVideoDisplay& display)
        : display_(display), lock_(display.stateMutex_), wasResetting_(display.isResetting_.exchange(true)) {}
    ~StVideoDisplayReset() { display_.isResetting_ = wasResetting_; }
    StVideoDisplayReset(const StVideoDisplayReset&) = delete;

private:
    AVVideoDisplay& display_;
    const AVVideoDisplay::StateLock lock_;
    const bool wasResetting_;
};

}  // namespace av
