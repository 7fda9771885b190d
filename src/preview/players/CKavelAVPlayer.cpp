#include "preview/players/CKavelAVPlayer.h"

#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/audio/output/AVAudioOutput.h"
#include "Lib/AV/captions/overlay/AVCCOverlayController.h"
#include "Lib/AV/captions/overlay/KavelSubtitlesOverlay.h"
#include "Lib/AV/core/input/AVHeuristicMetaData.h"
#include "Lib/AV/player/AVMoviePlayer.h"
#include "Lib/AV/player/AVPublicInterfaceKavel.h"
#include "core/MediaTime.h"
#include "core/threads/BackgroundWork.h"
#include "media/mpeg/StreamKinds.h"
#include "media/sources/SourceFiles.h"
#include "ui/services/StandardAlerts.h"

namespace {

struct FormatName {
    av::StreamFormatKey key;
    const char* name;
};
constexpr FormatName kFormatNames[] = {
    {av::kStreamMPEGAudio, "MPEG"},
    {av::kStreamAC3, "Dolby Digital"},
    {av::kStreamEAC3, "Dolby Digital Plus"},
    {av::kStreamMLP, "Dolby Lossless"},
    {av::kStreamDTS, "DTS"},
    {av::kStreamS302M, "PCM"},
    {av::kStreamHDMVLPCM, "PCM"},
    {av::kStreamDVDLPCM, "PCM"},
    {av::kStreamDVDAudioLPCM, "PCM"},
    {av::kStreamHDDVDLPCM, "PCM"},
    {av::kStreamLATM, "AAC"},
    {av::kStreamADTS, "AAC"},
    {av::kStreamAMR, "AMR"},
    {av::kStreamWMA, "WMA"},
    {av::kStreamDRA, "DRA"},
};

TCFString FindFormatName(int32_t key) {
    const auto* const row = std::ranges::find(kFormatNames, key, &FormatName::key);
    return row == std::end(kFormatNames) ? "" : row->name;
}

/// The item's index, or without one an estimate.
std::shared_ptr<av::AVMovieMetaData> BuildIndexMetaData(KavelAsset& item, av::AVMovieDataSource& source) {
    const MPEGStreamInfo& index = item.GetStreamInfo();
    std::vector<av::AVMovieIndexEntry> entries;
    for (const MPEGStreamInfoEntry& entry : index.GetEntries())
        entries.push_back({entry.byteOffset, entry.time});
    if (!entries.empty()) {
        auto metaData = std::make_shared<av::AVMovieMetaData>(entries);
        metaData->SetStreamChanges(index.GetStreamChanges());
        return metaData;
    }
    if (!source.IsTransportStream()) return std::make_shared<av::AVPSMetaData>(source);
    return std::make_shared<av::AVTSMetaData>(
        source, item.GetVideoPID() > 0 ? item.GetVideoPID() : item.GetSelectedAudioID());
}

/// As recordings do that begin as radio.
bool BeginsWithoutPictures(const MPEGStreamInfo& index) {
    return index.GetEntries().size() > 1 && index.GetEntries().front().firstPictureSize == 0;
}

void SelectStream(av::AVPIDInterface& streams, av::AVStreamSlot slot, const av::AVStreamPIDEntry& stream) {
    if (stream.pid <= 0) return;
    streams.SetPreference(slot, stream);
    streams.SetStream(slot, stream);
}

void ShowAlert(av::AVErrorInterfaceKavel::Severity severity, const TCFString& message,
               const TCFString& explanation) {
    RunStandardAlert(severity == av::AVErrorInterfaceKavel::kError ? kAlertWarning : kAlertInformation,
                     message, explanation);
}

}  // namespace

CKavelAVPlayer::CKavelAVPlayer(KavelAsset& item, std::shared_ptr<CBigFile> file)
    : CKavelPlayer(item),
      streams_(BuildStreamPIDLists(item.GetMovieInfo())),
      window_(av::AVWindow::Create({}, true)) {
    const bool isTransportStream = item.GetSourceKind() == KavelAsset::kTransportStream;
    auto source = std::make_unique<av::AVMovieBigFileDataSource>(std::move(file), isTransportStream);
    source_ = source.get();
    source->SetDuration(item.GetDuration90k());
    auto metaData = BuildIndexMetaData(item, *source);
    window_->SetActive(false);
    player_ = av::AVPublicInterfaceKavel::CreateMoviePlayer(
        {.containerKind = !isTransportStream   ? av::kContainerProgramStream
                          : item.IsRecording() ? av::kContainerRecording
                                               : av::kContainerTransportStream,
         .dataSource = std::move(source),
         .metaData = std::move(metaData),
         .window = window_,
         .audioProcessors = &audioProcessors_,
         .showAlert = ShowAlert});
    player_->DisableActiveAreaDetection();  // a conversion keeps the picture's margins

    av::AVPIDInterface& streams = player_->GetPIDInterface();
    if (const std::vector<int32_t> languages = item.FillPIDLanguageTable(); !languages.empty())
        streams.SetPIDLanguages(languages);
    if (const auto program = item.GetProgramPIDs(); !program.empty()) streams.SetStreamList(program);
    if (streams_.video.pid > 0) streams.SetStream(av::kSlotVideo, streams_.video);
    SelectAudioStream();
    SelectSubtitleStream();
    streams.ApplyStreams(false);
    UpdateOverlays();
}

