// Subtitle files come in every encoding that there ever was, and none says which.
#pragma once

#include "core/files/TFSSpec.h"

#include <string>

/// The whole file as UTF-8, its encoding guessed; the raw bytes when nothing fits. Empty for a file that
/// can't be read, is empty or above 256 MB. A byte-order mark stays in front.
std::string LoadTextFileAsUTF8(const TFSSpec& file);

/// The same without the mark and with "\n" at the end of every line, the last one too.
std::string LoadTextLines(const TFSSpec& file);
