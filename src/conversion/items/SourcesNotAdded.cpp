#include "conversion/items/SourcesNotAdded.h"

#include "conversion/items/SourceDescriptions.h"
#include "core/Refusals.h"
#include "core/Texts.h"
#include "import/FormatNames.h"
#include "platform/base/Log.h"

#include <algorithm>
#include <filesystem>

namespace {

using Entries = std::vector<const SourceNotAdded*>;

/// The names of the formats, each once.
template <class NameOf>
TCFString JoinCodecNames(const Entries& entries, const NameOf& nameOf) {
    std::vector<TCFString> names;
    for (const SourceNotAdded* entry : entries) {
        for (OSType codec : entry->codecs) {
            const TCFString name = nameOf(*entry, codec);
            if (std::ranges::count(names, name) == 0) names.push_back(name);
        }
    }
    TCFString joined;
    for (const TCFString& name : names) joined += (joined.IsEmpty() ? "" : ", ") + name;
    return joined;
}

TCFString NameAudioFormats(const Entries& entries) {
    return JoinCodecNames(entries,
                          [](const SourceNotAdded&, OSType codec) { return CopyAudioFormatName(codec); });
}

/// "VP9 in Matroska": in another kind of file the same pictures may be readable.
TCFString NamePictures(const Entries& entries) {
    return JoinCodecNames(entries, [](const SourceNotAdded& entry, OSType codec) {
        const std::string extension = std::filesystem::path(entry.source.GetNameBytes()).extension().string();
        const TCFString ending =
            TCFString::FromDamagedUTF8(extension.substr(std::min<size_t>(extension.size(), 1))).ToUpper();
        const TCFString kind = ending == "MKV" ? "Matroska" : ending == "WEBM" ? "WebM" : ending;
        const TCFString name = CopyVideoCodecName(codec);
        return kind.IsEmpty() ? name : name + " in " + kind;
    });
}

TCFString CountTitles(const Entries& entries) {
    return TCFString::Format("%d", entries[0]->titles);
}

TCFString ExplainStatus(const Entries& entries) {
    const OSStatus status = entries[0]->status;
    const TCFString reason = ExplainOpeningError(status);
    return reason.IsEmpty() ? GetText(texts::kUnexpectedError, TCFString::Format("%d", status)) : reason;
}

/// For pictures that can be read from an MP4 or MOV, though not from Matroska, WebM and transport streams.
TCFString AdviseCopy(const Entries& entries) {
    constexpr OSType kCodecs[] = {FourCC("HEVC"), FourCC("VP9 "), FourCC("AV1 "), FourCC("apcn")};
    const bool canBeCopied = std::ranges::any_of(entries, [&](const SourceNotAdded* entry) {
        return std::ranges::find_first_of(entry->codecs, kCodecs) != entry->codecs.end();
    });
    return canBeCopied ? GetText(texts::kCopyPicturesAdvice) : TCFString();
}

template <TextID text>
TCFString Say(const Entries&) {
    return GetText(text);
}

using enum SourceNotAdded::Reason;

/// What the person reads about the sources that were left out, or lost something, for one reason.
struct ReasonTexts {
    SourceNotAdded::Reason reason;
    bool isLeftOut;                                 // those share one message
    TextID one, many;                               // ^0 is the source's name, or their number
    TCFString (*detail)(const Entries&) = nullptr;  // ^1
    TCFString (*advice)(const Entries&) = nullptr;
    TextID heading = {};  // the message of those that have one, with the detail as ^0; the rest explains it
};

/// In the order of the messages.
constexpr ReasonTexts kReasonTexts[] = {
    {kSetAside, true, texts::kNoFilmsInFolderOne, texts::kNoFilmsInFolderMany, nullptr, nullptr,
     texts::kNoFilmsFound},
    {kUnrecognised, true, texts::kUnreadableOne, texts::kUnreadableMany},
    {kRefused, true, texts::kProtectedOne, texts::kProtectedMany},
    {kNeedsMPEG2, true, texts::kDecoderMissingOne, texts::kDecoderMissingMany, Say<texts::kMPEG2DecoderName>,
     nullptr, texts::kDecoderMissing},
    {kNeedsASF, true, texts::kDecoderMissingOne, texts::kDecoderMissingMany, Say<texts::kASFDecoderName>,
     nullptr, texts::kDecoderMissing},
    {kNoVideoDecoder, true, texts::kNoVideoDecoderOne, texts::kNoVideoDecoderMany, NamePictures, AdviseCopy},
    {kNoAudioDecoder, true, texts::kRefusedAudioOne, texts::kRefusedAudioMany, NameAudioFormats},
    {kCannotOpen, true, texts::kCannotOpenOne, texts::kCannotOpenMany, nullptr, ExplainStatus},
    {kForeignData, true, texts::kForeignDataOne, texts::kForeignDataMany, nullptr,
     Say<texts::kForeignDataAdvice>},
    {kIncomplete, true, texts::kIncompleteOne, texts::kIncompleteMany, nullptr,
     Say<texts::kIncompleteAdvice>},
    {kUnreadableTitles, true, texts::kUnreadableTitlesOne, texts::kUnreadableTitlesMany, CountTitles,
     Say<texts::kUnreadableTitlesAdvice>},
    {kPartlyListed, true, texts::kFileNotWhollyReadable, texts::kFoldersNotWhollyReadable, nullptr,
     Say<texts::kFoldersNotWhollyReadableAdvice>},
    {kTooMany, false, texts::kTooManyFilms, texts::kTooManyFilms, nullptr, Say<texts::kTooManyFilmsAdvice>},
    {kTooShort, false, texts::kTooShortOne, texts::kTooShortMany, nullptr, Say<texts::kTooShortAdvice>},
    {kShortTitles, false, texts::kShortTitlesOne, texts::kShortTitlesMany, nullptr,
     Say<texts::kShortTitlesAdvice>},
    {kBeyondUploadLimits, false, texts::kBeyondServiceLimitsOne, texts::kBeyondServiceLimitsMany, nullptr,
     Say<texts::kBeyondServiceLimitsAdvice>},
    {kUndecodableAudio, false, texts::kNoAudioDecoderOne, texts::kNoAudioDecoderMany, NameAudioFormats,
     Say<texts::kNoAudioDecoderAdvice>},
};

AddingMessage Compose(SourceNotAdded::Reason reason, const Entries& entries) {
    const ReasonTexts& row = *std::ranges::find(kReasonTexts, reason, &ReasonTexts::reason);
    const TCFString detail = row.detail ? row.detail(entries) : TCFString();
    const TCFString sentence = entries.size() == 1
                                   ? GetText(row.one, entries[0]->source.GetDisplayName(), detail)
                                   : GetText(row.many, TCFString::Format("%d", entries.size()), detail);
    if (row.heading.list != 0) return {GetText(row.heading, detail), sentence, reason};
    return {sentence, row.advice ? row.advice(entries) : TCFString(), reason};
}

/// What follows the name where the message can't say it, since others were left out for other reasons.
TCFString TellOwnReason(const SourceNotAdded& entry) {
    const auto inBrackets = [](const TCFString& reason) { return " (" + reason + ")"; };
    switch (entry.reason) {
        case kCannotOpen:
            return ": " + ExplainStatus({&entry});
        case kNoVideoDecoder:
            return inBrackets(NamePictures({&entry}));
        case kNoAudioDecoder:
            return inBrackets(NameAudioFormats({&entry}));
        case kNeedsMPEG2:
            return inBrackets(GetText(texts::kMPEG2DecoderName));
        case kNeedsASF:
            return inBrackets(GetText(texts::kASFDecoderName));
        case kRefused:
            return inBrackets(GetText(texts::kProtected));
        case kIncomplete:
            return inBrackets(GetText(texts::kIncomplete));
        case kUnreadableTitles:
        case kPartlyListed:
            return inBrackets(GetText(texts::kDamaged));
        case kForeignData:
            return inBrackets(GetText(texts::kRefersElsewhere));
        case kSetAside:
            return inBrackets(GetText(texts::kHoldsNoFilms));
        default:
            return {};
    }
}

Entries Find(const std::vector<SourceNotAdded>& notAdded, SourceNotAdded::Reason reason) {
    Entries found;
    for (const SourceNotAdded& entry : notAdded) {
        if (entry.reason == reason) found.push_back(&entry);
    }
    return found;
}

}  // namespace