CKavelAVPlayer::~CKavelAVPlayer() {
    HideCaptionOverlay();
    HideSubtitleOverlay();
    window_->SetTrackingPort(nullptr);
    window_->SetWindowPort(nullptr);
    player_->LeaveMainThread();
    DestroyInBackground(std::move(player_));
}

// ---- The picture ----

void CKavelAVPlayer::SetPort(const CHIView& view) {
    window_->SetWindowPort(view.Get());
    window_->SetTrackingPort(view.Get());
    player_->SetPort(view.Get());
    UpdateDisplayList();
}

void CKavelAVPlayer::SetVideoRect(const HIRect& rect) {
    if (!rect.IsEmpty()) videoRect_ = rect;
    const HIRect shown = isVisible_ ? videoRect_ : HIRect();
    window_->SetBounds(shown);
    player_->SetCropRect(shown);
    player_->RedrawCurrentPicture();
}

void CKavelAVPlayer::SetVisible(bool visible) {
    isVisible_ = visible;
    window_->SetActive(visible);
    SetVideoRect(videoRect_);
    UpdateDisplayList();
}

void CKavelAVPlayer::UpdateDisplayList() {
    platform::View* const port = window_->GetWindowPort();
    if (!port) return;
    const av::AVDeviceList displays{av::AVDevice(platform::GetDisplayOfView(*port))};
    if (displays != window_->GetDisplays()) window_->SetDisplays(displays);
}

PlayerStreamInfo CKavelAVPlayer::GetStreamInfo() {
    const std::optional<av::AVVideoPictureStatus> picture = player_->GetStreamInfo();
    if (!picture) return GetItemStreamInfo();
    return {picture->displayWidth, picture->displayHeight, picture->displayAspect, picture->duration};
}

OSStatus CKavelAVPlayer::GetStatus() {
    if (const OSStatus status = source_->GetStatus()) return status;
    // A seek ends without a picture only when all that could hold it has been read.
    const bool lacksPicture =
        streams_.video.pid > 0 && hasSought_ && !player_->IsSeeking() && !player_->HasPresented();
    return lacksPicture && !BeginsWithoutPictures(item_.GetStreamInfo()) ? kErrNoUsableStream : noErr;
}

// ---- Time ----

bool CKavelAVPlayer::IsPaused() {
    return player_->IsPaused();
}

void CKavelAVPlayer::SetPaused(bool paused) {
    if (!paused) soughtTime_.reset();
    player_->SetPaused(paused);
}

void CKavelAVPlayer::Seek(int64_t time) {
    hasSought_ = true;
    if (IsPaused()) soughtTime_ = time;
    // No picture begins at the very end.
    const int64_t latest = std::max(player_->GetStartTime(), player_->GetEndTime() - GetFrameDuration());
    player_->SetTime(
        {std::min(time, latest), av::AVMovieSetTimeRequest::kSnap | av::AVMovieSetTimeRequest::kDirect});
}

std::optional<int64_t> CKavelAVPlayer::GetStepTime(bool forward) {
    SetPaused(true);
    const MPEGStreamInfo& index = item_.GetStreamInfo();
    const PlayerTimes times = GetTimes();
    const int64_t position = times.current - times.start;
    auto point = index.FindAccessPointAtTime(false, forward ? position : position - 1);
    if (point && forward) point = index.FindAccessPoint(false, point->index, 1);
    return point ? std::optional(point->entry->time) : std::nullopt;
}

PlayerTimes CKavelAVPlayer::GetTimes() {
    PlayerTimes times{.start = player_->GetStartTime(),
                      .current = soughtTime_ ? *soughtTime_ : player_->GetCurrentTime(),
                      .clock = player_->GetClockTime(),
                      .end = player_->GetEndTime(),
                      .scale = kTicksPerSecond,
                      .frameDuration = GetFrameDuration()};
    if (const std::optional<av::AVVideoPictureStatus> picture = player_->GetStreamInfo()) {
        times.frameDuration = picture->duration;
        if (!soughtTime_) times.frameNumber = picture->frameInSecond;
    }
    return times;
}

// ---- Audio ----

void CKavelAVPlayer::ResetAudio() {
    player_->SetMuted(false);
    player_->SetVolume(1);
    player_->SetChannelMode(av::kChannelsAsTheyAre);
}

void CKavelAVPlayer::SetVolume(double volume) {
    player_->SetVolume(std::clamp(volume, 0.0, 1.0));
}

double CKavelAVPlayer::GetVolume() {
    return player_->GetVolume();
}

