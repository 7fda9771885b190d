#include "media/discs/DiscFolders.h"

#include "core/ASCII.h"
#include "media/discs/BluRayTables.h"
#include "media/discs/DiscTitles.h"
#include "media/sources/SourceScanner.h"
#include "platform/base/Files.h"

#include <algorithm>
#include <cctype>
#include <functional>
#include <set>

namespace {

std::vector<TFSSpec> ListFiles(const TFSSpec& folder,
                               const std::function<bool(const std::string&)>& isWanted) {
    std::vector<std::string> names;
    platform::ListFolder(folder.GetPOSIXPath(), names);
    std::vector<TFSSpec> files;
    for (const std::string& name : names)
        if (name[0] != '.' && isWanted(UpperCase(name)))
            files.push_back(folder.Child(std::string_view(name)));
    std::sort(files.begin(), files.end(), [](const TFSSpec& a, const TFSSpec& b) {
        return UpperCase(a.GetNameBytes()) < UpperCase(b.GetNameBytes());
    });
    return files;
}

std::vector<TFSSpec> ListDVDVideo(const TFSSpec& folder) {
    return ListFiles(folder, [](const std::string& name) {
        return DVDTitleSetFromVOBName(TCFString(name)) > 0 && name[7] == '1';
    });
}

std::vector<TFSSpec> ListHDDVD(const TFSSpec& folder) {
    std::set<int32_t> sets;
    std::vector<TFSSpec> files = ListFiles(
        folder, [](const std::string& name) { return HDDVDTitleSetFromEVOName(TCFString(name)) > 0; });
    std::erase_if(files, [&](const TFSSpec& file) {
        return !sets.insert(HDDVDTitleSetFromEVOName(file.GetName())).second;
    });
    return files;
}

std::vector<TFSSpec> ListVideoCD(const TFSSpec& folder) {
    return ListFiles(folder, [](const std::string& name) {
        return name.ends_with(".DAT") || (name.starts_with("AVSEQ") && name.ends_with(".MPG"));
    });
}

/// The clips, those of the titles first.
std::vector<TFSSpec> ListBluRay(const TFSSpec& folder) {
    std::vector<TFSSpec> clips = ListFiles(FindChild(folder, "STREAM"), [](const std::string& name) {
        return name.ends_with(".M2TS") || name.ends_with(".MTS") || name.ends_with(".TS");
    });
    std::map<std::string, size_t> places;
    for (const std::string& name : ReadTitleClips(folder)) places.try_emplace(name, places.size());
    std::ranges::stable_sort(clips, {}, [&](const TFSSpec& clip) {
        const std::string name = UpperCase(clip.GetNameBytes());
        const auto place = places.find(name.substr(0, name.find('.')));
        return place == places.end() ? places.size() : place->second;
    });
    return clips;
}

struct Structure {
    const char* folder;
    std::vector<TFSSpec> (*list)(const TFSSpec& folder);
};
constexpr Structure kStructures[] = {
    {"VIDEO_TS", ListDVDVideo}, {"HVDVD_TS", ListHDDVD}, {"BDMV", ListBluRay},
    {"MPEGAV", ListVideoCD},    {"MPEG2", ListVideoCD},
};

/// A person's own folder: its movies must not vanish behind a disc's folder that lies among them.
bool HoldsMovies(const TFSSpec& folder) {
    return !ListFiles(folder, [&](const std::string& name) {
                return IsMovieFileName(folder.Child(std::string_view(name)));
            }).empty();
}

}  // namespace

TFSSpec FindChild(const TFSSpec& folder, std::string_view name) {
    if (!folder.IsValid()) return {};
    if (const TFSSpec exact = folder.Child(name); exact.Exists()) return exact;
    std::vector<std::string> names;
    platform::ListFolder(folder.GetPOSIXPath(), names);
    const std::string wanted = UpperCase(std::string(name));
    for (const std::string& other : names)
        if (UpperCase(other) == wanted) return folder.Child(std::string_view(other));
    return {};
}

std::vector<TFSSpec> ListDiscTitleFiles(const TFSSpec& folder) {
    if (!folder.IsFolder()) return {};
    for (const Structure& structure : kStructures) {
        const bool isStructure = UpperCase(folder.GetNameBytes()) == structure.folder;
        const TFSSpec inside = isStructure ? folder : FindChild(folder, structure.folder);
        if (!inside.IsFolder() || (!isStructure && HoldsMovies(folder))) continue;
        if (std::vector<TFSSpec> files = structure.list(inside); !files.empty()) return files;
    }
    return {};
}

std::map<int32_t, int32_t> ReadClipLanguages(const TFSSpec& clip) {
    TFSSpec streams, disc;
    if (!clip.TryGetParentFSRef(streams) || UpperCase(streams.GetNameBytes()) != "STREAM" ||
        !streams.TryGetParentFSRef(disc))
        return {};
    const std::string name = clip.GetNameBytes().substr(0, clip.GetNameBytes().rfind('.'));
    const TFSSpec folder = FindChild(disc, "CLIPINF");
    TFSSpec information = FindChild(folder, name + ".CLPI");
    if (!information.IsValid()) information = FindChild(folder, name + ".CPI");
    return information.IsValid() ? ReadClipInformation(information) : std::map<int32_t, int32_t>();
}
