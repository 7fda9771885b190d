/*
 * Answers for a whole movie by going through its tracks: the longest gives the duration, the
 * visible ones together the box, and the earliest key frame among their edits the next sync time.
 * Edits are placed in the movie's time scale and samples in their media's, so times are converted
 * between the two. The movie owns each track through a pointer, so a Track reference stays valid
 * while others are added, until DisposeTrack.
 */
#include "movies/Movie.h"

#include "core/Errors.h"
#include "movies/TimeScale.h"

#include <algorithm>
#include <cmath>

Movie::Movie(const Movie& other)
    : timeScale_(other.timeScale_),
      matrix_(other.matrix_),
      volume_(other.volume_),
      userData_(other.userData_),
      protected_(other.protected_),
      damage_(other.damage_) {
    // A track leads back to its movie, so each is made anew for this one. A new member of Movie
    // must be added to the list above, or copies lose it.
    for (const auto& track : other.tracks_) tracks_.push_back(std::make_unique<Track>(*this, *track));
}

int64_t Movie::GetDuration() const {
    int64_t duration = 0;
    for (const auto& track : tracks_) duration = std::max(duration, track->GetDuration());
    return duration;
}

Rect Movie::GetBox() const {
    std::optional<Rect> box;
    for (const auto& track : tracks_) {
        if (!track->IsEnabled() || !track->HasMedia() || !track->GetMedia().HasCharacteristic(FourCC("eyes")))
            continue;
        const Rect size{0, 0, int32_t(std::lround(track->GetHeight())),
                        int32_t(std::lround(track->GetWidth()))};
        // A track without a size would still stretch the box to the point where it lies.
        if (size.IsEmpty()) continue;
        const Rect place = track->GetMatrix().Transform(size);
        // The first place is taken as it is; joined with an empty rectangle, the box would always
        // reach to (0, 0).
        box = !box ? place
                   : Rect{std::min(box->top, place.top), std::min(box->left, place.left),
                          std::max(box->bottom, place.bottom), std::max(box->right, place.right)};
    }
    return box ? matrix_.Transform(*box) : Rect{};
}

Track& Movie::NewTrack(double width, double height, double volume, uint32_t id) {
    if (!id) {
        // Gaps aren't filled: after 1 and 7 comes 8. Behind the highest 32-bit id the count wraps
        // to 0, which is refused below.
        for (const auto& track : tracks_) id = std::max(id, track->GetID());
        ++id;
    }
    if (!id || FindTrack(id)) ThrowLException(kErrBadParameter);
    return *tracks_.emplace_back(std::make_unique<Track>(*this, id, width, height, volume));
}

void Movie::DisposeTrack(Track& track) {
    // Found by address; a track of another movie changes nothing.
    std::erase_if(tracks_, [&](const auto& candidate) { return candidate.get() == &track; });
}

Track* Movie::FindTrack(uint32_t id) const {
    for (const auto& track : tracks_)
        if (track->GetID() == id) return track.get();
    return nullptr;
}

int64_t Movie::GetNextVideoSyncTime(int64_t time) const {
    int64_t next = -1;
    for (const auto& track : tracks_) {
        if (!track->IsEnabled() || !track->HasMedia() || track->GetMedia().GetType() != FourCC("vide"))
            continue;
        const SampleTable& samples = track->GetMedia().GetSamples();
        for (const Edit& edit : track->GetEdits()) {
            // The check for entries must come before the search below, whose result is used
            // unasked.
            if (edit.IsEmpty() || edit.start + edit.duration <= time || !samples.GetEntryCount()) continue;
            const int64_t mediaTime = std::max(edit.mediaStart, track->TrackTimeToMediaTime(time));
            for (size_t i = *samples.FindSyncEntryFor(mediaTime); i < samples.GetEntryCount(); ++i) {
                const SampleTable::Entry entry = samples.GetEntry(i);
                const int64_t shown = entry.GetDisplayTime() - edit.mediaStart;
                if (!entry.IsSync() || shown < 0) continue;
                if (shown >= edit.mediaDuration) break;
                // An edit at 600 that shows 4000 media units in 1200 puts a key frame 1000 units
                // in at 600 + 1000 * 1200 / 4000 = 900.
                const int64_t start = edit.start + MultiplyDivide(shown, edit.duration, edit.mediaDuration);
                // Strictly later, so that calling again with the result moves on.
                if (start <= time) continue;
                next = next < 0 ? start : std::min(next, start);
                break;
            }
        }
    }
    return next;
}

Handle Movie::GetUserData(OSType type) const {
    // Unlike [], find adds no empty item for a type that isn't there.
    const auto found = userData_.find(type);
    return found == userData_.end() ? Handle() : found->second;
}
