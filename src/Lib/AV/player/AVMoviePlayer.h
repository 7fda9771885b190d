// The player of MPEG program and transport streams, as its host sees it. Times are ticks of 90 kHz in the
// time of the movie's index, unless they are the clock's.
#pragma once

#include "Lib/AV/audio/AVAudioDevice.h"
#include "Lib/AV/core/host/AVChunks.h"
#include "Lib/AV/core/host/AVPipelineConfig.h"
#include "Lib/AV/core/host/AVTransferTarget.h"
#include "Lib/AV/core/input/AVMoviePacketSource.h"
#include "Lib/AV/core/threads/AVPeriodical.h"
#include "Lib/AV/core/threads/AVThread.h"
#include "Lib/AV/player/AVMoviePlayerClients.h"
#include "Lib/AV/player/AVMovieSetTime.h"
#include "Lib/AV/video/AVVideoDisplay.h"
#include "core/text/TCFString.h"

namespace platform {
class View;
}

namespace av {

class AVPlayer;
class AVStreamSource;

/// Made and used on the main thread, whose loop has to run. It starts paused, at rate 1. At the end of a
/// finished movie it pauses and goes back to the start.
class AVMoviePlayer final : private AVPlayerOwner, private AVInputOwner, private AVPeriodical {
public:
    explicit AVMoviePlayer(std::unique_ptr<AVPublicInterface> host);
    /// Waits for its threads, which may be in the middle of a picture or wait for a disk.
    ~AVMoviePlayer() override;
    /// Ends what belongs to the main thread. Afterwards it can only be destroyed, on any thread.
    void LeaveMainThread();

    AVPublicInterface& GetPublicInterface() override { return *host_; }
    int32_t GetFlags() const { return flags_; }
    bool IsExportMode() const { return exportClient_ || flags_ & kPlayerNoPresentation; }
    bool HasTransferTarget() const override { return transferTarget_ != nullptr; }
    bool IsTransferLive() const { return transferTarget_ && transferTarget_->IsLive(); }
    enum ThreadPriorityMode { kPriorityDefault, kPriorityForeground, kPriorityBackground };
    void SetThreadPriorityMode(ThreadPriorityMode mode);

    // Play

    bool IsPaused() const { return isPaused_; }
    /// Pausing reverse play sets the rate to 1.
    void SetPaused(bool paused);
    double GetRate() const override { return rate_; }
    bool IsRateZero() const { return rate_ == 0; }
    /// Below 0 backwards, without B pictures and audio.
    void SetRate(double rate);
    /// Empties the pipelines and sets them to the rate; a SetTime follows.
    void RestartForRate();
    /// Waits a moment for the picture, except the first; one that takes longer still comes. Meanwhile only
    /// the last request is kept: a dragged playhead would show nothing if each seek ended the one before. At
    /// the end of the movie fast and reverse play give way to rate 1.
    void SetTime(AVMovieSetTimeRequest request);
    /// Of the last seek that has ended; see AVMovieSetTime.
    int64_t GetResultTime() const { return resultTime_; }
    bool IsSeeking() const { return nextRequest_ || GetSetTime(); }
    /// Whether any picture has been shown so far.
    bool HasPresented() const;
    /// While busy, SetTime does nothing. Answers the value before.
    bool SetBusy(bool busy) { return std::exchange(isBusy_, busy); }
    /// Pauses. With direction 1 it shows the next picture and answers true.
    bool StepFrame(int32_t direction);

    // Times

    int64_t GetStartTime() const;
    int64_t GetEndTime();
    int64_t GetCurrentTime();
    AVMovieSetTimeRequest GetCurrentTimeRequest() { return {GetCurrentTime(), currentMode_}; }
    int64_t GetClockTime() const;
    /// Only with kPlayerDetectsEnd.
    bool IsAtEnd();
    bool IsAtEndOfData() const;
    /// Called once: when a picture at or behind the time is shown, or when a seek cancels it.
    void AddTimerCallback(int64_t time, std::unique_ptr<AVMoviePlayerClient> callback);

