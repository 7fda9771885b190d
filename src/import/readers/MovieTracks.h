// What the readers' movies have in common: sound and subtitles that keep in step with the picture.
#pragma once

#include "movies/Movie.h"

#include <vector>

/// Ids of the tracks that readers build; conversion items know their streams by them.
constexpr uint32_t kVideoTrackID = 1, kFirstAudioTrackID = 2;

/// Samples in decoding order, as they get ready.
struct TrackSamples {
    std::vector<SampleReference> references;
    std::vector<int64_t> displayOffsets;  // one for each reference, or none at all

    bool IsEmpty() const { return references.empty(); }
};

/// The multiple of the sample's duration that is nearest to its display offset: containers round times to
/// milliseconds.
constexpr int64_t RoundDisplayOffset(int64_t offset, int64_t duration) {
    const int64_t sum = offset + duration / 2;
    return sum - sum % duration;
}

/// Adds the pictures and shows them from the start of the track on, or behind an empty stretch, in the
/// media's time scale.
void InsertVideo(Track& track, const TrackSamples& samples, const Handle& description, int64_t start = 0);

/// Adds the sound, which begins at `start` in the media's time scale, and cuts it to whole samples at the end
/// of the movie's video.
void InsertSound(Track& track, const TrackSamples& samples, const Handle& description, int64_t start = 0);
