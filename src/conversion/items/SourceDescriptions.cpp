#include "conversion/items/SourceDescriptions.h"

#include "core/ASCII.h"
#include "core/Texts.h"
#include "core/text/Languages.h"
#include "import/FormatNames.h"
#include "media/discs/DiscFolders.h"
#include "media/discs/DiscTitles.h"
#include "platform/base/Files.h"
#include "platform/base/Printable.h"
#include "platform/base/Volumes.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>

namespace {

/// "English (commentary)": what tells a track from others of the same format.
template <class Track>
TCFString DescribeMarks(const Track& track, bool isSubtitle) {
    constexpr int32_t kMaxNameLength = 500;
    const TCFString language = CopyLanguageDisplayName(track.language);
    const TCFString kind = CopyTrackKindLabel(track.kind, isSubtitle);
    TCFString name = track.name;
    if (name.GetLength() > kMaxNameLength) name = name.SubString(0, kMaxNameLength) + "…";
    const bool repeatsLanguage = name.Compare(language, TCFString::kIgnoreCase) == 0;
    const bool saysKind = name.Find(kind, TCFString::kIgnoreCase).length > 0;
    TCFString details = repeatsLanguage || name.IsEmpty() ? kind
                        : kind.IsEmpty() || saysKind      ? name
                                                          : kind + ", " + name;
    return language.IsEmpty() || details.IsEmpty() ? language + details : language + " (" + details + ")";
}

TCFString JoinWithComma(const TCFString& marks, const TCFString& format) {
    return marks.IsEmpty() || format.IsEmpty() ? marks + format : marks + ", " + format;
}

/// Everybody has these folders: their names say nothing about what was copied there.
bool IsAnyonesFolder(const TFSSpec& folder) {
    using platform::UserFolder;
    constexpr UserFolder kFolders[] = {UserFolder::kHome,      UserFolder::kVideos,    UserFolder::kDesktop,
                                       UserFolder::kDocuments, UserFolder::kDownloads, UserFolder::kTrash};
    const std::string path = folder.GetPOSIXPath(), name = folder.GetNameBytes();
    return path.rfind('/') == 0 || name == "Desktop" || name == "Trash" || name == ".Trash" ||
           std::ranges::count(kFolders, path, platform::GetUserFolder) > 0;
}

TCFString NumberedDiscName(const TFSSpec& disc, int32_t number) {
    const bool isImage = disc.GetDiscImage() == disc;
    if (!isImage && IsAnyonesFolder(disc)) return {};
    const TCFString name = isImage ? disc.GetName().WithoutExtension() : disc.GetName();
    return name + TCFString::Format(" #%d", number);
}

/// "2024-01-01.20.15.rec", but not "1917": films are called so, too.
bool HasOnlyDate(const std::string& folderName) {
    constexpr int kDigitsOfDay = 8;
    return std::ranges::count_if(folderName, IsDigit) >= kDigitsOfDay &&
           !HasLetters(TCFString(folderName).WithoutExtension());
}

}  // namespace

TCFString NameAudioTrack(const BasicAudioInfo& audio, const TCFString& format) {
    return JoinWithComma(DescribeMarks(audio, false), format);
}

TCFString DescribeAudioEntry(const BasicAudioInfo& audio) {
    const char* const beforeChannels =
        audio.channels == 6 || audio.channels == 8 ? " " : ", ";  // "5.1", "7.1"
    return NameAudioTrack(audio, CopyAudioFormatName(audio.codec)) + beforeChannels +
           CopyChannelCountLabel(audio.channels) + ", " + CopySampleRateLabel(audio.sampleRate);
}

TCFString DescribeSubtitleEntry(const BasicSubtitleInfo& subtitle) {
    const TCFString text =
        JoinWithComma(DescribeMarks(subtitle, true), CopySubtitleFormatName(subtitle.codec));
    return subtitle.damagedFile.IsEmpty()
               ? text
               : text + " (" + GetText(texts::kFileNotWhollyReadable, subtitle.damagedFile) + ")";
}

