// The stage between the audio display and the output. The base does nothing; subclasses play or export.
#pragma once

#include "Lib/AV/audio/AVAudioDevice.h"
#include "Lib/AV/audio/output/AVAudioOutput.h"

#include <iosfwd>

namespace av {

enum AVAudioBufferState : int32_t { kAudioBufferLow = 0, kAudioBufferReady = 2, kAudioBufferFull = 3 };

/// Any thread.
class AVAudioLogic : public CCountedObject {
public:
    // Each may be none.
    void SetClock(TCounted<CTimeBase> clock) { Exchange(clock_, std::move(clock)); }
    void SetSynchronizer(TCounted<AVSynchronizer> synchronizer) {
        Exchange(synchronizer_, std::move(synchronizer));
    }
    virtual void SetOutput(TCounted<AVAudioOutput>) {}

    virtual void Play() {}
    virtual void Pause() {}
    virtual void Hold() {}
    virtual void SetVolume(float) {}
    virtual float GetVolume() const { return 1; }
    virtual bool IsClockRunning() const { return false; }

    virtual void PushFrame(const TCounted<AVFrameAudio>&) {}
    virtual void Flush() {}
    /// A producer waits for room.
    virtual bool IsInputBlocked() const { return false; }
    virtual void SuspendDelivery() {}
    virtual void ResumeDelivery() {}
    virtual void SetSeeking(bool) {}
    /// Those that lie before the first picture.
    virtual void DropEarlyFrames() {}

    /// 0 without a frame.
    virtual int64_t GetFirstQueuedTime() const { return 0; }
    virtual int64_t GetQueuedDuration() const { return 0; }
    /// Ready beyond the device's buffer time and that many halves of it.
    virtual AVAudioBufferState GetBufferState(const AVAudioDevice&, int32_t /*halves*/) const {
        return kAudioBufferLow;
    }
    /// The CTS of the frame that was handed on last; -1 none.
    virtual int64_t GetLastTime() const { return -1; }
    /// Moves the CTS of a picture on by as much as the audio is ahead of that picture's PTS.
    virtual int64_t AdjustTime(int64_t time, int64_t /*referencePTS*/) const { return time; }
    virtual void Dump(std::ostream&) const {}

protected:
    TCounted<CTimeBase> GetClock() const { return Copy(clock_); }
    TCounted<AVSynchronizer> GetSynchronizer() const { return Copy(synchronizer_); }

private:
    template <class T>
    void Exchange(TCounted<T>& held, TCounted<T> other) {
        const std::lock_guard lock(referenceMutex_);
        held.swap(other);
    }
    template <class T>
    TCounted<T> Copy(const TCounted<T>& held) const {
        const std::lock_guard lock(referenceMutex_);
        return held;
    }

    mutable std::mutex referenceMutex_;
    TCounted<CTimeBase> clock_;
    TCounted<AVSynchronizer> synchronizer_;
};

}  // namespace av
