// SAMI files: HTML-like, with paragraphs in several languages.
#pragma once

#include "core/files/TFSSpec.h"
#include "import/subtitles/SubtitleCueList.h"

#include <span>

/// Fills one list for each language in the order in which they appear, in milliseconds; more languages than
/// lists are left out.
void ReadSAMIFile(const TFSSpec& file, std::span<SubtitleCueList> streams);
