// The tables of Blu-ray discs and AVCHD cards: which playlists are titles, the clips they play, the clips'
// streams.
#pragma once

#include "core/files/TFSSpec.h"

#include <map>
#include <string>
#include <vector>

struct PlayItem {
    std::string clip;      // "00012"
    int64_t duration = 0;  // of what is played of it, in 90 kHz ticks; 0 unknown
};
/// What each playlist of a BDMV folder plays: first the titles in their order, then the other playlists. A
/// clip may come several times.
std::vector<std::vector<PlayItem>> ReadPlaylists(const TFSSpec& bdmvFolder);

struct ClipInformation {
    std::map<int32_t, int32_t> languages;  // by PID
    int64_t packetCount = 0;               // of the clip's file; 0 unknown
};
ClipInformation ReadClipInformation(const TFSSpec& file);