static SourceNotAdded FindReason(const TFSSpec& source, OSStatus status, const KavelAsset* item) {
    constexpr OSStatus kOpeningErrors[] = {kErrAccessDenied,     kErrNotFound,  kErrNoSuchVolume,
                                           kErrTooManyOpenFiles, kErrRead,      kErrBusy,
                                           kErrNoMemory,         kErrCannotSeek};
    if (status == kErrSourceProtected) return {source, kRefused, status};
    if (std::ranges::count(kOpeningErrors, status)) return {source, kCannotOpen, status};
    if (status == kErrForeignData) return {source, kForeignData, status};
    const bool lacksPictures = status == kErrNoVideoDecoder || status == kErrNoUsableStream;
    if (lacksPictures && item && item->GetVideoCodec() != 0)
        return {source, kNoVideoDecoder, status, {item->GetVideoCodec()}};
    if (item && !item->GetUndecodableAudioFormats().empty())
        return {source, kNoAudioDecoder, status, item->GetUndecodableAudioFormats()};
    return {source, kUnrecognised, status};
}

SourceNotAdded ExplainFailure(const TFSSpec& source, OSStatus status, const KavelAsset* item) {
    SourceNotAdded entry = FindReason(source, status, item);
    if (item) entry.kind = item->GetSourceKind(), entry.missing = item->GetMissing();
    return entry;
}

