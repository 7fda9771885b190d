// The title files of discs and camera cards, by their folder structures.
#pragma once

#include "media/discs/BluRayTables.h"

#include <vector>

/// The files that hold the titles of a disc: given its root (a card's "AVCHD" is one, too) or its structure
/// folder ("VIDEO_TS", "HVDVD_TS", "BDMV", "MPEGAV", "MPEG2"). Empty for other folders.
std::vector<TFSSpec> ListDiscTitleFiles(const TFSSpec& folder);

/// The item of a folder whose name is the same but for the letter case; invalid when there is none.
TFSSpec FindChild(const TFSSpec& folder, std::string_view name);

/// What stands beside the clip of a Blu-ray disc or AVCHD card; nothing for other files.
ClipInformation FindClipInformation(const TFSSpec& clip);
