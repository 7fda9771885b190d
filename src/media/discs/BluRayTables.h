// The tables of Blu-ray discs and AVCHD cards: which playlists are titles, the clips they play, the clips'
// streams.
#pragma once

#include "core/files/TFSSpec.h"

#include <map>
#include <string>
#include <vector>

/// What each playlist of a BDMV folder plays, as the names of clips ("00012"): first the titles in their
/// order, then the other playlists. A clip may come several times.
std::vector<std::vector<std::string>> ReadPlaylists(const TFSSpec& bdmvFolder);

struct ClipInformation {
    std::map<int32_t, int32_t> languages;  // by PID
    int64_t packetCount = 0;               // of the clip's file; 0 unknown
};
ClipInformation ReadClipInformation(const TFSSpec& file);
