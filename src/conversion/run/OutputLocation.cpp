#include "conversion/run/OutputLocation.h"

#include "conversion/run/MediaLibrary.h"
#include "core/AppPreferences.h"
#include "media/discs/DiscFolders.h"
#include "media/mp4/Atoms.h"
#include "media/mp4/MP4MetadataAtom.h"
#include "media/sources/CameraVolumeDiscover.h"
#include "platform/base/FileCalls.h"
#include "platform/base/Files.h"
#include "platform/base/Volumes.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>

namespace {

/// Beside the source, or beside the disc, card or recording that it is a part of.
TFSSpec FolderBesideSource(const KavelAsset& item) {
    TFSSpec folder, above;
    if (IsOnCameraVolume(item.GetSourceSpec()) || !item.GetSourceSpec().TryGetParentFSRef(folder))
        return GetMoviesFolder();
    if (item.GetSourceSpec().GetDiscImage().TryGetParentFSRef(folder)) return folder;
    return item.IsRecording() && folder.TryGetParentFSRef(above) ? above : GetDiscFolder(folder);
}

TFSSpec ChooseFolder(const KavelAsset& item, const OutputPreferences& preferences) {
    switch (preferences.destination) {
        case kToDesktop:
            return GetDesktopFolder();
        case kToDocumentsFolder:
            return GetDocumentsFolder();
        case kToMediaLibrary:
            return item.IsPSPPreset() ? GetMoviesFolder() : GetITunesMoviesFolder(true);
        case kToCustomFolder:
            return preferences.customFolder;
        case kBesideSource:
            return FolderBesideSource(item);
        default:
            return GetMoviesFolder();
    }
}

/// The names of discs', cards' and recordings' files say nothing to a person.
bool IsNamedByItem(const KavelAsset& item, const TCFString& sourceName, bool typedByUser) {
    const auto endsWith = [&](const char* suffix) { return sourceName.EndsWithNoCase(suffix); };
    return typedByUser || endsWith(".VOB") || endsWith(".EVO") || endsWith(".m2ts") || endsWith(".MTS") ||
           item.IsRecording() || item.GetProgramNumber() != 0;
}

/// Nobody may write to it, though whoever may write to the folder could replace it.
bool IsLocked(const TFSSpec& file) {
    using std::filesystem::perms;
    const auto ask = [path = file.GetPOSIXPath()] {
        std::error_code error;
        return std::filesystem::status(path, error).permissions();
    };
    const perms permissions = platform::AskDisk(file.GetPOSIXPath(), ask).value_or(perms::none);
    return (permissions & (perms::owner_write | perms::group_write | perms::others_write)) == perms::none;
}

constexpr std::string_view kSourceTag = "Kvls";  // ours, in the results' metadata

/// Of each part the size, its file's time in milliseconds, and which title or program of it is converted.
TCFString DescribeFilm(const std::vector<const KavelAsset*>& parts) {
    TCFString text;
    for (const KavelAsset* part : parts) {
        const TFSSpec& file = part->GetSourceSpec();
        const int64_t allFiles = part->GetMPSFileInfo().byteSize;  // of a title or recording
        text += TCFString::Format("%lld %lld %d;", allFiles > 0 ? allFiles : file.GetForkSize(),
                                  std::llround(file.GetModificationDate() * 1000), part->GetProgramNumber());
    }
    return text;
}

bool IsResultOf(const TFSSpec& file, const TCFString& film) {
    return MP4MetadataAtom(ReadTagsOfFile(file).meta).GetStringTag(kSourceTag) == film;
}

/// Whether it is the wanted name with a number: "film[2].mp4" for "film.mp4", also where a long one was cut.
bool IsNumbered(const std::string& name, const TFSSpec& wanted) {
    const size_t bracket = name.rfind('[');
    return name.find("].", bracket) != name.npos &&
           wanted.GetNameBytes().starts_with(name.substr(0, bracket)) &&
           name == wanted.WithCounter(std::atoi(&name[bracket + 1])).GetNameBytes();
}

/// None: an invalid location.
TFSSpec FindEarlierResult(const WantedOutput& wanted, const KeptFiles& kept) {
    const TFSSpec folder = wanted.location.GetParentFSRef();
    const std::string wantedName = wanted.location.GetNameBytes();
    std::vector<std::string> names;
    platform::ListFolder(folder.GetPOSIXPath(), names);
    const auto mayReplace = [&](const TFSSpec& file) {
        platform::FileInfo there;
        return platform::GetFileInfo(file.GetPOSIXPath(), there, false) == 0 &&
               there.kind == platform::FileInfo::kFile && !IsLocked(file) && !kept.Contains(file);
    };
    // Volumes that ignore case find it under names that it doesn't have.
    const bool mayTakeName = std::ranges::binary_search(names, wantedName) && mayReplace(wanted.location);
    if (mayTakeName && (wanted.hasGivenName || IsResultOf(wanted.location, wanted.film)))
        return wanted.location;
    // It has a number when another film of its name was there first, which may be gone by now.
    for (const std::string& name : names) {
        if (!IsNumbered(name, wanted.location)) continue;
        const TFSSpec file = folder.Child(std::string_view(name));
        if (mayReplace(file) && IsResultOf(file, wanted.film)) return file;
    }
    return wanted.isNamedByPerson && mayTakeName ? wanted.location : TFSSpec();
}

/// In capitals: the case of folders may not matter either.
std::string MakeFolderKey(const TFSSpec& folder) {
    return folder.GetPath().ToUpper().GetUTF8CString() + std::string("/");
}

std::string MakePathKey(const TFSSpec& file) {
    TFSSpec folder;
    if (!file.TryGetParentFSRef(folder)) return {};
    return MakeFolderKey(folder) + file.GetNameBytes();
}

}  // namespace

