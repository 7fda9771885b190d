#include "preview/players/AVPublicInterfaceKavel.h"

#include "Lib/AV/captions/AVVBIDecoder.h"
#include "Lib/AV/codecs/DecompressorVersions.h"
#include "Lib/AV/player/AVMoviePlayer.h"
#include "core/AppPreferences.h"
#include "core/Languages.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "ui/services/StandardAlerts.h"

std::unique_ptr<av::AVMoviePlayer> AVPublicInterfaceKavel::CreateMoviePlayer(Setup setup) {
    return std::make_unique<av::AVMoviePlayer>(std::make_unique<AVPublicInterfaceKavel>(std::move(setup)));
}

AVPublicInterfaceKavel::AVPublicInterfaceKavel(Setup setup) : setup_(std::move(setup)) {
    if (setup_.metaData)
        constraints_ = std::make_unique<av::AVMovieConstraintsFromMetaData>(setup_.metaData);
    else
        constraints_ = std::make_unique<av::AVMovieConstraintsFromStream>();
}

AVPublicInterfaceKavel::~AVPublicInterfaceKavel() = default;

void AVPublicInterfaceKavel::SetMetaData(std::shared_ptr<av::AVMovieMetaData> metaData) {
    constraints_->SetMetaData(std::move(metaData));
}

// ---- Sections ----

void AVSectionInterfaceKavel::FeedPackets(std::span<const uint8_t> packets, bool isReverse) {
    demux_.FeedPackets(packets, isReverse);
}

void AVSectionInterfaceKavel::ResetSections() {
    demux_.Reset();
}

// ---- Captions and subtitles ----

AVVBIInterfaceKavel::AVVBIInterfaceKavel(av::AVPublicInterface& owner) : owner_(owner) {}
AVVBIInterfaceKavel::~AVVBIInterfaceKavel() = default;

void AVVBIInterfaceKavel::StartVBI(av::AVVBIOutput& output) {
    decoder_ = std::make_unique<av::AVVBIDecoder>(output);
    if (av::AVExportClient* const client = owner_.GetExportClient())
        decoder_->SetCaptionExportTarget(client->GetCaptionExportTarget());
    SelectCaptionChannel(av::kCC1);
}

void AVVBIInterfaceKavel::StopVBI() {
    decoder_.reset();
}

void AVVBIInterfaceKavel::PushVBIPacket(const av::AVFeedPacket& packet) {
    if (decoder_) decoder_->PushPacket(packet);
}

void AVVBIInterfaceKavel::ResetVBI() {
    if (decoder_) decoder_->Reset();
}

void AVVBIInterfaceKavel::SetNetworkRecord(const av::AVNetworkRecord& record) {
    if (decoder_) decoder_->SetNetworkRecord(record);
}

void AVVBIInterfaceKavel::SetEventReference(int32_t reference) {
    if (decoder_) decoder_->SetEventReference(reference);
}

void AVVBIInterfaceKavel::SelectCaptionChannel(int32_t channelMask) {
    if (decoder_) decoder_->SelectCaptionChannel(channelMask);
}

void AVVBIInterfaceKavel::SetSubtitleLanguage(int32_t language) {
    if (decoder_) decoder_->SetLanguage(int32_t(NormalizeLanguageCode(uint32_t(language))));
}

void AVVBIInterfaceKavel::SetSubtitleClient(av::AVVBISubtitleClient* client) {
    if (decoder_) decoder_->SetSubtitleClient(client);
}

// ---- Preferences ----

void AVPrefsInterfaceKavel::GetSelectedAudioDevice(av::AVAudioDevice& device) {
    device = av::FindAudioDeviceByName(av::GetSelectedAudioDeviceName());
}

av::AVVideoSettings AVPrefsInterfaceKavel::GetVideoSettings() {
    constexpr int32_t kDeinterlaceByBlending = 4;
    return {.smallKind = av::kDeinterlaceByWeave, .largeKind = kDeinterlaceByBlending};
}

int32_t AVPrefsInterfaceKavel::GetPreferredVideoFormat() { return ::GetPreferredVideoFormat(); }
int32_t AVPrefsInterfaceKavel::GetPreferredAudioFormat() { return ::GetPreferredAudioFormat(); }
int32_t AVPrefsInterfaceKavel::GetPreferredAudioLanguage() { return ::GetPreferredAudioLanguage(); }
int32_t AVPrefsInterfaceKavel::GetPreferredVBILanguage() { return ::GetPreferredVBILanguage(); }
int32_t AVPrefsInterfaceKavel::GetPreferredSubtitlesLanguage() { return ::GetPreferredSubtitlesLanguage(); }

void AVPrefsInterfaceKavel::SetPreferredVideoFormat(int32_t format) { ::SetPreferredVideoFormat(format); }
void AVPrefsInterfaceKavel::SetPreferredAudioFormat(int32_t format) {
    if (format > 0 && format != av::kStreamUnspecified) ::SetPreferredAudioFormat(format);
}
void AVPrefsInterfaceKavel::SetPreferredAudioLanguage(int32_t language) {
    if (language > 0) ::SetPreferredAudioLanguage(language);
}
void AVPrefsInterfaceKavel::SetPreferredVBILanguage(int32_t language) {
    if (language > 0) ::SetPreferredVBILanguage(language);
}
void AVPrefsInterfaceKavel::SetPreferredSubtitlesLanguage(int32_t language) {
    if (language > 0) ::SetPreferredSubtitlesLanguage(language);
}

// ---- Alerts ----

namespace {

[[noreturn]] void FailWithAlert(TextID message, OSStatus code) {
    RunStandardAlert(kAlertWarning, GetText(message, GetApplicationName()), TCFString::Format("%d", code));
    ThrowLException(kErrAlreadyReported);
}

void PostAlert(const TCFString& message, TextID explanation) {
    COneShot::Post([=] { RunStandardAlert(kAlertInformation, message, GetText(explanation)); });
}

}  // namespace

void AVErrorInterfaceKavel::ReportError(OSStatus code) {
    FailWithAlert(texts::kCannotPlayVideo, code);
}

void AVErrorInterfaceKavel::ReportAudioError(OSStatus code) {
    FailWithAlert(texts::kCannotPlayAudio, code);
}

void AVErrorInterfaceKavel::ReportWarning(OSStatus code) {
    PostAlert(code == kDeviceHogged ? GetText(texts::kAudioDeviceTaken, GetApplicationName())
                                    : TCFString::Format(GetText(texts::kAudioDeviceUnusable), GetApplicationName(), code),
              texts::kAudioDeviceAdvice);
}

void AVErrorInterfaceKavel::ReportDecoderMissing() {
    PostAlert(GetText(texts::kPlaybackDecoderMissing), texts::kPlaybackDecoderMissingAdvice);
}

void AVErrorInterfaceKavel::ReportDecoderOutdated() {
    PostAlert(GetText(texts::kPlaybackDecoderOutdated, av::FormatComponentVersion(av::GetDivXDecoderVersion())),
              texts::kPlaybackDecoderOutdatedAdvice);
}
