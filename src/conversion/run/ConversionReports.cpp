#include "conversion/run/ConversionReports.h"

#include "core/Texts.h"
#include "core/text/Numbers.h"
#include "import/FormatNames.h"
#include "platform/base/Volumes.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

namespace {

constexpr double kMinute = 60;

/// A part of a length, in the length's unit: "0:50:00" of "1:30:00 hours", "2.5" of "8.0 seconds".
TCFString FormatPart(double seconds, double length) {
    if (length < kMinute) return FormatDecimal(std::max(seconds, 0.0), 1);
    const long whole = std::lround(std::max(seconds, 0.0));
    return TCFString::Format("%d:%02d:%02d", whole / 3600, whole % 3600 / 60, whole % 60);
}

TCFString FormatLength(double seconds) {
    return GetText(seconds < kMinute ? texts::kLengthInSeconds : texts::kLengthInHours,
                   FormatPart(seconds, seconds));
}

/// The sound has a sentence of its own only when more of it is missing than of the pictures.
std::vector<ConversionErrorText> DescribeLosses(const KavelSourceReport& source, const TCFString& name,
                                                const TCFString& damagedSubtitleFile) {
    const auto describe = [&](TextID text, const KavelSourceReport::Stream& stream) {
        // A single frame is less than the last digit.
        const double digit = stream.statedSeconds < kMinute ? 0.1 : 1;
        const double read = stream.statedSeconds - std::max(stream.lostSeconds, digit);
        return ConversionErrorText{
            GetText(text, name, FormatPart(read, stream.statedSeconds), FormatLength(stream.statedSeconds)),
            GetText(texts::kPartlyReadAdvice)};
    };
    const auto& [video, audio] = std::pair(source.video, source.audio);
    std::vector<ConversionErrorText> messages;
    if (video.lostSeconds > 0)
        messages.push_back(describe(texts::kPartlyRead, video));
    else if (source.gapSeconds > 0)
        messages.push_back({GetText(texts::kLacksPiece, name, FormatLength(source.gapSeconds)),
                            GetText(texts::kPartlyReadAdvice)});
    if (video.spoiledSeconds > 0)
        messages.push_back(
            {GetText(texts::kShowsDamage, name, FormatPart(video.spoiledSeconds, video.statedSeconds),
                     FormatLength(video.statedSeconds)),
             GetText(texts::kPartlyReadAdvice)});
    if (source.breakSeconds > 0)
        messages.push_back({GetText(texts::kBreaksOff, name, FormatLength(source.breakSeconds)),
                            GetText(texts::kBreaksOffAdvice)});
    if (source.pauseSeconds > 0)
        messages.push_back(
            {GetText(texts::kPausesLeftOut, name, FormatDecimal(source.pauseSeconds / 3600, 1)),
             GetText(texts::kPausesLeftOutAdvice), kIsHint});
    constexpr double kInterleaving = 1;
    const bool isAllLost = audio.lostSeconds >= audio.statedSeconds;
    // Where reception spoils pictures, a little of the sound is always missing.
    const double usual = std::max(kInterleaving, std::min(video.spoiledSeconds, video.statedSeconds / 100));
    if (audio.lostSeconds > (messages.empty() || isAllLost ? 0 : video.lostSeconds + usual))
        messages.push_back(describe(texts::kAudioPartlyRead, audio));
    const bool areInSource = damagedSubtitleFile.IsEmpty();
    if (source.lacksSubtitles && (messages.empty() || !areInSource))
        messages.push_back({GetText(texts::kSubtitlesPartlyRead, areInSource ? name : damagedSubtitleFile),
                            GetText(texts::kSubtitlesPartlyReadAdvice)});
    else if (source.hidesSubtitles && !source.lacksSubtitles)
        messages.push_back(
            {GetText(texts::kNoSubtitlesShown, name), GetText(texts::kNoSubtitlesShownAdvice), kIsHint});
    return messages;
}

// Besides the program's own codes: what an encoder device answers, and a volume or a file server.
constexpr uint32_t kDeviceIsGone = 0xE00002C0, kDeviceHasNoFrames = 0xE00002E0,
                   kDeviceDoesNotRespond = 0xE00002ED;
constexpr OSStatus kVolumeNotFound = -35, kFolderNotFound = -120, kVolumeGone = -124, kOpenedForReading = -61,
                   kFolderFull = -33, kServerDiskFull = -5008;

}  // namespace

