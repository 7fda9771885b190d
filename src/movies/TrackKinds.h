// What the tracks of a movie are for.
#pragma once

#include "movies/Movie.h"

#include <set>

/// The tracks that some track names as its chapters.
std::set<const Track*> CollectChapterTracks(const Movie& movie);
/// Subtitles by their kind alone: 'clcp', 'sbtl' and pictures in a subtitle coding.
bool IsSubtitleMedia(const Media& media);
/// Those, and texts that are no chapter titles.
bool IsSubtitleTrack(const Track& track, const std::set<const Track*>& chapterTracks);
