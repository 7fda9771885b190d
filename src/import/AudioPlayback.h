// Plays the audio of a file, for windows that have one.
#pragma once

#include "core/files/TFSSpec.h"

/// Returns when all was heard, or at once; a second audio that plays on its own ends the first. Main thread.
/// The file's error; a caller that waits gets kErrNotFound also where there is nothing to play on.
OSStatus PlayMovieFile(const TFSSpec& file, bool asynchronous);
