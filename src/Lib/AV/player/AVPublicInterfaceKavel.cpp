/*
 * Connects the player with the application: it supplies the index of the movie, the VBI decoder,
 * the user's preferences and the messages about errors. VBI calls are passed on to a decoder that
 * exists from StartVBI on; before that they reach nobody. Errors take one of two ways: Fail shows
 * an alert and throws, while Warn leaves its alert to the main loop and returns.
 */
#include "Lib/AV/player/AVPublicInterfaceKavel.h"

#include "Lib/AV/codecs/DecompressorVersions.h"
#include "Lib/AV/player/AVMoviePlayer.h"
#include "Lib/AV/video/AVImageBuffer.h"
#include "core/AppPreferences.h"
#include "core/Errors.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"

namespace av {
namespace {

// The result is never null: without metadata the constraints come from the stream.
std::unique_ptr<AVMovieConstraints> MakeConstraints(std::shared_ptr<AVMovieMetaData> metaData) {
    if (!metaData) return std::make_unique<AVMovieConstraintsFromStream>();
    return std::make_unique<AVMovieConstraintsFromMetaData>(std::move(metaData));
}

}  // namespace

// The parameter is moved from at once, so the other members read movie_, which must therefore be
// initialised before them.
AVPublicInterfaceKavel::AVPublicInterfaceKavel(Movie movie)
    : movie_(std::move(movie)),
      constraints_(MakeConstraints(movie_.metaData)),
      vbi_(movie_.exportClient),
      errors_(movie_.showAlert) {}

std::unique_ptr<AVMoviePlayer> AVPublicInterfaceKavel::CreateMoviePlayer(Movie movie) {
    return std::make_unique<AVMoviePlayer>(std::make_unique<AVPublicInterfaceKavel>(std::move(movie)));
}

// VBI

void AVVBIInterfaceKavel::StartVBI(AVVBIOutput& output) {
    constexpr int32_t kFirstCaptionChannel = 2;
    // A second start destroys the earlier decoder and builds a new one for the new output.
    decoder_.emplace(output);
    if (exportClient_) decoder_->SetCaptionExportTarget(exportClient_->GetCaptionExportTarget());
    SelectCaptionChannel(kFirstCaptionChannel);
}

void AVVBIInterfaceKavel::PushVBIPacket(const AVFeedPacket& packet) {
    if (decoder_) decoder_->PushPacket(packet);
}

void AVVBIInterfaceKavel::ResetVBI() {
    if (decoder_) decoder_->Reset();
}

void AVVBIInterfaceKavel::SetEventReference(int32_t reference) {
    reference_ = reference;
    if (decoder_) decoder_->SetEventReference(reference);
}

// Without a decoder the choice isn't kept for later; StartVBI selects its own first channel.
void AVVBIInterfaceKavel::SelectCaptionChannel(int32_t channel) {
    if (decoder_) decoder_->SelectCaptionChannel(channel);
}

void AVVBIInterfaceKavel::SetSubtitleClient(AVVBISubtitleClient* client) {
    if (decoder_) decoder_->SetSubtitleClient(client);
}

void AVVBIInterfaceKavel::SetSubtitleLanguage(int32_t language) {
    if (decoder_) decoder_->SetLanguage(uint32_t(language));
}

void AVVBIInterfaceKavel::SetNetworkRecord(const AVNetworkRecord& record) {
    if (decoder_) decoder_->SetServiceOptions(record);
}

// Preferences

void AVPrefsInterfaceKavel::GetSelectedAudioDevice(AVAudioDevice& device) {
    device = FindAudioDeviceByName(GetSelectedAudioDeviceName());
}

AVVideoSettings AVPrefsInterfaceKavel::GetVideoSettings() {
    // With this pair AVMovieSetTime::Plan doesn't read from an earlier group, as that needs
    // weaving for both sizes. Small interlaced pictures can still get a primer, because IsWoven
    // goes by the size of the picture.
    return {.smallKind = kDeinterlaceByWeave, .largeKind = kDeinterlaceByBlend};
}

int32_t AVPrefsInterfaceKavel::GetPreferredVideoFormat() {
    // The leading :: is needed: without it the method would call itself without end.
    return ::GetPreferredVideoFormat();
}

int32_t AVPrefsInterfaceKavel::GetPreferredAudioFormat() {
    return ::GetPreferredAudioFormat();
}

int32_t AVPrefsInterfaceKavel::GetPreferredAudioLanguage() {
    return ::GetPreferredAudioLanguage();
}

int32_t AVPrefsInterfaceKavel::GetPreferredVBILanguage() {
    return ::GetPreferredVBILanguage();
}

int32_t AVPrefsInterfaceKavel::GetPreferredSubtitlesLanguage() {
    return ::GetPreferredSubtitlesLanguage();
}

// Errors

void AVErrorInterfaceKavel::Fail(const TCFString& message, OSStatus code) {
    // Without showAlert_ nothing is shown, but the exception still comes, so ReportError and
    // ReportAudioError don't return to their callers. Its code, kErrReported, stands in for the
    // original one, which appears only in the alert.
    if (showAlert_) showAlert_(kError, message, TCFString::Format("%d", code));
    ThrowLException(kErrReported);
}

/// The thread that has something to say goes on: the main thread may be waiting for it.
void AVErrorInterfaceKavel::Warn(const TCFString& message, const TCFString& explanation) {
    // The lambda has its own copies of the texts and of showAlert_ and doesn't use this object, so
    // it may run after Warn has returned and even after the object is gone.
    if (showAlert_)
        platform::CallOnMainLoop([=, showAlert = showAlert_] { showAlert(kWarning, message, explanation); });
}

void AVErrorInterfaceKavel::ReportError(OSStatus code) {
    Fail(GetText(texts::kCannotPlayVideo, GetApplicationName()), code);
}

void AVErrorInterfaceKavel::ReportAudioError(OSStatus code) {
    Fail(GetText(texts::kCannotPlayAudio, GetApplicationName()), code);
}

void AVErrorInterfaceKavel::ReportWarning(OSStatus code) {
    // Only the general text takes the code; a hogged device has a message of its own.
    const TCFString message = code == kDeviceHogged ? GetText(texts::kAudioDeviceHogged, GetApplicationName())
                                                    : TCFString::Format(GetText(texts::kAudioDeviceFailed),
                                                                        GetApplicationName(), code);
    Warn(message, GetText(texts::kAudioDeviceAdvice));
}

void AVErrorInterfaceKavel::ReportDecoderMissing() {
    Warn(GetText(texts::kVideoDecoderMissing), GetText(texts::kVideoDecoderMissingAdvice));
}

void AVErrorInterfaceKavel::ReportDecoderOutdated() {
    Warn(GetText(texts::kDecoderOutdated, FormatComponentVersion(GetDivXDecoderVersion())),
         GetText(texts::kDecoderOutdatedAdvice));
}

}  // namespace av