ConversionErrorText DescribeConversionError(OSStatus code, const TCFString& film) {
    const TCFString number = code >= INT16_MIN && code <= INT16_MAX
                                 ? TCFString::Format("%d", code)
                                 : TCFString::Format("0x%X", uint32_t(code));
    switch (uint32_t(code)) {
        case kDeviceIsGone:
            return {GetText(texts::kDeviceGone), GetText(texts::kDeviceGoneAdvice)};
        case kDeviceHasNoFrames:
            return {GetText(texts::kNoPictures, film), GetText(texts::kNoPicturesAdvice)};
        case kDeviceDoesNotRespond:
            return {GetText(texts::kDeviceSilent), GetText(texts::kDeviceSilentAdvice)};
    }
    switch (code) {
        case kVolumeNotFound:
        case kErrNotFound:
        case kFolderNotFound:
        case kVolumeGone:
            return {GetText(texts::kNotConverted, film), GetText(texts::kSourceGone)};
        case kErrNoSuchVolume:
            return {GetText(texts::kNotConverted, film), GetText(texts::kDiskSilent)};
        case kErrVolumeLocked:
        case kErrNoWritePermission:
        case kOpenedForReading:
        case kErrAccessDenied:
            return {GetText(texts::kNotConverted, film), GetText(texts::kNoPermission)};
        case kErrNoVideoDecoder:
            return {GetText(texts::kNotConverted, film), GetText(texts::kUnknownCodecVariant)};
        case kErrRead:
            return {GetText(texts::kNotConverted, film), GetText(texts::kReadFailed)};
        case kErrNoSuchObject:
            return {GetText(texts::kNotConverted, film), GetText(texts::kTracksChanged)};
        case kErrNoMemory:
            return {GetText(texts::kNotConverted, film), GetText(texts::kTooLittleMemory)};
        case kErrNoUsableStream:
            return {GetText(texts::kNoPictures, film), GetText(texts::kNoPicturesAdvice)};
        case kFolderFull:
        case kErrDiskFull:
        case kServerDiskFull:
            return {GetText(texts::kNotConverted, film), GetText(texts::kDiskFull)};
        case kErrFileTooLarge:
            return {GetText(texts::kNotConverted, film), GetText(texts::kFileTooLarge)};
    }
    return {GetText(texts::kNotConverted, film), GetText(texts::kUnexpectedError, number)};
}

ConversionErrorText DescribeFailure(const KavelAsset& item, OSStatus status, const TFSSpec& output) {
    const TCFString name = item.GetDisplayName();
    if (status == kErrNoUsableStream && item.GetCutRanges().GetCount() > 0)
        return {GetText(texts::kCutsLeaveNoPictures, name), {}};
    ConversionErrorText text = DescribeConversionError(status, name);
    if (status == kErrWrite) {
        const std::string folder = output.IsValid()
                                       ? std::filesystem::path(output.GetPOSIXPath()).parent_path().native()
                                       : platform::GetUserFolder(platform::UserFolder::kVideos);
        const bool isThere = TFSSpec(folder).MayBeFolder();
        text.explanation =
            GetText(isThere ? texts::kCannotWrite : texts::kNoSuchFolder, TCFString::FromDamagedUTF8(folder));
    }
    return text;
}

std::vector<ConversionReport> ListLosses(const KavelExportReport& result,
                                         const std::vector<const KavelAsset*>& items, const TFSSpec& output,
                                         const TCFString& wantedName) {
    std::vector<ConversionReport> losses;
    const auto report = [&](const ConversionErrorText& text) {
        losses.push_back({ConversionReport::kLoss, output, text});
    };
    if (result.couldNotReplace)
        report({GetText(texts::kNotReplaced, wantedName, output.GetName()), {}, kIsHint});
    for (const TFSSpec& file : result.changedFiles)
        report({GetText(texts::kChangedMeanwhile, file.GetName()), GetText(texts::kChangedMeanwhileAdvice)});
    for (const TFSSpec& file : result.unreadableFiles)
        report({GetText(texts::kFileNotWhollyReadable, file.GetName()),
                GetText(texts::kUnreadablePlacesAdvice)});
    for (const KavelAsset* each : items)
        if (const TCFString& file = each->GetMovieInfo().missingAudioFile; !file.IsEmpty())
            report({GetText(texts::kCannotOpenOne, file), GetText(texts::kConvertedWithoutAudio)});
    for (const KavelAsset* each : items)
        if (each->GetMovieInfo().hasOtherVideo)
            report({GetText(texts::kHasOtherVideo, each->GetSourceSpec().GetName()),
                    GetText(texts::kHasOtherVideoAdvice)});
    for (const KavelAsset* each : items)
        if (each->GetMovieInfo().hasPartsInOtherFiles)
            report({GetText(texts::kHasPartsInOtherFiles, each->GetSourceSpec().GetName()),
                    GetText(texts::kHasPartsInOtherFilesAdvice)});
    for (const KavelAsset* each : items)
        if (const BasicMovieInfo& info = each->GetMovieInfo(); info.microphones > 0)
            report({GetText(texts::kHasOtherMicrophones, each->GetSourceSpec().GetName(),
                            std::to_string(info.microphones), std::to_string(info.selectedAudio + 1)),
                    GetText(texts::kHasOtherMicrophonesAdvice)});
    size_t first = 0;
    for (const KavelSourceReport& source : result.sources) {
        const KavelAsset& item = *items[first];
        TCFString name = item.GetSourceSpec().GetName();
        first += source.pieces;
        if (source.pieces > 1) name += " … " + items[first - 1]->GetSourceSpec().GetName();
        const int32_t subtitle = item.GetSelectedSubtitle();
        const TCFString subtitleFile =
            subtitle < 0 ? TCFString() : item.GetMovieInfo().subtitles[size_t(subtitle)].damagedFile;
        for (const ConversionErrorText& loss : DescribeLosses(source, name, subtitleFile)) report(loss);
        // Of a format without a decoder the person has heard when the item was added.
        const OSType codec = item.GetSelectedAudioCodec();
        if (!source.hasAudio && codec != 0 && !std::ranges::count(item.GetUndecodableAudioFormats(), codec)) {
            report({GetText(texts::kNoAudioDecoderOne, name, CopyAudioFormatName(codec)),
                    GetText(texts::kConvertedWithoutAudio)});
        }
        if (source.hidesAudio && codec != 0 && source.audio.lostSeconds <= 0)
            report({GetText(texts::kNoAudioHeard, name), GetText(texts::kNoAudioHeardAdvice), kIsHint});
    }
    return losses;
}
