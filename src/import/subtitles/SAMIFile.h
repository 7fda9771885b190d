// SAMI files: HTML-like, with paragraphs in several languages.
#pragma once

#include "import/subtitles/SubtitleCueList.h"

#include <span>

/// Of what LoadTextLines gives. Fills one list for each language in the order in which they appear, in
/// milliseconds; more languages than lists are left out.
void ReadSAMIFile(const std::string& lines, std::span<SubtitleCueList> streams);
