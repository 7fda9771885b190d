// The title files of discs and camera cards, by their folder structures.
#pragma once

#include "core/files/TFSSpec.h"

#include <map>
#include <vector>

/// The files that hold the titles of a disc: given its root (a card's "AVCHD" is one, too) or its structure
/// folder ("VIDEO_TS", "HVDVD_TS", "BDMV", "MPEGAV", "MPEG2"). Empty for other folders.
std::vector<TFSSpec> ListDiscTitleFiles(const TFSSpec& folder);

/// The item of a folder whose name is the same but for the letter case; invalid when there is none.
TFSSpec FindChild(const TFSSpec& folder, std::string_view name);

/// The languages of a Blu-ray or AVCHD clip's streams, by PID: three letters. They stand beside the clip.
std::map<int32_t, int32_t> ReadClipLanguages(const TFSSpec& clip);
