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

/// What a codec's own header says, in its private data or its first frame; 0 where only the container does.
struct MatroskaCodedAudio {
    int32_t sampleRate = 0, channels = 0;
};
MatroskaCodedAudio ReadMatroskaCodedAudio(OSType codec, std::span<const uint8_t> codecPrivate,
                                          std::span<const uint8_t> firstFrame);

/// Bits, format flags and packet length of the track's audio. `meanSamples` is what a frame lasts on average.
void SetMatroskaPacketLayout(const MatroskaTrackEntry& track, int32_t meanSamples, ImporterAudioInfo& info);
