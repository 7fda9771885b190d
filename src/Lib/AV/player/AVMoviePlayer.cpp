// The player's life, its streams and its clients.
#include "Lib/AV/player/AVMoviePlayer.h"

#include "Lib/AV/core/input/AVStreamSource.h"
#include "Lib/AV/core/picture/MDPerformanceController.h"
#include "Lib/AV/player/AVPlayer.h"
#include "core/SystemInfo.h"

#include <mutex>

namespace av {

// Members are initialised in the order of their declaration in the class, not of this list. host_
// must therefore be declared before whatever is read from it, and exportClient_ and dataSource_
// before flags_ and transferTarget_. A transfer target is asked for only without a data source,
// and kPlayerReaderPerKind survives only with an export client.
AVMoviePlayer::AVMoviePlayer(std::unique_ptr<AVPublicInterface> host)
    : host_(std::move(host)),
      constraints_(host_->GetConstraints()),
      exportClient_(host_->GetExportClient()),
      dataSource_(host_->GetDataSource()),
      transferTarget_(dataSource_ ? nullptr : host_->GetTransferTarget()),
      flags_(host_->GetFlags() & ~(exportClient_ ? 0 : kPlayerReaderPerKind)),
      containerKind_(host_->GetContainerKind()),
      audioProcessors_(host_->GetAudioProcessors()),
      isAudioSuppressed_(IsAudioOutputSuppressed()) {
    static std::once_flag started;
    // The globals are set up once per process, by the first player; later players pass over this.
    std::call_once(started, MDPerformanceController::InitGlobals, true, GetCPUInfo().processors);
    try {
        BuildPlayer();
    } catch (...) {
        // The destructor doesn't run for an object whose constructor throws, so a half-built
        // player has to be taken down here.
        TearDown();
        throw;
    }
    Start(0.1);
}

AVMoviePlayer::~AVMoviePlayer() {
    TearDown();
}

void AVMoviePlayer::LeaveMainThread() {
    Stop();
    SetPort(nullptr);
    settling_.Stop();
    DetachAudioProcessors();
    player_->GetAudio().StopOutput();
}

void AVMoviePlayer::BuildPlayer() {
    const AVPipelineConfig config{
        .owner = this, .exportClient = exportClient_, .flags = flags_, .threadGroup = &threads_};
    // The last argument is true only when there are constraints and they say that the input isn't
    // growing; without constraints it is false.
    player_ = std::make_unique<AVPlayer>(config, transferTarget_.get(), clients_,
                                         constraints_ && !constraints_->IsGrowing());
    if (exportClient_) {
        SetVideoSettings(exportClient_->GetExportVideoSettings());
        player_->SetActiveAreaDetection(exportClient_->WantsActiveAreaDetection());
        exportClient_->SetConstraints(constraints_);
    }
    // Without a data source streamSource_ stays null, which the other methods test for, and no
    // first reseek is requested.
    if (!dataSource_) return;
    const AVStreamOpenParams params{this, player_.get(), dataSource_, constraints_, exportClient_, &threads_};
    streamSource_ = std::make_unique<AVStreamSource>(params, flags_, containerKind_);
    player_->SetStreamSource(streamSource_.get());
    isReseekPending_ = true;  // reading begins when the host has had the time to choose streams
}

/// The threads end while everything that they call still stands.
void AVMoviePlayer::TearDown() {
    // The player and the stream source hold bare pointers to each other, so both are brought to
    // rest before either is destroyed. The null checks matter when BuildPlayer threw before it had
    // made them.
    if (streamSource_) streamSource_->Suspend();
    if (player_) player_->TearDown();
    setTime_.reset();
    streamSource_.reset();
    player_.reset();
}

void AVMoviePlayer::SetThreadPriorityMode(ThreadPriorityMode mode) {
    const AVPThreadPriority lowest(AVPThreadPriority::kLowest, AVPThreadPriority::kTimeSharing);
    // Only the background mode asks for the lowest priority; every other mode passes on
    // AVThreadPriorityNone.
    threads_.SetPriority(mode == kPriorityBackground ? AVThreadPriority(lowest) : AVThreadPriorityNone(),
                         kOverridingPriority);
}

int32_t AVMoviePlayer::GetTransferMode() const {
    if (!transferTarget_) return 0;
    // A paced target without low latency gives 0, the same as no target at all.
    return (transferTarget_->IsPaced() ? 0 : kTransferUnpaced) |
           (transferTarget_->WantsLowLatency() ? kTransferLowLatency : 0);
}

void AVMoviePlayer::Tick() {
    player_->ExpireVBIAspect();
    SettleSetTime();
    // The flag is cleared before the call, so a restart that is requested during SetTime stays
    // pending for the next tick.
    if (std::exchange(isRestartPending_, false)) SetTime({});
    if (isReseekPending_) Reseek();
    CheckEndOfMovie();

    // The layout is taken out under the lock but reported after it is released, so a client may
    // call back into methods that take mutex_, such as GetRecordingTime. If several layouts came
    // since the last tick, only the newest is reported.
    std::unique_lock lock(mutex_);
    const std::optional<AVAudioLayout> layout = std::exchange(newAudioLayout_, std::nullopt);
    lock.unlock();
    if (layout) clients_.Notify(kClientOfAudio, kEventAudioLayout, &*layout);
}

// Streams

AVPIDInterface& AVMoviePlayer::GetPIDInterface() {
    // Callers get a valid reference even without a stream source; noStreams_ stands in for it.
    return streamSource_ ? *streamSource_ : noStreams_;
}

void AVMoviePlayer::SetContainerKind(AVContainerKind kind) {
    // The exchange stores the kind in any case and tells the stream source only about a real
    // change, so setting the same kind again has no effect there.
    if (containerKind_.exchange(kind) != kind && streamSource_) streamSource_->SetContainer(kind);
}

void AVMoviePlayer::OnContainerChanged(AVContainerKind kind) {
    clients_.Notify(kClientOfContainer, kEventContainer, &kind);
}

/// Nothing is reset here: tables come again behind every seek, and streams are met long after the first
/// picture.
void AVMoviePlayer::OnStreamsChanged() {
    std::lock_guard lock(streamsMutex_);
    AVPIDInterface& streams = GetPIDInterface();
    const auto formatOf = [&](AVStreamSlot slot) {
        const AVStreamPIDEntry entry = streams.GetStream(slot);
        // Null means either that the slot has no stream, with a pid of 0 or less, or that the
        // table has no row for its key.
        return entry.pid > 0 ? AVStreamFormatTable::GetRow(entry.key) : nullptr;
    };
    const bool hasVideo = formatOf(kSlotVideo) && player_->GetVideo();
    const AVStreamFormatRow* audio = formatOf(kSlotAudio);
    // Trick-play rates silence the audio only beside video and outside program streams; a stream
    // with audio alone is never too fast.
    const bool isTooFast = hasVideo && containerKind_ != kContainerProgramStream && IsTrickPlayRate(rate_);
    // Audio also needs a forward rate: at 0, in reverse and while stepping it is off.
    const bool playsAudio = rate_ > 0 && !isStepping_ && !isTooFast;
    player_->GetHub().SetAudioEnabled(playsAudio);
    // The mode is a set of bits: with video at a rate of 0 it is kKindVideo alone, even if an
    // audio stream is there.
    player_->SetPresentationMode((hasVideo ? kKindVideo : 0) | (audio && playsAudio ? kKindAudio : 0));
    if (audio && !hasVideo) ReleaseSetTime();

    for (AVStreamSlot slot : {kSlotSubtitles, kSlotVBI}) {
        const AVStreamPIDEntry entry = streams.GetStream(slot);
        // The first slot with a stream decides, so subtitles go before VBI. If neither has one,
        // the language stays as it was.
        if (entry.pid > 0) return host_->GetVBIInterface().SetSubtitleLanguage(entry.language);
    }
}

AVPlayerStatus AVMoviePlayer::GetStatus() {
    AVPlayerStatus status;
    player_->GetStatus(status);
    if (streamSource_) streamSource_->GetStreamInfo(status);
    // This must follow both calls above, since they fill the status and could put the rates back.
    if (isPaused_) status.dataRate = status.audioDataRate = 0;
    // IDs below 1 mean no stream. With audio alone, whatever the status says about a picture is
    // cleared.
    if (status.videoID < 1 && status.audioID > 0) {
        status.videoPresent = false;
        status.videoFormat = 0;
    }
    return status;
}

// Clients

void AVMoviePlayer::AddClient(AVPlayerClientKind kind, AVMoviePlayerClient& client) {
    clients_.Add(kind, client);
    if (kind != kClientOfAudio) return;
    const AVAudioDevice device = GetAudioDevice();
    // The client is added first, so that it learns the current device at once. The notice goes to
    // the audio clients as a kind, so those added earlier get it again.
    clients_.Notify(kClientOfAudio, kEventAudioDevice, &device);
}

void AVMoviePlayer::SetChunkClient(const std::shared_ptr<AVChunkClient>& client) {
    // There may be no video pipeline, but audio is always reached.
    if (AVVideoPipeline* video = player_->GetVideo()) video->SetChunkClient(client);
    player_->GetAudio().SetChunkClient(client);
}

TCFString AVMoviePlayer::GetStatusText() const {
    return player_->GetStatusText();
}

void AVMoviePlayer::NoteAudioLayout(const AVAudioLayout& layout) {
    std::lock_guard lock(mutex_);
    // Only stored here; Tick delivers it. A layout that hasn't been delivered yet is overwritten.
    newAudioLayout_ = layout;
}

// The recording

void AVMoviePlayer::SetNetworkRecord(const AVNetworkRecord& record) {
    // The host is told before the lock is taken, so its code doesn't run under mutex_.
    // SetRecordingTime keeps the same order.
    host_->GetVBIInterface().SetNetworkRecord(record);
    std::lock_guard lock(mutex_);
    recording_.network = record;
}

AVNetworkRecord AVMoviePlayer::GetNetworkRecord() const {
    std::lock_guard lock(mutex_);
    // The copy for the caller is made while the lock is still held, so it can't mix two records.
    return recording_.network;
}

void AVMoviePlayer::SetRecordingTime(int64_t time) {
    host_->GetVBIInterface().SetRecordingTime(time);
    std::lock_guard lock(mutex_);
    recording_.time = time;
}

int64_t AVMoviePlayer::GetRecordingTime() const {
    std::lock_guard lock(mutex_);
    return recording_.time;
}

void AVMoviePlayer::SetRecordingInfoFlag(RecordingInfoFlag flag) {
    std::lock_guard lock(mutex_);
    recording_.flag = flag;
}

AVMoviePlayer::RecordingInfoFlag AVMoviePlayer::GetRecordingInfoFlag() const {
    std::lock_guard lock(mutex_);
    return recording_.flag;
}

}  // namespace av
