// What cameras' cards and recorders' discs hold beside their clips: tables, previews, audio.
#pragma once

#include "core/files/TFSSpec.h"

#include <vector>

/// The clips that the tables in this folder name, whether they are there or not: an XDCAM card's
/// "MEDIAPRO.XML", or the tables in a P2 card's "CONTENTS" and in a "BDAV". Empty for other folders.
std::vector<TFSSpec> ReadClipTables(const TFSSpec& folder);

/// The files in this folder only accompany the clips in the one beside it: small previews, or their audio.
bool AccompaniesClips(const TFSSpec& folder);

/// The small preview that an action camera or a drone writes beside each clip.
bool IsClipPreview(const TFSSpec& file);

/// The files that hold the audio of a P2 card's clip, one for each channel; empty for other files.
std::vector<TFSSpec> ListSeparateAudio(const TFSSpec& clip);
