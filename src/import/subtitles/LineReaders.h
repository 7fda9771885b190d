// Subtitle files made of lines: SubRip, and the three kinds of text that ".sub" may stand for.
#pragma once

#include "core/files/TFSSpec.h"
#include "import/subtitles/SubtitleCueList.h"

// These take what LoadTextLines gives.

/// Milliseconds. False when the text ends within a cue's times.
bool ReadSRTFile(std::string_view text, SubtitleCueList& cues);
void ReadSubViewerFile(std::string_view text, SubtitleCueList& cues);  // hundredths of a second
void ReadMPSubFile(std::string_view text, SubtitleCueList& cues);      // milliseconds
/// Frames. Any other line ends the texts; false when more of them follow it.
bool ReadMicroDVDFile(std::string_view text, SubtitleCueList& cues);

// By the first 4 KB; the pictures of a VobSub pair are none of them.
bool IsSubViewerFile(const TFSSpec& file);
bool IsMicroDVDFile(const TFSSpec& file);
bool IsMPSubFile(const TFSSpec& file);
