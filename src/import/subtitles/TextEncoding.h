// Subtitle files come in every encoding that there ever was, and none says which.
#pragma once

#include "core/files/TFSSpec.h"

#include <string>

struct TextFile {
    std::string text;        // UTF-8
    bool isDamaged = false;  // it can't be read, or bytes are missing in it
    bool breaksOff = false;  // in the middle of a sentence, as few whole files do
};

/// The whole file, its encoding guessed; the raw bytes when nothing fits. Empty for a file that can't be read
/// or is larger than any with subtitles. A byte-order mark stays in front.
TextFile LoadTextFileAsUTF8(const TFSSpec& file);

/// The same without the mark and with "\n" at the end of every line, the last one too.
TextFile LoadTextLines(const TFSSpec& file);
