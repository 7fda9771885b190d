// The person's media library, where one was brought along: an iTunes library file in the Music folder names
// the folder that holds its media. Places that aren't there are invalid locations.
#pragma once

#include "core/files/TFSSpec.h"

#include <vector>

TFSSpec GetITunesLibraryFile();
TFSSpec GetITunesMusicFolder();
/// For an MP4 media kind; without a library the person's Movies folder.
TFSSpec GetITunesMediaFolder(int32_t mediaKind, bool create);
TFSSpec GetITunesMoviesFolder(bool create);

/// The folder that the library's program watches.
TFSSpec GetITunesAutoAddFolder();
/// Moves the files there; kErrNotFound without that folder.
[[nodiscard]] OSStatus AddFilesToITunes(const std::vector<TFSSpec>& files);
