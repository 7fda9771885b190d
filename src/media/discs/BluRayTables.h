// The tables of Blu-ray discs and AVCHD cards: which playlists are titles, the clips they play, the clips'
// streams.
#pragma once

#include "core/files/TFSSpec.h"

#include <map>
#include <string>
#include <vector>

/// The names of the clips ("00012") that the titles of a BDMV folder play, in the order of the titles; then
/// those of the other playlists. A clip may come several times.
std::vector<std::string> ReadTitleClips(const TFSSpec& bdmvFolder);

/// A clip information file: languages by PID.
std::map<int32_t, int32_t> ReadClipInformation(const TFSSpec& file);
