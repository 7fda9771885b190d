// What cameras' cards and recorders' discs hold beside their clips: tables, previews, audio.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"

#include <vector>

/// The clips that the tables in this folder name, whether they are there or not: an XDCAM card's
/// "MEDIAPRO.XML", or the tables in a P2 card's "CONTENTS" and in a "BDAV". Empty for other folders.
std::vector<TFSSpec> ReadClipTables(const TFSSpec& folder);

/// The files in this folder only accompany the clips in the one beside it: small previews, or their audio.
bool AccompaniesClips(const TFSSpec& folder);

/// The small preview that an action camera or a drone writes beside each clip.
bool IsClipPreview(const TFSSpec& file);

/// A P2 card's clip has its audio in other files, one for each channel.
struct SeparateAudio {
    std::vector<TFSSpec> files;
    TCFString missingFile;  // the first channel's name, when the card says that it should be there
};
/// Empty for other files.
SeparateAudio FindSeparateAudio(const TFSSpec& clip);
