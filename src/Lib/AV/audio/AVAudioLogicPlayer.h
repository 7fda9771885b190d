// The audio logic of playback: a bounded queue from which the output pulls while the clock runs.
#pragma once

#include "Lib/AV/audio/AVAudioLogic.h"
#include "Lib/AV/core/frames/AVFrameQueue.h"

namespace av {

class AVAudioLogicPlayer : public AVAudioLogic, public AVAudioProvider {
public:
    /// From the index time of the last pictures on, audio never holds up the reader.
    explicit AVAudioLogicPlayer(TCounted<AVSynchronizer> synchronizer, int64_t lastPictures = INT64_MAX);
    ~AVAudioLogicPlayer() override;

    void SetOutput(TCounted<AVAudioOutput> output) override;
    void Play() override { TellOutput(&AVAudioOutput::Play); }
    void Pause() override { TellOutput(&AVAudioOutput::Pause); }
    void Hold() override { TellOutput(&AVAudioOutput::Hold); }
    void SetVolume(float volume) override;
    float GetVolume() const override;
    bool IsClockRunning() const override;

    /// Waits for room, except during a seek in a movie with video. Without an output the frame is dropped.
    void PushFrame(const TCounted<AVFrameAudio>& frame) override;
    /// Also drops the frame of a producer that waits.
    void Flush() override;
    bool IsInputBlocked() const override { return queue_.IsPushWaiting(); }
    void SuspendDelivery() override;
    void ResumeDelivery() override;
    void SetSeeking(bool isSeeking) override;
    void DropEarlyFrames() override;

    int64_t GetFirstQueuedTime() const override;
    int64_t GetQueuedDuration() const override { return queue_.GetQueuedDuration(); }
    AVAudioBufferState GetBufferState(const AVAudioDevice& device, int32_t halves) const override;
    int64_t GetLastTime() const override { return GetLastFrame().cts; }
    int64_t AdjustTime(int64_t time, int64_t referencePTS) const override;

    TCounted<AVFrameAudio> PullFrame() override;
    int64_t GetBufferedDuration() const override { return GetQueuedDuration(); }
    bool HasFrameBefore(int64_t pts) const override;

private:
    struct FrameTimes {
        int64_t cts = -1, pts = 0, duration = 0;
        bool isValid = false;
    };

    void TellOutput(void (AVAudioOutput::*operation)());
    bool PrepareOutput(const AVFrameAudio& frame);
    TCounted<AVFrame> PopFrame();
    bool DropsAsEarly(const AVFrame& frame) const;
    bool WaitsOutGap(const AVFrame& next) const;
    int64_t GetLead() const;
    FrameTimes GetLastFrame() const;

    const int64_t lastPictures_;
    AVFrameQueue queue_;
    std::atomic<bool> isSuspended_ = false, isSeeking_ = false;

    mutable std::mutex outputMutex_;  // around every call of the output, whose threads never take it
    TCounted<AVAudioOutput> output_;

    mutable std::mutex timesMutex_;
    FrameTimes lastFrame_;
};

}  // namespace av
