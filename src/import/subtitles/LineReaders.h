// Subtitle files made of lines: SubRip, and the three kinds of text that ".sub" may stand for.
#pragma once

#include "core/files/TFSSpec.h"
#include "import/subtitles/SubtitleCueList.h"

void ReadSRTFile(const TFSSpec& file, SubtitleCueList& cues);        // milliseconds
void ReadSubViewerFile(const TFSSpec& file, SubtitleCueList& cues);  // hundredths of a second
void ReadMicroDVDFile(const TFSSpec& file, SubtitleCueList& cues);   // frames
void ReadMPSubFile(const TFSSpec& file, SubtitleCueList& cues);      // milliseconds

// By the first 4 KB; the pictures of a VobSub pair are none of them.
bool IsSubViewerFile(const TFSSpec& file);
bool IsMicroDVDFile(const TFSSpec& file);
bool IsMPSubFile(const TFSSpec& file);
