#include "media/discs/BluRayTables.h"

#include "core/ASCII.h"
#include "core/ByteReader.h"
#include "media/discs/DiscFolders.h"
#include "platform/base/Files.h"

#include <algorithm>
#include <cctype>
#include <cstdio>

namespace {

constexpr size_t kMaxTableSize = 16 << 20;

/// The whole file when it begins with the magic.
std::vector<uint8_t> ReadTable(const TFSSpec& file, const char (&magic)[5]) {
    std::vector<uint8_t> bytes;
    if (file.IsValid()) platform::ReadWholeFile(file.GetPOSIXPath(), bytes, kMaxTableSize);
    if (bytes.size() < 40 || ByteReader(bytes).BE32() != FourCC(magic)) return {};
    return bytes;
}

std::vector<PlayItem> ReadPlaylist(const TFSSpec& file) {
    const std::vector<uint8_t> bytes = ReadTable(file, "MPLS");
    ByteReader in(bytes);
    in.Skip(8);          // type_indicator, version_number
    in.Seek(in.BE32());  // PlayList_start_address
    in.Skip(6);          // length, reserved
    const unsigned playItemCount = in.BE16();
    in.Skip(2);  // number_of_SubPaths
    std::vector<PlayItem> items;
    for (unsigned i = 0; i < playItemCount && in.IsGood(); ++i) {
        ByteReader item = in.Take(in.BE16());
        const std::string_view clipName = item.Text(5);
        if (item.BE32() != FourCC("M2TS") || !std::ranges::all_of(clipName, IsDigit)) continue;
        item.Skip(3);                                               // flags, ref_to_STC_id
        const int64_t inTime = item.BE32(), outTime = item.BE32();  // 45 kHz
        items.push_back({std::string(clipName), std::max<int64_t>(outTime - inTime, 0) * 2});
    }
    return items;
}

/// The number of the playlist that a movie object plays first; -1 for none.
int32_t FindPlayedPlaylist(ByteReader commands) {
    while (commands.GetLeft() > 0) {
        const uint8_t operation = commands.U8(), options = commands.U8();
        commands.Skip(2);
        const uint32_t destination = commands.BE32();
        commands.Skip(4);  // source
        const int group = operation >> 3 & 3, subgroup = operation & 7;
        const bool isPlay = group == 0 && subgroup == 2 && (options & 15) <= 2, isNumber = options & 0x80;
        if (isPlay && isNumber) return int32_t(destination & 0xFFFF);
    }
    return -1;
}

std::vector<int32_t> ReadPlayedPlaylists(const TFSSpec& file) {
    const std::vector<uint8_t> bytes = ReadTable(file, "MOBJ");
    ByteReader in(bytes);
    in.Seek(48);  // behind the file's header, length, reserved
    const unsigned objectCount = in.BE16();
    std::vector<int32_t> playlists;
    for (unsigned i = 0; i < objectCount && in.IsGood(); ++i) {
        in.Skip(2);  // flags
        playlists.push_back(FindPlayedPlaylist(in.Take(in.BE16() * 12u)));
    }
    return playlists;
}

/// The movie objects of the titles, in their order.
std::vector<uint32_t> ReadTitleObjects(const TFSSpec& file) {
    const std::vector<uint8_t> bytes = ReadTable(file, "INDX");
    ByteReader in(bytes);
    in.Skip(8);            // type_indicator, version_number
    in.Seek(in.BE32());    // Indexes_start_address
    in.Skip(4 + 12 + 12);  // length, first playback, top menu
    const unsigned titleCount = in.BE16();
    std::vector<uint32_t> objects;
    for (unsigned i = 0; i < titleCount && in.IsGood(); ++i) {
        ByteReader title = in.Take(12);
        const bool isMovieObject = title.U8() >> 6 == 1;  // else a program plays it
        title.Skip(5);                                    // reserved, playback type
        if (isMovieObject) objects.push_back(title.BE16());
    }
    return objects;
}

/// Three small letters out of a stream's coding information; 0 for none.
int32_t ReadStreamLanguage(ByteReader in) {
    const uint8_t coding = in.U8();
    const bool isVideo = coding == 0x01 || coding == 0x02 || coding == 0x1B || coding == 0xEA;
    const bool isGraphics = coding == 0x90 || coding == 0x91;
    if (isVideo) return 0;
    if (!isGraphics) in.Skip(1);  // the audio's format and rate, or the text's character code
    int32_t language = 0;
    for (const uint8_t letter : in.Bytes(3)) {
        if (!std::isalpha(letter)) return 0;
        language = language << 8 | std::tolower(letter);
    }
    return language;
}

TFSSpec FindEither(const TFSSpec& folder, const char* name, const char* shortName) {
    const TFSSpec file = FindChild(folder, name);
    return file.IsValid() ? file : FindChild(folder, shortName);
}

}  // namespace

std::vector<std::vector<PlayItem>> ReadPlaylists(const TFSSpec& bdmvFolder) {
    const TFSSpec folder = FindChild(bdmvFolder, "PLAYLIST");
    std::vector<std::string> names;
    if (folder.IsValid()) platform::ListFolder(folder.GetPOSIXPath(), names);

    // Titles first, then all others by their numbers. Each is read once, however many titles play it.
    const std::vector<int32_t> played =
        ReadPlayedPlaylists(FindEither(bdmvFolder, "MovieObject.bdmv", "MOVIEOBJ.BDM"));
    auto others = names.begin();
    for (const uint32_t object : ReadTitleObjects(FindEither(bdmvFolder, "index.bdmv", "INDEX.BDM"))) {
        if (object >= played.size() || played[object] < 0) continue;
        char number[16];
        std::snprintf(number, sizeof number, "%05d.", played[object]);
        others = std::stable_partition(others, names.end(),
                                       [&](const std::string& name) { return name.starts_with(number); });
    }

    std::vector<std::vector<PlayItem>> playlists;
    for (const std::string& name : names)
        playlists.push_back(ReadPlaylist(folder.Child(std::string_view(name))));
    return playlists;
}

ClipInformation ReadClipInformation(const TFSSpec& file) {
    const std::vector<uint8_t> bytes = ReadTable(file, "HDMV");
    ClipInformation clip;
    ByteReader in(bytes);
    in.Seek(56);  // in ClipInfo: number_of_source_packets
    clip.packetCount = in.BE32();
    in.Seek(12);         // behind type_indicator, version_number, SequenceInfo_start_address
    in.Seek(in.BE32());  // ProgramInfo_start_address
    in.Skip(5);          // length, reserved
    const unsigned programCount = in.U8();
    for (unsigned program = 0; program < programCount; ++program) {
        in.Skip(6);  // SPN_program_sequence_start, program_map_PID
        const unsigned streamCount = in.U8();
        in.Skip(1);  // number_of_groups
        for (unsigned stream = 0; stream < streamCount; ++stream) {
            const int32_t pid = in.BE16();
            if (const int32_t language = ReadStreamLanguage(in.Take(in.U8()))) clip.languages[pid] = language;
        }
    }
    return clip;
}