    // Streams

    /// Play goes on where it was when other streams are chosen.
    AVPIDInterface& GetPIDInterface();
    AVContainerKind GetContainerKind() const { return containerKind_; }
    void SetContainerKind(AVContainerKind kind) override;
    /// The program whose map chooses the streams from the next ApplyStreams on: -1 the first. With 0, as at
    /// first, the host's choice stands.
    void SetStreamSelector(int32_t program) { streamSelector_ = program; }
    int32_t GetStreamSelector() const override { return streamSelector_; }
    AVPlayerStatus GetStatus();
    /// Of the picture on screen.
    std::optional<AVVideoPictureStatus> GetStreamInfo(bool withSnapshot = false) const;

    // Video

    void SetPort(platform::View* port);
    platform::View* GetPort() const;
    /// Where the picture stands in the port. True when it has to be decoded for another size now.
    bool SetCropRect(const platform::Rect& rect);
    platform::Rect GetCropRect() const;
    void RedrawCurrentPicture();
    /// Freezes the window: only pictures that a seek asks for are drawn.
    void SetWindowFlag(bool isFrozen);
    /// Shows no picture for so many microseconds.
    void SetDisplayTime(int64_t microseconds);
    void SetDrawingSuspended(bool suspended);
    /// Takes the picture off the output.
    void ClearOutput();
    /// Lets the decoder save time on pictures that are shown small.
    void SetDecoderOption(bool controlsPerformance);
    void SetEmitterOption(AVAspectOverride aspect);
    /// No output has options; the status text is cleared.
    void SetOutputOption(int32_t option);
    AVVideoSettings GetVideoSettings() const;
    void SetVideoSettings(const AVVideoSettings& settings);
    void EnableActiveAreaDetection();
    void DisableActiveAreaDetection();
    bool IsActiveAreaDetectionEnabled() const;
    // Height / width; 0 none.
    void SetAspectOverride(double aspect);
    double GetAspectOverride() const;
    double GetSignalledAspect() const;

    // Audio

    double GetVolume() const { return volume_; }
    void SetVolume(double volume);
    bool IsMuted() const { return isMuted_; }
    void SetMuted(bool muted);
    int32_t GetChannelMode() const;  // AVChannelMode
    void SetChannelMode(int32_t mode);
    int64_t GetAudioOffset() const;
    void SetAudioOffset(int64_t offset);
    bool IsPassThrough() const;
    AVAudioDevice GetAudioDevice() const;
    /// Digital: compressed audio is passed through, if the device takes it.
    void SetAudioDevice(const AVAudioDevice& device, bool isDigital);
    /// Takes the device that the preferences name.
    void RefreshAudioDevice();
    void DetachAudioProcessors() { audioProcessors_ = nullptr; }

    // Those who listen

    void AddClient(AVPlayerClientKind kind, AVMoviePlayerClient& client);
    void RemoveClient(AVPlayerClientKind kind, AVMoviePlayerClient& client) { clients_.Remove(kind, client); }
    void SetChunkClient(const std::shared_ptr<AVChunkClient>& client);
    TCFString GetStatusText() const;
    void PostStatusText(const TCFString& text) {
        clients_.Notify(kClientOfStatusText, kEventStatusText, &text);
    }

    // What a recording says about itself; any thread. A seek clears it.

