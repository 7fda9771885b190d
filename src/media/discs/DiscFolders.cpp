#include "media/discs/DiscFolders.h"

#include "core/ASCII.h"
#include "core/ByteReader.h"
#include "media/discs/DVDTitleSet.h"
#include "media/discs/DiscTitles.h"
#include "media/sources/CameraVolumeDiscover.h"
#include "media/sources/SourceNames.h"
#include "media/sources/SourceScanner.h"
#include "platform/base/Files.h"

#include <algorithm>
#include <cctype>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <utility>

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
    std::map<int32_t, TFSSpec> sets;
    for (const TFSSpec& file :
         ListFiles(folder, [&](const std::string& name) { return getSet(TCFString(name)) > 0; })) {
        const auto [set, isNew] = sets.try_emplace(getSet(file.GetName()), file);
        if (!isNew && set->second.GetForkSize() == 0 && file.GetForkSize() > 0) set->second = file;
    }
    std::vector<TFSSpec> files;
    for (const auto& [number, file] : sets) files.push_back(file);
    return files;
}

/// Whether a title set's tables name a film, or only what people don't miss.
bool HasFilm(const TFSSpec& vobFile) {
    const std::optional<DVDTitleSet> set = DVDTitleSet::Read(vobFile);
    return set && std::ranges::any_of(set->titles, [](const DVDTitleSet::Title& title) {
               int64_t duration = 0;
               for (const DVDTitleSet::Piece& piece : title.pieces) duration += piece.duration;
               return duration >= kShortestDiscTitle;
           });
}