OutputPreferences OutputPreferences::Load() {
    const OSType destination = GetEncoderDestination();
    // Asked for without need, it would make the Movies folder.
    if (int32_t(destination) != -1) return {destination, {}};
    return {destination, GetEncoderCustomDestination(), GetMissingCustomDestination()};
}

void KeptFiles::Add(const TFSSpec& file) {
    paths_.insert(MakePathKey(file));  // a slow disk tells the main thread nothing else
    platform::FileInfo info;
    if (platform::GetFileInfo(file.GetPOSIXPath(), info) == 0) numbers_.insert({info.device, info.number});
}

void KeptFiles::AddSilent(const TFSSpec& place) {
    Add(place);
    folders_.push_back(MakeFolderKey(place));
}

bool KeptFiles::Contains(const TFSSpec& file) const {
    platform::FileInfo info;
    if (platform::GetFileInfo(file.GetPOSIXPath(), info) != 0) return false;
    const std::string key = MakePathKey(file);
    return numbers_.contains({info.device, info.number}) || paths_.contains(key) ||
           std::ranges::any_of(folders_, [&](const std::string& folder) { return key.starts_with(folder); });
}

void KeptFiles::AddSources(const KavelAsset& item) {
    Add(item.GetSourceSpec());
    const Movie* const movie = item.GetMovie().get();
    for (size_t i = 0; movie && i < movie->GetTrackCount(); ++i) {
        const Track& track = movie->GetTrack(i);
        for (int32_t k = 1; track.HasMedia() && k <= track.GetMedia().GetDataReferenceCount(); ++k)
            Add(track.GetMedia().GetDataReference(k).GetFile());
    }
}

ChosenFolder ChooseOutputFolder(const KavelAsset& item, const OutputPreferences& preferences) {
    const TFSSpec& own = item.GetOutputSpec();
    TFSSpec folder;
    if (item.HasOutputFolder())
        folder = own;
    else if (!own.IsValid() || !own.TryGetParentFSRef(folder))
        folder = ChooseFolder(item, preferences);
    if (!folder.IsWritable()) return {GetMoviesFolder(), folder};
    return {folder, own.IsValid() ? TFSSpec() : preferences.missingFolder};
}

WantedOutput NameOutput(const std::vector<const KavelAsset*>& parts, const OutputPreferences& preferences) {
    const KavelAsset& item = *parts.front();
    const TCFString extension = item.GetOutputExtension(), sourceName = item.GetSourceSpec().GetName();
    const TFSSpec& own = item.GetOutputSpec();
    const auto [folder, missedFolder] = ChooseOutputFolder(item, preferences);
    TFSSpec parent;
    TCFString name = sourceName.WithoutExtension();
    bool isNamedByPerson = true;
    const bool hasGivenName = own.IsValid() && !item.HasOutputFolder() && own.TryGetParentFSRef(parent);
    if (hasGivenName) {
        name = own.GetName().WithoutExtension();
    } else {
        bool typedByUser;
        const TCFString displayName = item.GetDisplayName(&typedByUser);
        if (!displayName.IsEmpty() && IsNamedByItem(item, sourceName, typedByUser)) {
            isNamedByPerson = typedByUser || displayName == name;
            name = displayName;
        }
    }

    const std::string folderPath = folder.GetPOSIXPath();
    const size_t room = platform::GetMaxNameLength(folderPath) - extension.GetUTF8CString().size();
    return {folder.Child(name.ToFileName(room, folderPath.c_str()) + extension),
            item.ShouldReplaceOutput(),
            hasGivenName,
            isNamedByPerson,
            DescribeFilm(parts),
            missedFolder};
}

ChosenOutput ChooseOutput(const WantedOutput& wanted, const KeptFiles& kept) {
    // Whoever looks for a result looks first where it has no number.
    const TFSSpec earlier =
        wanted.replaces && wanted.location.Exists() ? FindEarlierResult(wanted, kept) : TFSSpec();
    if (earlier.IsValid()) return {earlier, true, wanted.missedFolder};
    return {wanted.location.MakeUniqueName(), false, wanted.missedFolder};
}

std::vector<uint8_t> MakeResultMetadata(const std::vector<const KavelAsset*>& parts) {
    MP4MetadataAtom atom(parts.front()->GetMetadataAtom());
    atom.SetStringTag(kSourceTag, DescribeFilm(parts));
    return {atom.GetAtom().begin(), atom.GetAtom().end()};
}
