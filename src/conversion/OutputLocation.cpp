#include "conversion/OutputLocation.h"

#include "conversion/MediaLibrary.h"
#include "core/AppPreferences.h"
#include "media/sources/CameraVolumeDiscover.h"
#include "platform/base/Files.h"

#include <algorithm>

namespace {

constexpr size_t kMaxNameLength = 255;

/// Beside the source, or beside the disc, card or recording that it is a part of.
TFSSpec FolderBesideSource(const KavelAsset& item) {
    TFSSpec folder, above, top;
    if (IsOnCameraVolume(item.GetSourceSpec()) || !item.GetSourceSpec().TryGetParentFSRef(folder))
        return GetMoviesFolder();
    if (!folder.TryGetParentFSRef(above)) return folder;
    const TCFString name = folder.GetName();
    if (name == "VIDEO_TS" || name == "HVDVD_TS" || item.IsRecording()) return above;
    if (name == "STREAM" && above.GetName() == "BDMV" && above.TryGetParentFSRef(top)) return top;
    return folder;
}

TFSSpec ChooseFolder(const KavelAsset& item, const OutputPreferences& preferences) {
    switch (int32_t(preferences.destination)) {
        case int32_t(FourCC("desk")):
            return GetDesktopFolder();
        case int32_t(FourCC("docs")):
            return GetDocumentsFolder();
        case int32_t(FourCC("iTun")):
            return item.IsPSPPreset() ? GetMoviesFolder() : GetITunesMoviesFolder(true);
        case -1:
            return preferences.customFolder;
        case -2:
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

bool IsSameFile(const TFSSpec& a, const TFSSpec& b) {
    platform::FileInfo first, second;
    return platform::GetFileInfo(a.GetPOSIXPath(), first) == 0 &&
           platform::GetFileInfo(b.GetPOSIXPath(), second) == 0 && first.IsSameItem(second);
}

}  // namespace

OutputPreferences OutputPreferences::Load() {
    const OSType destination = GetEncoderDestination();
    // Asked for without need, it would make the Movies folder.
    return {destination, int32_t(destination) == -1 ? GetEncoderCustomDestination() : TFSSpec()};
}

TFSSpec ChooseOutput(const KavelAsset& item, const std::vector<TFSSpec>& sources,
                     const OutputPreferences& preferences) {
    const TCFString extension = item.GetOutputExtension(), sourceName = item.GetSourceSpec().GetName();
    const TFSSpec& own = item.GetOutputSpec();
    TFSSpec folder;
    TCFString name = sourceName.WithoutExtension();
    if (own.IsValid() && !own.IsFolder() && own.TryGetParentFSRef(folder)) {
        name = own.GetName().WithoutExtension();
    } else {
        folder = own.IsFolder() ? own : ChooseFolder(item, preferences);
        bool typedByUser;
        const TCFString displayName = item.GetDisplayName(&typedByUser);
        if (!displayName.IsEmpty() && IsNamedByItem(item, sourceName, typedByUser)) name = displayName;
    }
    if (!folder.IsWritable()) folder = GetMoviesFolder();

    const std::string folderPath = folder.GetPOSIXPath();
    const size_t room = kMaxNameLength - extension.GetUTF8CString().size();
    const TFSSpec output = folder.Child(name.ToFileName(room, folderPath.c_str()) + extension);
    const bool mayReplace = item.ShouldReplaceOutput() && !output.IsFolder() &&
                            std::none_of(sources.begin(), sources.end(),
                                         [&](const TFSSpec& source) { return IsSameFile(source, output); });
    return mayReplace ? output : output.MakeUniqueName();
}
