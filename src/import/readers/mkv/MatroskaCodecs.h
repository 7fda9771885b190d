// What Matroska's codec names mean here.
#pragma once

#include "import/readers/ImporterMovieInfo.h"
#include "import/readers/mkv/MatroskaSyntax.h"

/// The track's codec code; 0 when it isn't known.
OSType MatroskaCodecOfTrack(const MatroskaTrackEntry& track);

/// A code that reads as the name of a video coding for which there is no codec code: 'VP9 ' for "V_VP9".
OSType NameUnknownMatroskaCodec(std::string_view codecID);

/// Subtitles that are texts, by their codec code; the others are pictures.
bool IsTextSubtitle(OSType codec);

/// The first three letters of a language tag, in lower case; 0 for none and for "und".
uint32_t MatroskaLanguageCode(std::string_view text);

/// Bits, format flags and packet length of the track's audio. `meanSamples` is what a frame lasts on average.
void SetMatroskaPacketLayout(const MatroskaTrackEntry& track, int32_t meanSamples, ImporterAudioInfo& info);
