#include "media/discs/DiscFolders.h"

#include "core/ASCII.h"
#include "core/ByteReader.h"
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

/// The first part that is there of each title set.
std::vector<TFSSpec> ListTitleSets(const TFSSpec& folder, int32_t (*getSet)(const TCFString&)) {
    std::set<int32_t> sets;
    std::vector<TFSSpec> files =
        ListFiles(folder, [&](const std::string& name) { return getSet(TCFString(name)) > 0; });
    std::erase_if(files, [&](const TFSSpec& file) { return !sets.insert(getSet(file.GetName())).second; });
    return files;
}

std::vector<TFSSpec> ListDVDVideo(const TFSSpec& folder) {
    return ListTitleSets(folder, DVDTitleSetFromVOBName);
}

std::vector<TFSSpec> ListHDDVD(const TFSSpec& folder) {
    return ListTitleSets(folder, [](const TCFString& name) { return HDDVDTitleSetFromEVOName(name); });
}

/// The numbers of the tracks that the entries of a Video CD lie in, as the tracks' files have them: "01".
std::set<std::string> ReadVideoCDTracks(const TFSSpec& disc) {
    constexpr size_t kMaxTableSize = 2048;
    TFSSpec table = FindChild(FindChild(disc, "VCD"), "ENTRIES.VCD");
    if (!table.IsValid()) table = FindChild(FindChild(disc, "SVCD"), "ENTRIES.SVD");
    std::vector<uint8_t> bytes;
    if (table.IsValid()) platform::ReadWholeFile(table.GetPOSIXPath(), bytes, kMaxTableSize);
    ByteReader in(bytes);
    if (!in.Text(8).starts_with("ENTRY")) return {};
    in.Skip(2);  // version, profile
    std::set<std::string> tracks;
    for (unsigned entriesLeft = in.BE16(); entriesLeft > 0 && in.IsGood(); --entriesLeft) {
        const int coded = in.U8();                               // decimal digits
        const int track = (coded >> 4) * 10 + (coded & 15) - 1;  // the first one holds the tables
        in.Skip(3);                                              // the entry's place
        if (track > 0 && track < 99) tracks.insert({char('0' + track / 10), char('0' + track % 10)});
    }
    return tracks;
}

/// The tracks ("AVSEQ01.DAT"). With them come those that the disc's table names and that are gone: the person
/// has to hear of it.
std::vector<TFSSpec> ListVideoCD(const TFSSpec& folder) {
    std::vector<TFSSpec> files = ListFiles(folder, [](const std::string& name) {
        return name.ends_with(".DAT") || (name.starts_with("AVSEQ") && name.ends_with(".MPG"));
    });
    TFSSpec disc;
    if (files.empty() || !folder.TryGetParentFSRef(disc)) return files;
    std::set<std::string> missing = ReadVideoCDTracks(disc);
    for (const TFSSpec& file : files) {
        const std::string name = file.GetNameBytes().substr(0, file.GetNameBytes().rfind('.'));
        const bool isTrack = name.size() > 2 && missing.erase(name.substr(name.size() - 2)) > 0;
        if (!isTrack) return files;  // a person gave them other names
    }
    std::string name = files[0].GetNameBytes();
    for (const std::string& number : missing)
        files.push_back(folder.Child(name.replace(name.rfind('.') - 2, 2, number)));
    return files;
}

/// The clips, those of the titles first. With them come those that are gone from a title of which others are
/// there: the person has to hear of it. (Of a camera's card clips are deleted one by one.)
std::vector<TFSSpec> ListBluRay(const TFSSpec& folder) {
    const TFSSpec streams = FindChild(folder, "STREAM");
    std::vector<TFSSpec> clips = ListFiles(streams, [](const std::string& name) {
        return name.ends_with(".M2TS") || name.ends_with(".MTS") || name.ends_with(".TS");
    });
    const auto nameOf = [](const TFSSpec& clip) {
        const std::string name = UpperCase(clip.GetNameBytes());
        return name.substr(0, name.find('.'));
    };
    std::set<std::string> known;
    for (const TFSSpec& clip : clips) known.insert(nameOf(clip));
    const bool isDisc = !clips.empty() && clips[0].GetName().EndsWithNoCase(".m2ts");
    std::map<std::string, size_t> places;
    for (const std::vector<std::string>& playlist : ReadPlaylists(folder)) {
        for (const std::string& name : playlist) places.try_emplace(name, places.size());
        const auto isKnown = [&](const std::string& name) { return known.contains(name); };
        const auto missing = std::ranges::find_if_not(playlist, isKnown);
        if (!isDisc || missing == playlist.end() || std::ranges::none_of(playlist, isKnown)) continue;
        clips.push_back(streams.Child(*missing + ".m2ts"));
        known.insert(*missing);
    }
    std::ranges::stable_sort(clips, {}, [&](const TFSSpec& clip) {
        const auto place = places.find(nameOf(clip));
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

ClipInformation FindClipInformation(const TFSSpec& clip) {
    TFSSpec streams, disc;
    if (!clip.TryGetParentFSRef(streams) || UpperCase(streams.GetNameBytes()) != "STREAM" ||
        !streams.TryGetParentFSRef(disc))
        return {};
    const std::string name = clip.GetNameBytes().substr(0, clip.GetNameBytes().rfind('.'));
    const TFSSpec folder = FindChild(disc, "CLIPINF");
    TFSSpec information = FindChild(folder, name + ".CLPI");
    if (!information.IsValid()) information = FindChild(folder, name + ".CPI");
    return information.IsValid() ? ReadClipInformation(information) : ClipInformation();
}
