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

/// Of the enabled video tracks the last that is wider or taller than all before it; a single picture counts
/// only where nothing came before. Null when none has a size.
const Track* FindMainVideoTrack(const Movie& movie);
