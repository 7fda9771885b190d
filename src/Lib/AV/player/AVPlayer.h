// The running movie: its clock, the hub, and the pipelines that the hub feeds.
#pragma once

#include "Lib/AV/core/parsers/AVPacketHub.h"
#include "Lib/AV/core/threads/AVThread.h"
#include "Lib/AV/player/AVMoviePlayerClients.h"
#include "Lib/AV/player/pipelines/AVAudioPipeline.h"
#include "Lib/AV/player/pipelines/AVVBIPipeline.h"
#include "Lib/AV/player/pipelines/AVVideoPipeline.h"
#include "core/text/TCFString.h"

namespace av {

class AVStreamSource;

/// Any thread, where nothing else is said. Its own thread runs the synchroniser's loop.
class AVPlayer final : public AVFeedPacketClient,
                       private AVHubOutput,
                       private AVSynchronizerOwner,
                       private AVVBIPipeline::Client {
public:
    /// It makes the clock and the synchroniser of the configuration. The transfer target may be none.
    AVPlayer(AVPipelineConfig config, AVTransferTarget* transferTarget, AVPlayerClientLists& clients,
             bool isFinished);
    ~AVPlayer() override { TearDown(); }
    /// Ends all threads; nothing is fed any more.
    void TearDown();

    AVVideoPipeline* GetVideo() const { return video_.get(); }  // none with kPlayerNoVideo
    AVAudioPipeline& GetAudio() const { return *audio_; }
    AVVBIPipeline* GetVBI() const { return vbi_.get(); }  // likewise
    AVPacketHub& GetHub() { return hub_; }
    CTimeBase& GetClock() const { return *config_.clock; }
    AVSynchronizer& GetSynchronizer() const { return *config_.synchronizer; }
    void SetStreamSource(const AVStreamSource* source);

    void FeedPacket(std::span<const AVFeedPacket> packets) override { hub_.Push(packets); }
    void SetInputBlocked(bool blocked) override;
    void SetCallback(AVFeedPacketCallback* callback) override { hub_.SetFeedCallback(callback); }

    /// The clock starts as soon as enough is buffered.
    void ResumePresentation();
    void PausePresentation();
    /// While paused: the clock stays at that time, whatever the pipelines have, until presentation resumes.
    void PauseAt(int64_t pts);
    void SetPresentationMode(int32_t streamKinds);
    void SetSeeking(bool seeking);
    void SetHubReferenceTime(std::optional<int64_t> time) { hub_.SetReferenceTime(time.value_or(-1)); }
    // While no reader feeds
    void Reset();
    void SetDirection(bool reverse);
    void SetRate(double rate);
    void SetStepMode(bool on);

    /// The CTS of what is seen and heard; -1 when nothing is.
    int64_t GetPresentedTime() const;
    /// The end of the stream has gone into the pipelines.
    bool HasInputEnded() const { return hasInputEnded_; }
    bool HasQueuedPictures() const { return video_ && video_->HasQueuedPictures(); }
    bool HasNoVideoInput() const { return !video_ || video_->GetQueuedInputDuration() == 0; }
    void GetStatus(AVPlayerStatus& status) const;
    void ResetVBI();

    void SetStatusText(const TCFString& text) override;
    TCFString GetStatusText() const;

    struct Aspects {
        bool detectsActiveArea = false;
        double fixed = 0, signalled = 0;  // height / width; 0 none
    };
    Aspects GetAspects() const;
    void SetActiveAreaDetection(bool enabled);
    void SetAspectOverride(double aspect);
    /// Forgets a signalled aspect that wasn't repeated for four seconds.
    void ExpireVBIAspect();

private:
    void BuildPipelines(AVTransferTarget* transferTarget);
    void AttachLogics();
    void OnUserData(const AVUserData::Entry& entry);
    void ApplyOverscanSettings();
    bool IsVideoBuffered(int64_t audioStart) const;
    bool HasReadEverything() const;

    void PushFrame(const TCounted<AVFrame>& frame) override;
    void PushVBIFrame(const AVFeedPacket& packet) override;
    void DropEarlyFrames() override { audio_->DropEarlyFrames(); }
    bool IsReadyToPresent() override;
    void ClearUnderrun() override { audio_->ClearUnderrun(); }
    void CheckUnderrun() override;
    void SetVBIAspect(double aspect) override;

    const AVPipelineConfig config_;
    AVPlayerClientLists& clients_;
    const bool isFinished_;
    const bool exports_;  // no clock paces the frames

    std::unique_ptr<AVVideoPipeline> video_;
    std::unique_ptr<AVAudioPipeline> audio_;
    std::unique_ptr<AVVBIPipeline> vbi_;
    AVPacketHub hub_;
    std::atomic<int32_t> underrunCount_ = 0;  // each makes the player buffer more audio
    std::atomic<bool> hasInputEnded_ = false;

    mutable std::mutex mutex_;
    const AVStreamSource* streamSource_ = nullptr;
    TCFString statusText_;
    Aspects aspects_;
    int64_t aspectSignalTime_ = 0;

    AVThread thread_;
};

}  // namespace av