    struct RecordingInfoFlag {
        bool flag = false;
        int32_t value = 0;
    };
    void SetNetworkRecord(const AVNetworkRecord& record);
    AVNetworkRecord GetNetworkRecord() const;
    void SetRecordingTime(int64_t time) override;
    int64_t GetRecordingTime() const;
    void SetRecordingInfoFlag(RecordingInfoFlag flag);
    RecordingInfoFlag GetRecordingInfoFlag() const;
    int64_t GetSectionValue() { return host_->GetSectionInterface().GetSectionValue(); }

private:
    // From the pipelines
    int32_t GetTransferMode() const override;
    AVSeekRole FindSeekRole(const AVFrameVideo& frame) override;
    bool OnVideoFrameDecoded(AVFrameVideo& frame, bool hasStarted) override;
    void OnVideoFramePresented(const AVFrameVideo& frame) override;
    void OnVideoEnded() override;
    void NoteAudioLayout(const AVAudioLayout& layout) override;
    bool IsAudioSuppressed() const override { return isAudioSuppressed_; }
    AVAudioProcessorSet* GetAudioProcessors() const override { return audioProcessors_; }
    // From the input
    void OnStreamsChanged() override;
    void OnStreamsChosen() override { isReseekPending_ = true; }
    void OnContainerChanged(AVContainerKind kind) override;
    void ResetStallClock() override { stallStart_ = 0; }
    void CheckStall() override;
    void MarkEndOfInput() override { isEndOfInput_ = true; }
    void ReleaseSetTime() override;
    // From the main loop
    void Tick() override;

    void BuildPlayer();
    void TearDown();
    std::shared_ptr<AVMovieSetTime> GetSetTime() const;
    void ReplaceSetTime(std::shared_ptr<AVMovieSetTime> setTime);
    void RunSetTime(AVMovieSetTimeRequest request);
    bool StartSetTime(const std::shared_ptr<AVMovieSetTime>& setTime, int64_t position);
    void PostponeSetTime(const AVMovieSetTimeRequest& request);
    void SettleSetTime();
    void Reseek() { RunSetTime({GetCurrentTime(), AVMovieSetTimeRequest::kDirect}); }
    void SetStepMode(bool on);
    void CheckEndOfMovie();

    const std::unique_ptr<AVPublicInterface> host_;
    AVMovieConstraints* const constraints_;
    AVExportClient* const exportClient_;
    AVMovieDataSource* const dataSource_;
    const AVDataTransferQueueClient transferTarget_;
    const int32_t flags_;

    // The main thread's
    int64_t currentTime_ = -1, resultTime_ = -1;
    int32_t currentMode_ = 0;
    std::optional<AVMovieSetTimeRequest> nextRequest_;
    platform::Timer settling_{[this] { SettleSetTime(); }};  // while a seek is under way
    double volume_ = 1;
    bool isMuted_ = false, isBusy_ = false, isRestartPending_ = false, hasRunOut_ = false;
    bool hasReadStart_ = false;  // for a seek that found no picture

    std::atomic<AVContainerKind> containerKind_;
    std::atomic<AVAudioProcessorSet*> audioProcessors_;
    std::atomic<double> rate_ = 1;
    std::atomic<int32_t> streamSelector_ = 0;
    std::atomic<int64_t> stallStart_ = 0;
    std::atomic<bool> isPaused_ = true, isStepping_ = false, isAudioSuppressed_;
    std::atomic<bool> isReseekPending_ = false, isEndOfInput_ = false, hasVideoEnded_ = false;

    std::mutex streamsMutex_;   // one OnStreamsChanged at a time
    mutable std::mutex mutex_;  // nothing is called under it
    std::condition_variable presented_;
    int64_t presentedCount_ = 0;
    std::shared_ptr<AVMovieSetTime> setTime_;
    std::optional<AVAudioLayout> newAudioLayout_;
    struct Recording {
        AVNetworkRecord network{};
        int64_t time = 0;
        RecordingInfoFlag flag;
    } recording_;

    AVPlayerClientLists clients_;
    AVTimerCallbackSet timerCallbacks_;
    AVThreadGroup threads_;
    AVPIDDummy noStreams_;
    std::unique_ptr<AVPlayer> player_;
    std::unique_ptr<AVStreamSource> streamSource_;  // none without a data source
};

}  // namespace av
