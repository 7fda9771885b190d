// Decides whether and when a decoded frame is shown. The base is neutral; the player's logic follows the
// clock.
#pragma once

#include "Lib/AV/core/host/AVPipelineConfig.h"

#include <mutex>

namespace av {

class AVFrameDropper;
class AVVideoOutput;

/// Any thread. Logic and dropper hold each other, until one is told to let go.
class AVVideoLogic : public virtual CCountedObject {
public:
    explicit AVVideoLogic(AVPlayerOwner* player);  // or null
    ~AVVideoLogic() override;

    // On the thread that delivers frames.
    virtual bool AcceptFrame(AVFrameVideo& /*frame*/, bool /*hasStarted*/) { return false; }

    // On the display's thread, in this order.
    virtual int64_t GetClockGeneration() const { return 0; }
    /// False: the frame isn't shown.
    virtual bool WaitForFrameTime(const AVFrameVideo& /*frame*/, int64_t /*generation*/) { return true; }
    virtual void DrawFrame(const TCounted<AVFrameVideo>& /*frame*/, bool /*isRedraw*/) {}
    virtual void DidPresentFrame(const AVFrameVideo& /*frame*/) {}
    virtual void EndOfStream() {}

    /// Ends a wait for a frame's time.
    virtual void Reset() {}
    /// Lets the frame that waits through.
    void InvalidateClock();
    virtual void SyncClockToFrame(const AVFrameVideo& /*frame*/) {}
    virtual bool IsFrameAhead(const AVFrameVideo& /*frame*/) const { return false; }
    virtual void SetSuppressed(bool /*isSuppressed*/) {}
    virtual void SetHold(bool /*isHeld*/) {}
    virtual void ClearOutput() {}

    bool IsRunning() const;
    virtual int32_t GetModeCode() const { return 0; }
    virtual bool AllowsDrop(const AVFrameVideo& /*frame*/) const { return true; }
    virtual bool AllowsPerformanceControl() const { return true; }
    /// Frames are shown without waiting for their time, as during a seek.
    void SetFreeRun(bool isFreeRun) { isFreeRun_ = isFreeRun; }
    bool IsFreeRun() const { return isFreeRun_; }

    // Each may be none.
    void SetClock(TCounted<CTimeBase> clock);
    void SetVideoOutput(TCounted<AVVideoOutput> output);
    void SetSynchronizer(TCounted<AVSynchronizer> synchronizer);
    void SetDropper(TCounted<AVFrameDropper> dropper);

protected:
    TCounted<CTimeBase> GetClock() const;
    TCounted<AVVideoOutput> GetOutput() const;
    TCounted<AVSynchronizer> GetSynchronizer() const;
    TCounted<AVFrameDropper> GetDropper() const;

    AVPlayerOwner* const player_;

private:
    template <class T>
    TCounted<T> Get(const TCounted<T>& field) const;
    template <class T>
    void Set(TCounted<T>& field, TCounted<T> value);

    mutable std::mutex mutex_;
    TCounted<CTimeBase> clock_;
    TCounted<AVVideoOutput> output_;
    TCounted<AVSynchronizer> synchronizer_;
    TCounted<AVFrameDropper> dropper_;
    std::atomic<bool> isFreeRun_ = false;
};

class AVVideoLogicPlayer : public AVVideoLogic {
public:
    using AVVideoLogic::AVVideoLogic;

    bool AcceptFrame(AVFrameVideo& frame, bool hasStarted) override;
    int64_t GetClockGeneration() const override;
    bool WaitForFrameTime(const AVFrameVideo& frame, int64_t generation) override;
    void DrawFrame(const TCounted<AVFrameVideo>& frame, bool isRedraw) override;
    void DidPresentFrame(const AVFrameVideo& frame) override;
    void EndOfStream() override;

    void Reset() override;
    void SyncClockToFrame(const AVFrameVideo& frame) override;
    bool IsFrameAhead(const AVFrameVideo& frame) const override;
    void SetSuppressed(bool isSuppressed) override;
    void SetHold(bool isHeld) override;
    void ClearOutput() override;
};

}  // namespace av
