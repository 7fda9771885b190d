#include "movies/Pauses.h"

#include "core/Errors.h"
#include "movies/Movie.h"
#include "movies/TimeScale.h"
#include "movies/TrackKinds.h"

#include <algorithm>
#include <ranges>

namespace {

constexpr int64_t kKept = 2;          // seconds of each pause
constexpr int64_t kLongPause = 3600;  // seconds

/// The numbers of the samples that an edit needs: pictures from a key frame on.
std::ranges::iota_view<size_t, size_t> FindSamples(const Media& media, const Edit& edit) {
    const SampleTable& samples = media.GetSamples();
    if (edit.IsEmpty() || samples.GetEntryCount() == 0) return std::views::iota(size_t(0), size_t(0));
    const bool isVideo = media.GetType() == FourCC("vide");
    const size_t first =
        *(isVideo ? samples.FindSyncEntryFor(edit.mediaStart) : samples.FindEntryAt(edit.mediaStart));
    const size_t last = std::max(first, *samples.FindEntryAt(edit.mediaStart + edit.mediaDuration));
    return std::views::iota(first, last + 1);
}

void CheckEdits(const Track& track) {
    constexpr int64_t kMostRepeated = 1'000'000;
    const Media& media = track.GetMedia();
    int64_t left = kMostRepeated + 10 * int64_t(media.GetSamples().GetEntryCount());
    for (const Edit& edit : track.GetEdits()) {
        left -= int64_t(FindSamples(media, edit).size());
        if (left < 0) ThrowLException(kErrNoUsableStream);
    }
}

/// Adds when the track has something new to show or play.
void AddBusyTimes(const Track& track, std::vector<MovieTimeRange>& busy) {
    const Media& media = track.GetMedia();
    const int64_t second = track.GetMovie().GetTimeScale();
    for (const Edit& edit : track.GetEdits()) {
        const auto toMovie = [&](int64_t mediaTime) {
            const int64_t time = std::clamp<int64_t>(mediaTime - edit.mediaStart, 0, edit.mediaDuration);
            return edit.start + MultiplyDivide(time, edit.duration, edit.mediaDuration, Rounding::kDown);
        };
        for (const size_t i : FindSamples(media, edit)) {
            const SampleTable::Entry entry = media.GetSamples().GetEntry(i);
            const int64_t shown = entry.GetDisplayTime(), start = toMovie(shown);
            // Uncompressed audio has many samples in one entry, and at least a thousand a second.
            const int64_t longest = kKept * second + entry.count * second / 1000;
            const int64_t end = std::min(toMovie(shown + entry.GetLength()), start + longest);
            const bool goesOn =
                !busy.empty() && start >= busy.back().start && start <= busy.back().end + kKept * second;
            if (goesOn)
                busy.back().end = std::max(busy.back().end, end);
            else
                busy.push_back({start, end});
        }
    }
}

int64_t GetLength(const MovieTimeRange& range) {
    return range.end - range.start;
}

/// Those that have to be left out.
std::vector<MovieTimeRange> FindPauses(const Movie& movie) {
    const std::set<const Track*> chapters = CollectChapterTracks(movie);
    std::vector<MovieTimeRange> busy;
    bool hasSound = false;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        if (!track.HasMedia() || chapters.contains(&track) || IsSubtitleTrack(track, chapters)) continue;
        if (track.GetMedia().GetDemuxedStream()) return {};  // nobody knows its samples yet
        hasSound |= track.GetMedia().GetType() == FourCC("soun");
        AddBusyTimes(track, busy);
    }
    // Who films a flower for days takes a picture every few minutes. But silence has to be encoded.
    const int64_t shortest = hasSound ? kKept : kLongPause;
    std::ranges::sort(busy, {}, &MovieTimeRange::start);
    busy.push_back({movie.GetDuration(), movie.GetDuration()});
    std::vector<MovieTimeRange> pauses;
    int64_t end = 0;
    for (const MovieTimeRange& range : busy) {
        if (range.start > end + shortest * movie.GetTimeScale()) pauses.push_back({end, range.start});
        end = std::max(end, range.end);
    }
    int64_t all = 0;
    for (const MovieTimeRange& pause : pauses) all += GetLength(pause);
    if (all > kMostPauses * movie.GetTimeScale()) return pauses;
    std::erase_if(pauses, [&](const MovieTimeRange& pause) {
        return !hasSound || GetLength(pause) <= kLongPause * movie.GetTimeScale();
    });
    return pauses;
}

/// What was noticed in the file keeps its place in the movie.
Movie::Damage MoveDamage(Movie::Damage damage, const std::vector<MovieTimeRange>& pauses, double second) {
    const auto move = [&](double& seconds) {
        double removed = 0;
        for (const auto& [start, end] : pauses)
            removed += std::clamp(seconds * second - double(start), 0.0, double(end - start));
        seconds -= removed / second;
    };
    for (Movie::Damage::Hole& hole : damage.holes) move(hole.start), move(hole.end);
    return damage;
}

}  // namespace

void LeaveOutPauses(Movie& movie) {
    const int64_t second = movie.GetTimeScale(), duration = movie.GetDuration();
    for (size_t i = 0; i < movie.GetTrackCount(); ++i)
        if (movie.GetTrack(i).HasMedia()) CheckEdits(movie.GetTrack(i));
    if (duration <= kLongPause * second) return;
    const std::vector<MovieTimeRange> pauses = FindPauses(movie);
    if (pauses.empty()) return;
    int64_t leftOut = 0;
    for (const MovieTimeRange& pause : pauses)
        if (pause.end < duration)
            leftOut += GetLength(pause);  // nobody misses what lies behind the last picture
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        Track& track = movie.GetTrack(i);
        track.DeleteSegments(pauses);
        if (track.HasMedia()) CheckEdits(track);  // there are more of them now
    }
    Movie::Damage damage = MoveDamage(movie.GetDamage(), pauses, double(second));
    damage.pauseSeconds = double(leftOut) / double(second);
    movie.SetDamage(damage);
}