TCFString DescribeMovieInfo(const BasicMovieInfo& info, bool withAudio, bool withSubtitle) {
    TCFString text;
    if (info.video.codec != 0) {
        text = CopyVideoCodecName(info.video.codec);
        if (info.video.width > 0 && info.video.height > 0) {
            text += TCFString::Format(", %d x %d", info.video.width, info.video.height);
        }
        if (std::lround(info.video.frameRate * 100) >= 100)
            text += ", " + CopyFrameRateLabel(info.video.frameRate);
    }
    const auto appendLine = [&text](const TCFString& line) {
        text = text.IsEmpty() ? line : text + "\n" + line;
    };
    if (withAudio && info.selectedAudio >= 0 && info.selectedAudio < info.audioCount) {
        appendLine(DescribeAudioEntry(info.audio[size_t(info.selectedAudio)]));
    }
    if (withSubtitle && info.selectedSubtitle >= 0 && info.selectedSubtitle < info.subtitleCount) {
        appendLine(DescribeSubtitleEntry(info.subtitles[size_t(info.selectedSubtitle)]));
    }
    return text;
}

TCFString MakeSourceDisplayName(const TFSSpec& source, bool fromCameraVolume) {
    TFSSpec folder;
    if (!source.Exists() || !source.TryGetParentFSRef(folder)) return {};
    const TFSSpec disc = GetDiscFolder(folder);
    const TCFString name = source.GetName();
    const int32_t titleSet = std::max(DVDTitleSetFromVOBName(name), HDDVDTitleSetFromEVOName(name));
    if (titleSet > 0) return NumberedDiscName(disc, titleSet);

    // The clips of cards and Blu-ray discs are called 00000.MTS and so on.
    const TCFString digits = name.SubString(0, 5);
    bool isNumber = false;
    const int32_t clip = digits.ToLong(10, &isNumber) + 1;
    const bool isClip =
        name.EndsWithNoCase(".ts") || name.EndsWithNoCase(".m2ts") || name.EndsWithNoCase(".mts");
    if (disc == folder || !isClip || !isNumber || digits.GetLength() < 5) return {};
    if (!fromCameraVolume && disc.GetName() != "AVCHD") return NumberedDiscName(disc, clip);
    return TCFString::Format(GetText(texts::kClipName), clip, TCFString(source.GetModificationDate(), 2, 2));
}

bool HasLetters(const TCFString& text) {
    return std::ranges::any_of(text.GetUTF16(), [](char16_t unit) { return u_isalpha(unit); });
}

TCFString NameNumberedRecording(const TFSSpec& source) {
    const std::string file = UpperCase(source.GetNameBytes());
    if (file.size() != 8 || !file.ends_with(".TS") || !std::all_of(&file[0], &file[5], IsDigit)) return {};
    TFSSpec folder = source;
    TCFString date;
    while (folder.TryGetParentFSRef(folder) && HasOnlyDate(folder.GetNameBytes()))
        date = folder.GetName().WithoutExtension();
    if (IsAnyonesFolder(folder)) return {};
    TCFString title = folder.GetName().FindAndReplace("_", " ");
    std::vector<std::string> names;
    if (!date.IsEmpty() && platform::ListFolder(folder.GetPOSIXPath(), names) == 0 &&
        std::ranges::count_if(names, HasOnlyDate) > 1)
        title += " " + date;
    const int number = std::stoi(file);
    return number == 1 ? title : title + TCFString::Format(" #%d", number);
}

TCFString JoinSentences(const TCFString& message, const TCFString& explanation) {
    if (message.IsEmpty() || explanation.IsEmpty()) return message + explanation;
    return message + (message.EndsWithNoCase(".") || message.EndsWithNoCase("?") ? " " : ". ") + explanation;
}

std::string MakePrintable(const TCFString& text) {
    return platform::MakePrintable(text.GetUTF8CString());
}
