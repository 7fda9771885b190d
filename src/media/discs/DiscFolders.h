// The title files of discs and camera cards, by their folder structures.
#pragma once

#include "media/discs/BluRayTables.h"

#include <vector>

/// The files that hold the titles of a disc: given its root (a card's "AVCHD" is one, too) or its structure
/// folder ("VIDEO_TS", "HVDVD_TS", "BDMV", "MPEGAV", "MPEG2"), or one of its tables. Of title sets and of
/// a Blu-ray disc's films it's the first file. Empty for anything else.
std::vector<TFSSpec> ListDiscTitleFiles(const TFSSpec& disc);

/// What a person knows a disc by, given the folder of its titles: the one that holds "VIDEO_TS", "HVDVD_TS"
/// or "BDMV". Any other folder stays: titles may have been copied without those.
TFSSpec GetDiscFolder(const TFSSpec& folder);

/// The file is a clip of a Blu-ray disc. Cameras' cards are laid out in the same way, and aren't meant.
bool IsBluRayClip(const TFSSpec& clip);
/// The films of the disc that a clip belongs to: the clips that each title plays one after the other, then
/// each clip that none plays. A clip may be in several films.
std::vector<std::vector<TFSSpec>> ListBluRayFilms(const TFSSpec& clip);

/// The item of a folder whose name is the same but for the letter case; invalid when there is none.
TFSSpec FindChild(const TFSSpec& folder, std::string_view name);

/// What stands beside the clip of a Blu-ray disc or AVCHD card; nothing for other files.
ClipInformation FindClipInformation(const TFSSpec& clip);