bool CKavelAVPlayer::IsMuted() {
    return player_->IsMuted();
}

void CKavelAVPlayer::SetMuted(bool muted) {
    player_->SetMuted(muted);
}

// ---- Tracks ----

TCFString CKavelAVPlayer::GetAudioFormatName(int32_t index) const {
    const av::AVStreamPIDEntry& stream = streams_.audio.at(size_t(index));
    const bool isUsual =
        stream.key == av::kStreamMPEGAudio && item_.GetMovieInfo().audio[size_t(index)].language != 0;
    return isUsual ? TCFString() : FindFormatName(stream.key);
}

void CKavelAVPlayer::SelectAudioStream() {
    SelectStream(player_->GetPIDInterface(), av::kSlotAudio, item_.GetSelectedAudioPIDEntry());
}

/// Captions inside the video and files beside it have no stream of their own.
void CKavelAVPlayer::SelectSubtitleStream() {
    const av::AVStreamPIDEntry stream = item_.GetSelectedSubtitlePIDEntry();
    // Left to itself the player chooses a stream, and looks for its last subtitle at every seek.
    if (GetSelectedSubtitle() < 0 || stream.pid <= 0 || stream.pid == streams_.video.pid)
        return player_->GetPIDInterface().SetStream(av::kSlotSubtitles, av::kNoStream);
    SelectStream(player_->GetPIDInterface(), stream.key == av::kStreamVBI ? av::kSlotVBI : av::kSlotSubtitles,
                 stream);
}

void CKavelAVPlayer::AudioTrackChanged() {
    SelectAudioStream();
    player_->GetPIDInterface().ApplyStreams(false);
}

void CKavelAVPlayer::SubtitleChanged() {
    SelectSubtitleStream();
    player_->GetPIDInterface().ApplyStreams(false);
    UpdateOverlays();
    // What was read ahead went past the new overlay.
    if (captions_ || subtitles_)
        player_->SetTime({player_->GetCurrentTime(), av::AVMovieSetTimeRequest::kDirect});
}

// ---- Captions and subtitles ----

CKavelPlayer::OverlayKind CKavelAVPlayer::GetOverlayKind() const {
    if (GetSelectedSubtitle() < 0) return OverlayKind::kNone;
    const OSType codec = item_.GetSelectedSubtitleCodec();
    return codec == FourCC("c608") || codec == FourCC("c708") ? OverlayKind::kCaptions
                                                              : OverlayKind::kSubtitles;
}

/// A new track gets a new overlay, so that nothing of the old one stays.
void CKavelAVPlayer::UpdateOverlays() {
    HideCaptionOverlay();
    HideSubtitleOverlay();
    if (GetOverlayKind() == OverlayKind::kCaptions) ShowCaptionOverlay();
    if (GetOverlayKind() == OverlayKind::kSubtitles) ShowSubtitleOverlay();
}

av::AVOverlayClock CKavelAVPlayer::GetOverlayClock() {
    return [this] { return av::AVOverlayTimes{player_->GetCurrentTime(), player_->GetClockTime()}; };
}

void CKavelAVPlayer::ShowCaptionOverlay() {
    captions_ = std::make_unique<av::AVCCOverlayController>(window_, GetOverlayClock());
    player_->GetPublicInterface().GetVBIInterface().SetEventReference(captions_->GetReference());
    SetCaptionChannel(av::kCC1);
}

void CKavelAVPlayer::HideCaptionOverlay() {
    player_->GetPublicInterface().GetVBIInterface().SetEventReference(0);
    captions_.reset();
}

void CKavelAVPlayer::ShowSubtitleOverlay() {
    subtitles_ = std::make_unique<av::KavelSubtitlesOverlay>(window_, GetOverlayClock());
    const auto [width, height] =
        GetSubtitleCanvasSize(item_.GetMovieInfo().video.width, item_.GetMovieInfo().video.height);
    subtitles_->SetVideoSize(width, height);
    subtitles_->SetPalette(item_.GetMPSFileInfo().subpicturePalette);
    const std::vector<MPSSubtitleInfo>& streams = item_.GetMPSFileInfo().subtitles;
    const auto shown =
        std::ranges::find(streams, item_.GetSelectedSubtitlePIDEntry().pid, &MPSSubtitleInfo::streamID);
    if (shown != streams.end()) subtitles_->SetCaptionComponent(shown->dataComponent);
    subtitles_->SetEnabled(true);
    player_->GetPublicInterface().GetVBIInterface().SetSubtitleClient(subtitles_.get());
}

void CKavelAVPlayer::HideSubtitleOverlay() {
    player_->GetPublicInterface().GetVBIInterface().SetSubtitleClient(nullptr);
    subtitles_.reset();
}

void CKavelAVPlayer::SetCaptionChannel(int32_t channel) {
    if (captions_) captions_->SetChannel(channel);
    player_->GetPublicInterface().GetVBIInterface().SelectCaptionChannel(channel);
}