void LogNotAdded(const std::vector<SourceNotAdded>& notAdded) {
    constexpr const char* kKinds[] = {"", " as a movie file", " as an elementary stream",
                                      " as a program stream", " as a transport stream"};
    if (!platform::IsLogging()) return;
    for (const SourceNotAdded& entry : notAdded) {
        const platform::LogSubject subject(entry.source.GetNameBytes());
        const bool isLeftOut = std::ranges::find(kReasonTexts, entry.reason, &ReasonTexts::reason)->isLeftOut;
        // Pictures and documents, say.
        const bool isByName = entry.reason == kUnrecognised && entry.status == noErr;
        std::string codecs;
        for (const OSType codec : entry.codecs) codecs += ", codec '" + GetFourCCText(codec) + "'";
        platform::Log(isLeftOut ? "refused" : "told of", isByName ? " by its name" : kKinds[entry.kind],
                      entry.status == noErr ? "" : ", " + GetStatusName(entry.status), codecs,
                      entry.missing.empty() ? "" : ", no " + entry.missing, ": ",
                      Describe(entry).GetUTF8CString());
    }
}

OSStatus GetAddingStatus(const std::vector<SourceNotAdded>& notAdded) {
    OSStatus result = noErr;
    for (const ReasonTexts& row : kReasonTexts) {
        const Entries entries = Find(notAdded, row.reason);
        if (entries.empty() || !row.isLeftOut || row.reason == kSetAside) continue;
        if (result != noErr) return kErrBadParameter;  // several kinds
        const bool isRefused = row.reason == kRefused || entries[0]->status == kErrAccessDenied;
        result = isRefused                       ? kErrNoWritePermission
                 : row.reason == kNoVideoDecoder ? kErrNoVideoDecoder
                                                 : kErrNoUsableStream;
    }
    if (result == noErr && !Find(notAdded, kTooMany).empty()) return kErrNoUsableStream;
    if (Find(notAdded, kSetAside).empty()) return result;
    // A folder without movies counts as not recognised.
    return result == noErr || !Find(notAdded, kUnrecognised).empty() ? kErrNoUsableStream : kErrBadParameter;
}

std::vector<AddingMessage> ComposeMessages(const std::vector<SourceNotAdded>& notAdded) {
    std::vector<AddingMessage> messages;
    const auto tell = [&](SourceNotAdded::Reason reason, const Entries& entries) {
        if (entries.empty()) return;
        messages.push_back(Compose(reason, entries));
        if (entries.size() < 2) return;
        TCFString& explanation = messages.back().explanation;
        if (!explanation.IsEmpty()) explanation += "\n";
        for (const SourceNotAdded* entry : entries) {
            explanation += (explanation.IsEmpty() ? "• " : "\n• ") + entry->source.GetDisplayName();
            if (entry->reason != reason) explanation += TellOwnReason(*entry);
        }
    };
    // Whatever was left out gets one message, which gives the reason when all have the same.
    Entries leftOut;
    for (const ReasonTexts& row : kReasonTexts)
        if (row.isLeftOut) std::ranges::copy(Find(notAdded, row.reason), std::back_inserter(leftOut));
    const bool hasOneReason = !leftOut.empty() && leftOut.front()->reason == leftOut.back()->reason;
    tell(hasOneReason ? leftOut.front()->reason : kUnrecognised, leftOut);
    if (const TCFString advice = AdviseCopy(leftOut); !hasOneReason && !advice.IsEmpty())
        messages.back().explanation += "\n\n" + advice;
    for (const ReasonTexts& row : kReasonTexts)
        if (!row.isLeftOut) tell(row.reason, Find(notAdded, row.reason));
    return messages;
}

TCFString Describe(const SourceNotAdded& entry) {
    const AddingMessage text = Compose(entry.reason, {&entry});
    return JoinSentences(text.message, text.explanation);
}

AddingMessage DescribeBeyondUploadLimits(size_t count) {
    const SourceNotAdded any{{}, kBeyondUploadLimits};
    return Compose(kBeyondUploadLimits, Entries(count, &any));
}

TCFString ExplainOpeningError(OSStatus status) {
    switch (status) {
        case kErrAccessDenied:
            return GetText(texts::kMayNotRead);
        case kErrNotFound:
            return GetText(texts::kSourceGone);
        case kErrNoSuchVolume:
            return GetText(texts::kDiskSilent);
        case kErrRead:
            return GetText(texts::kReadFailed);
        case kErrCannotSeek:
            return GetText(texts::kMustBeCopied);
        case kErrNoMemory:
            return GetText(texts::kTooLittleMemory);
        default:
            return {};
    }
}
