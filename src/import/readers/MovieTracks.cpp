#include "import/readers/MovieTracks.h"

#include <algorithm>

namespace {

int64_t ToMovieTime(const Track& track, int64_t mediaTime) {
    return mediaTime * track.GetMovie().GetTimeScale() / track.GetMedia().GetTimeScale();
}

// Where the movie's video ends, in the media's time scale; none without video.
std::optional<int64_t> GetVideoEnd(const Track& track) {
    const Track* video = track.GetMovie().FindTrack(kVideoTrackID);
    if (!video || !video->HasMedia() || video->GetMedia().GetDuration() <= 0) return std::nullopt;
    const Media& media = video->GetMedia();
    const auto& edits = video->GetEdits();
    const int64_t gap = !edits.empty() && edits[0].IsEmpty() ? edits[0].duration : 0;
    const int64_t scale = track.GetMedia().GetTimeScale();
    return media.GetDuration() * scale / media.GetTimeScale() + gap * scale / track.GetMovie().GetTimeScale();
}

}  // namespace

void InsertVideo(Track& track, const TrackSamples& samples, const Handle& description, int64_t start) {
    if (samples.IsEmpty()) return;
    Media& media = track.GetMedia();
    media.AddSampleReferences(samples.references, description, samples.displayOffsets);
    const int64_t movieStart = ToMovieTime(track, start);
    if (movieStart > 0) track.InsertEmptySegment(0, movieStart);
    track.InsertMedia(movieStart, media.GetDisplayStartTime(), media.GetDisplayDuration());
}

void InsertSound(Track& track, const TrackSamples& samples, const Handle& description, int64_t start) {
    if (samples.IsEmpty()) return;
    Media& media = track.GetMedia();
    media.AddSampleReferences(samples.references, description);
    int64_t length = media.GetDuration();
    if (const auto videoEnd = GetVideoEnd(track)) {
        for (auto last = samples.references.rbegin(); last != samples.references.rend(); ++last) {
            if (start + length <= *videoEnd) break;
            length -= int64_t(last->duration) * last->count;
        }
    }
    if (length <= 0) return;
    const int64_t movieStart = ToMovieTime(track, start);
    if (movieStart > 0) track.InsertEmptySegment(0, movieStart);
    track.InsertMedia(std::max<int64_t>(movieStart, 0), 0, length);
}
