// Which of its audio and subtitle tracks a film begins with: one rule for all containers.
#pragma once

#include "media/BasicMovieInfo.h"

#include <span>

/// The index of the track to take where nobody chose one; 0 when there is none. In this order it counts
/// - that the track is whole and begins with the film,
/// - that it's meant for all people,
/// - the language that the person chose last (of subtitles, else that of the audio),
/// - the file's own choice,
/// - the format that the person chose last.
/// Among equals it's the first.
int32_t ChooseTrack(std::span<const BasicAudioInfo> tracks);
int32_t ChooseTrack(std::span<const BasicSubtitleInfo> tracks);

/// Selects both.
void ChooseTracks(BasicMovieInfo& info);

/// Whether audio that begins then, in seconds, comes long after the first.
constexpr bool BeginsLate(double start, double firstStart) {
    return start - firstStart > 10;
}
