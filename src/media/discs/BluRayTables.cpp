#include "media/discs/BluRayTables.h"

#include "core/BitStream.h"
#include "media/discs/DiscFolders.h"
#include "platform/base/Files.h"

#include <algorithm>
#include <cctype>
#include <cstdio>

namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t kMaxTableSize = 16 << 20;

/// The whole file when it begins with the magic.
std::vector<uint8_t> ReadTable(const TFSSpec& file, const char (&magic)[5]) {
    std::vector<uint8_t> bytes;
    if (file.IsValid()) platform::ReadWholeFile(file.GetPOSIXPath(), bytes, kMaxTableSize);
    if (bytes.size() < 40 || GetBE32(bytes.data()) != FourCC(magic)) return {};
    return bytes;
}
Bytes From(Bytes bytes, size_t at) {
    return bytes.subspan(std::min(at, bytes.size()));
}

std::vector<std::string> ReadPlaylist(const TFSSpec& file) {
    const std::vector<uint8_t> bytes = ReadTable(file, "MPLS");
    if (bytes.empty()) return {};
    const Bytes list = From(bytes, GetBE32(&bytes[8]));
    std::vector<std::string> clips;
    if (list.size() < 10) return clips;
    Bytes item = list.subspan(10);
    for (int count = GetBE16(&list[6]); count > 0 && item.size() >= 11; --count) {
        if (GetBE32(&item[7]) == FourCC("M2TS")) clips.emplace_back(item.begin() + 2, item.begin() + 7);
        item = From(item, 2u + GetBE16(item.data()));
    }
    return clips;
}

/// The number of the playlist that a movie object plays first; -1 for none.
int32_t FindPlayedPlaylist(Bytes commands) {
    for (; commands.size() >= 12; commands = commands.subspan(12)) {
        const int group = commands[0] >> 3 & 3, subgroup = commands[0] & 7, option = commands[1] & 15;
        const bool isPlay = group == 0 && subgroup == 2 && option <= 2, isNumber = commands[1] & 0x80;
        if (isPlay && isNumber) return int32_t(GetBE32(&commands[4]) & 0xFFFF);
    }
    return -1;
}

std::vector<int32_t> ReadPlayedPlaylists(const TFSSpec& file) {
    const std::vector<uint8_t> bytes = ReadTable(file, "MOBJ");
    std::vector<int32_t> playlists;
    if (bytes.size() < 50) return playlists;
    Bytes object = Bytes(bytes).subspan(50);
    for (int count = GetBE16(&bytes[48]); count > 0 && object.size() >= 4; --count) {
        const size_t size = GetBE16(&object[2]) * size_t(12);
        const Bytes commands = object.subspan(4);
        playlists.push_back(FindPlayedPlaylist(commands.first(std::min(size, commands.size()))));
        object = From(commands, size);
    }
    return playlists;
}

/// The movie objects of the titles, in their order.
std::vector<uint32_t> ReadTitleObjects(const TFSSpec& file) {
    const std::vector<uint8_t> bytes = ReadTable(file, "INDX");
    if (bytes.empty()) return {};
    const Bytes indexes = From(bytes, GetBE32(&bytes[8]));
    std::vector<uint32_t> objects;
    constexpr size_t kTitles = 4 + 12 + 12;  // behind the length, the first playback and the top menu
    if (indexes.size() < kTitles + 2) return objects;
    Bytes title = indexes.subspan(kTitles + 2);
    for (int count = GetBE16(&indexes[kTitles]); count > 0 && title.size() >= 12;
         --count, title = title.subspan(12))
        if (title[0] >> 6 == 1) objects.push_back(GetBE16(&title[6]));  // else a program plays it
    return objects;
}

TFSSpec FindEither(const TFSSpec& folder, const char* name, const char* shortName) {
    const TFSSpec file = FindChild(folder, name);
    return file.IsValid() ? file : FindChild(folder, shortName);
}

}  // namespace

std::vector<std::string> ReadTitleClips(const TFSSpec& bdmvFolder) {
    const TFSSpec folder = FindChild(bdmvFolder, "PLAYLIST");
    std::vector<std::string> names;
    if (folder.IsValid()) platform::ListFolder(folder.GetPOSIXPath(), names);
    std::sort(names.begin(), names.end());

    // Titles first, then all others by their numbers.
    std::vector<std::string> ordered;
    const std::vector<int32_t> played =
        ReadPlayedPlaylists(FindEither(bdmvFolder, "MovieObject.bdmv", "MOVIEOBJ.BDM"));
    for (const uint32_t object : ReadTitleObjects(FindEither(bdmvFolder, "index.bdmv", "INDEX.BDM"))) {
        if (object >= played.size() || played[object] < 0) continue;
        char number[16];
        std::snprintf(number, sizeof number, "%05d.", played[object]);
        for (const std::string& name : names)
            if (name.starts_with(number)) ordered.push_back(name);
    }
    ordered.insert(ordered.end(), names.begin(), names.end());

    std::vector<std::string> clips;
    for (const std::string& name : ordered)
        for (const std::string& clip : ReadPlaylist(folder.Child(std::string_view(name))))
            if (std::find(clips.begin(), clips.end(), clip) == clips.end()) clips.push_back(clip);
    return clips;
}

std::map<int32_t, int32_t> ReadClipInformation(const TFSSpec& file) {
    const std::vector<uint8_t> bytes = ReadTable(file, "HDMV");
    std::map<int32_t, int32_t> languages;
    if (bytes.empty()) return languages;
    const Bytes programs = From(bytes, GetBE32(&bytes[12]));
    if (programs.size() < 6) return languages;
    Bytes program = programs.subspan(6);
    for (int count = programs[5]; count > 0 && program.size() >= 8; --count) {
        Bytes stream = program.subspan(8);
        for (int streams = program[6]; streams > 0 && stream.size() >= 8; --streams) {
            const uint8_t coding = stream[3];
            // Graphics name their language at once; audio and texts have one more byte in front.
            const Bytes letters = stream.subspan(coding == 0x90 || coding == 0x91 ? 4 : 5, 3);
            const bool isVideo = coding == 0x01 || coding == 0x02 || coding == 0x1B || coding == 0xEA;
            const bool areLetters =
                std::all_of(letters.begin(), letters.end(), [](uint8_t c) { return std::isalpha(c); });
            if (!isVideo && areLetters)
                languages[GetBE16(stream.data())] =
                    std::tolower(letters[0]) << 16 | std::tolower(letters[1]) << 8 | std::tolower(letters[2]);
            stream = From(stream, 3u + stream[2]);
        }
        program = stream;
    }
    return languages;
}
