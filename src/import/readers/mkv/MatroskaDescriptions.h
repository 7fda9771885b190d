// Sample descriptions for the streams of Matroska files.
#pragma once

#include "import/readers/ImporterMovieInfo.h"
#include "import/readers/mkv/MatroskaSyntax.h"

/// Whether whoever uses the description gets the frames as they lie in the file, and has to unpack them.
enum class MatroskaPacking { kInFile, kUndone };

std::vector<uint8_t> MakeMatroskaImageDescription(const ImporterVideoInfo& info,
                                                  const MatroskaTrackEntry& track,
                                                  MatroskaPacking packing = MatroskaPacking::kInFile);
std::vector<uint8_t> MakeMatroskaSoundDescription(const ImporterAudioInfo& info,
                                                  const MatroskaTrackEntry& track);
/// Of subtitles that are pictures, over a movie of that size.
std::vector<uint8_t> MakeMatroskaSubtitleDescription(const ImporterSubtitleInfo& info,
                                                     const MatroskaTrackEntry& track, int movieWidth,
                                                     int movieHeight);
