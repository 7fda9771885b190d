#include "conversion/items/ItemNames.h"

#include "core/ASCII.h"
#include "core/Texts.h"
#include "media/discs/DiscFolders.h"
#include "media/discs/DiscTitles.h"
#include "platform/base/Files.h"
#include "platform/base/Volumes.h"

#include <unicode/uchar.h>

#include <algorithm>

namespace {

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

bool HasLetters(const TCFString& text) {
    return std::ranges::any_of(text.GetUTF16(), [](char16_t unit) { return u_isalpha(unit); });
}

/// "2024-01-01.20.15.rec", but not "1917": films are called so, too.
bool HasOnlyDate(const std::string& folderName) {
    constexpr int kDigitsOfDay = 8;
    return std::ranges::count_if(folderName, IsDigit) >= kDigitsOfDay &&
           !HasLetters(TCFString(folderName).WithoutExtension());
}

/// Some receivers only number a recording's files. Its title is the name of the nearest folder that isn't
/// called by a date: "Film/2024-01-01.20.15.rec/00001.ts". With the date when there are others of that title,
/// and with the number unless that is 1. Empty for any other source.
TCFString NameNumberedRecording(const TFSSpec& source) {
    const std::string file = UpperCase(source.GetNameBytes());
    if (file.size() != 8 || !file.ends_with(".TS") || !std::all_of(&file[0], &file[5], IsDigit)) return {};
    TFSSpec folder = source;
    TCFString date;
    while (folder.TryGetParentFSRef(folder) && HasOnlyDate(folder.GetNameBytes()))
        date = folder.GetName().WithoutExtension();
    if (IsAnyonesFolder(folder)) return {};
    TCFString title = folder.GetName().FindAndReplace("_", " ").FindAndReplace("  ", " ");
    std::vector<std::string> names;
    if (!date.IsEmpty() && platform::ListFolder(folder.GetPOSIXPath(), names) == 0 &&
        std::ranges::count_if(names, HasOnlyDate) > 1)
        title += " " + date;
    const int number = std::stoi(file);
    return number == 1 ? title : title + TCFString::Format(" #%d", number);
}

}  // namespace

TCFString NameAfterDisc(const TFSSpec& source, bool fromCameraVolume) {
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

TCFString NameRecording(const TCFString& service, const TFSSpec& source, size_t programCount) {
    if (!service.IsEmpty() && programCount > 1) return service;
    const TCFString title = NameNumberedRecording(source), fileName = source.GetName().WithoutExtension();
    if (!title.IsEmpty() || service.IsEmpty() || HasLetters(fileName)) return title;
    return service + " " + fileName;
}