/// With the title sets come those of whose films only the tables are left: the person has to hear of it.
std::vector<TFSSpec> ListDVDVideo(const TFSSpec& folder) {
    std::vector<TFSSpec> files = ListTitleSets(folder, DVDTitleSetFromVOBName);
    const auto isTables = [](const std::string& name) {
        return name.starts_with("VTS_") && name.ends_with("_0.IFO");
    };
    for (const TFSSpec& tables : ListFiles(folder, isTables)) {
        std::string name = tables.GetNameBytes();
        name.replace(name.size() - 5, 5, name.ends_with("ifo") ? "1.vob" : "1.VOB");
        const TFSSpec film = folder.Child(std::string_view(name));
        const int32_t number = DVDTitleSetFromVOBName(film.GetName());
        const auto isOfSet = [&](const TFSSpec& file) {
            return DVDTitleSetFromVOBName(file.GetName()) == number;
        };
        if (number > 0 && std::ranges::none_of(files, isOfSet) && HasFilm(film)) files.push_back(film);
    }
    return files;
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

/// Cameras' cards are laid out like discs, but each clip is a film of its own, and they are deleted one by
/// one.
bool IsCameraCard(const TFSSpec& bdmvFolder) {
    return UpperCase(bdmvFolder.GetParentFSRef().GetNameBytes()) == "AVCHD" || IsOnCameraVolume(bdmvFolder);
}

std::string GetClipName(const TFSSpec& clip) {
    const std::string name = UpperCase(clip.GetNameBytes());
    return name.substr(0, name.find('.'));
}

using Playlist = std::vector<PlayItem>;

std::set<std::string> GetClips(const Playlist& title) {
    std::set<std::string> clips;
    for (const PlayItem& item : title) clips.insert(item.clip);
    return clips;
}

/// Of each list's clips those that are there, each once. Of those that are gone one stays: the person has to
/// hear of it.
std::vector<Playlist> ReadTitles(const TFSSpec& bdmvFolder, const std::set<std::string>& present) {
    std::vector<Playlist> titles;
    for (const Playlist& playlist : ReadPlaylists(bdmvFolder)) {
        Playlist title;
        std::set<std::string> known;
        bool lacksOne = false;
        for (const PlayItem& item : playlist) {
            const bool isPresent = present.contains(item.clip);
            if (!known.insert(item.clip).second || (!isPresent && std::exchange(lacksOne, true))) continue;
            title.push_back(item);
        }
        if (title.size() > size_t(lacksOne)) titles.push_back(std::move(title));
    }
    return titles;
}

/// Takes out the lists that play the same clips as one before, and those of which others show everything.
void KeepFilms(std::vector<Playlist>& titles) {
    std::set<std::set<std::string>> sets;
    std::erase_if(titles, [&](const Playlist& title) { return !sets.insert(GetClips(title)).second; });

    // Clips are converted whole. Here they lie one behind the other, as if in one file.
    std::map<std::string, CFileRange> clips;
    for (const Playlist& title : titles)
        for (const PlayItem& item : title)
            clips[item.clip].duration = std::max(clips[item.clip].duration, item.duration);
    int64_t end = 0;
    for (auto& [name, clip] : clips) {
        if (clip.duration == 0) clip.duration = kShortestDiscTitle;  // unknown
        clip.length = clip.duration;
        clip.offset = std::exchange(end, end + clip.length);
    }
    std::vector<CFileRangeList> ranges;
    for (const Playlist& title : titles) {
        ranges.emplace_back();
        for (const PlayItem& item : title) ranges.back().push_back(clips[item.clip]);
    }
    const std::vector<bool> areFilms = FindFilms(ranges);
    auto isFilm = areFilms.begin();
    std::erase_if(titles, [&](const Playlist&) { return !*isFilm++; });
}

std::vector<TFSSpec> ListClips(const TFSSpec& streams) {
    return ListFiles(streams, [](const std::string& name) {
        return name.ends_with(".M2TS") || name.ends_with(".MTS") || name.ends_with(".TS");
    });
}

/// The clips of a card in the order of its lists; of a disc those that its films begin with.
std::vector<TFSSpec> ListBluRay(const TFSSpec& folder) {
    std::vector<TFSSpec> clips = ListClips(FindChild(folder, "STREAM"));
    if (clips.empty()) return clips;
    if (IsBluRayClip(clips[0])) {
        std::vector<TFSSpec> beginnings;
        for (const std::vector<TFSSpec>& film : ListBluRayFilms(clips[0]))
            if (!std::ranges::count(beginnings, film[0])) beginnings.push_back(film[0]);
        return beginnings;
    }
    std::map<std::string, size_t> places;
    for (const Playlist& playlist : ReadPlaylists(folder))
        for (const PlayItem& item : playlist) places.try_emplace(item.clip, places.size());
    std::ranges::stable_sort(clips, {}, [&](const TFSSpec& clip) {
        const auto place = places.find(GetClipName(clip));
        return place == places.end() ? places.size() : place->second;
    });
    return clips;
}

/// The tables of a DVD's title set stand for that alone, all others for the disc.
std::vector<TFSSpec> ListByTables(const TFSSpec& tables) {
    const TFSSpec folder = tables.GetParentFSRef();
    const std::string name = UpperCase(tables.GetNameBytes());
    if (!name.starts_with('V')) return ListBluRay(folder);
    const std::string set = name.substr(0, name.starts_with("VTS_") ? 7 : 0);  // "VTS_01_"
    std::vector<TFSSpec> files = ListDVDVideo(folder);
    std::erase_if(files,
                  [&](const TFSSpec& file) { return !UpperCase(file.GetNameBytes()).starts_with(set); });
    return files;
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

std::vector<TFSSpec> ListDiscTitleFiles(const TFSSpec& disc) {
    if (!disc.IsFolder())
        return IsDiscTablesName(disc.GetName()) ? ListByTables(disc) : std::vector<TFSSpec>();
    for (const Structure& structure : kStructures) {
        const bool isStructure = UpperCase(disc.GetNameBytes()) == structure.folder;
        const TFSSpec inside = isStructure ? disc : FindChild(disc, structure.folder);
        if (!inside.IsFolder() || (!isStructure && HoldsMovies(disc))) continue;
        if (std::vector<TFSSpec> files = structure.list(inside); !files.empty()) return files;
    }
    return {};
}

TFSSpec GetDiscFolder(const TFSSpec& folder) {
    const std::string name = UpperCase(folder.GetNameBytes());
    TFSSpec above;
    if (!folder.TryGetParentFSRef(above)) return folder;
    if (name == "STREAM" && UpperCase(above.GetNameBytes()) == "BDMV") return GetDiscFolder(above);
    return name == "VIDEO_TS" || name == "HVDVD_TS" || name == "BDMV" ? above : folder;
}

bool IsBluRayClip(const TFSSpec& clip) {
    TFSSpec streams, disc;
    return clip.GetName().EndsWithNoCase(".m2ts") && clip.TryGetParentFSRef(streams) &&
           UpperCase(streams.GetNameBytes()) == "STREAM" && streams.TryGetParentFSRef(disc) &&
           UpperCase(disc.GetNameBytes()) == "BDMV" && !IsCameraCard(disc);
}

std::vector<std::vector<TFSSpec>> ListBluRayFilms(const TFSSpec& clip) {
    const TFSSpec streams = clip.GetParentFSRef();
    std::map<std::string, TFSSpec> clips;
    std::set<std::string> present;
    for (const TFSSpec& each : ListClips(streams)) {
        clips.emplace(GetClipName(each), each);
        present.insert(GetClipName(each));
    }
    std::vector<Playlist> titles = ReadTitles(streams.GetParentFSRef(), present);
    KeepFilms(titles);
    std::vector<std::vector<TFSSpec>> films;
    for (const Playlist& title : titles) {
        std::vector<TFSSpec>& film = films.emplace_back();
        for (const PlayItem& item : title) {
            const auto file = clips.find(item.clip);
            film.push_back(file != clips.end() ? file->second : streams.Child(item.clip + ".m2ts"));
        }
    }
    for (const Playlist& title : titles)
        for (const PlayItem& item : title) clips.erase(item.clip);
    for (const auto& [name, file] : clips) films.push_back({file});
    return films;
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
