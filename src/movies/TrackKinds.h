// What the tracks of a movie are for.
#pragma once

#include "movies/Movie.h"

#include <set>

/// The tracks that some track names as its chapters.
std::set<const Track*> CollectChapterTracks(const Movie& movie);
/// A single picture, or some that stay for more than a second each, as those of chapters do.
bool IsSlideShow(const Media& media);
/// Subtitles by their kind alone: 'clcp', 'sbtl' and pictures in a subtitle coding.
bool IsSubtitleMedia(const Media& media);
bool IsSubtitleMedia(OSType type, OSType format);
/// Those, and texts that are no chapter titles.
bool IsSubtitleTrack(const Track& track, const std::set<const Track*>& chapterTracks);

/// Of the enabled video tracks the last that is wider or taller than all before it; a single picture counts
/// only where nothing came before, and a slide show only until a film of its size comes. Null when none has a
/// size.
const Track* FindMainVideoTrack(const Movie& movie);

/// Editors put a pasted clip of another format on a track of its own, and leave the others empty meanwhile.
/// Answers this track of pictures or audio and those that take turns with it, in the order in which they
/// begin.
std::vector<const Track*> FindTurns(const Movie& movie, const Track& track);
