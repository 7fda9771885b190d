#include "movies/Track.h"

#include "core/Errors.h"
#include "movies/Movie.h"
#include "movies/TimeScale.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

int64_t MediaTimeAt(const Edit& edit, int64_t trackTime) {
    return edit.mediaStart +
           MultiplyDivide(trackTime - edit.start, edit.mediaDuration, edit.duration, Rounding::kDown);
}

}  // namespace

Track::Track(Movie& movie, uint32_t id, double width, double height, double volume)
    : movie_(movie), id_(id), width_(width), height_(height), volume_(volume) {}

Track::Track(Movie& movie, const Track& other)
    : movie_(movie),
      id_(other.id_),
      enabled_(other.enabled_),
      usage_(other.usage_),
      width_(other.width_),
      height_(other.height_),
      volume_(other.volume_),
      matrix_(other.matrix_),
      layer_(other.layer_),
      alternateGroup_(other.alternateGroup_),
      references_(other.references_),
      damagedFile_(other.damagedFile_),
      media_(other.media_ ? std::make_unique<Media>(*other.media_) : nullptr),
      edits_(other.edits_) {}

void Track::MakeAlternateOf(Track& other) {
    if (!other.alternateGroup_) {
        for (size_t i = 0; i < movie_.GetTrackCount(); ++i)
            other.alternateGroup_ = std::max(other.alternateGroup_, movie_.GetTrack(i).alternateGroup_);
        ++other.alternateGroup_;
    }
    alternateGroup_ = other.alternateGroup_;
}

std::vector<Track*> Track::GetReferences(OSType type) const {
    std::vector<Track*> tracks;
    for (const Reference& reference : references_)
        if (Track* track = reference.type == type ? movie_.FindTrack(reference.trackID) : nullptr)
            tracks.push_back(track);
    return tracks;
}

Media& Track::NewMedia(OSType type, int32_t timeScale, DataReference data) {
    media_ = std::make_unique<Media>(type, timeScale, std::move(data));
    return *media_;
}

void Track::InsertMedia(int64_t trackTime, int64_t mediaTime, int64_t mediaDuration, double rate) {
    if (!media_ || trackTime < 0 || mediaTime < 0 || mediaDuration < 0 || !(rate > 0) || !std::isfinite(rate))
        ThrowLException(kErrBadParameter);
    const int64_t shownDuration = rate == 1.0 ? mediaDuration : std::llround(double(mediaDuration) / rate);
    const int64_t duration = ConvertTime(shownDuration, media_->GetTimeScale(), movie_.GetTimeScale());
    if (duration > 0) Insert(trackTime, {0, duration, mediaTime, mediaDuration});
}

void Track::InsertEmptySegment(int64_t trackTime, int64_t duration) {
    if (trackTime < 0 || duration < 0) ThrowLException(kErrBadParameter);
    if (duration > 0) Insert(trackTime, {0, duration, -1, 0});
}

void Track::DeleteSegment(int64_t trackTime, int64_t duration) {
    if (trackTime < 0 || duration < 0) ThrowLException(kErrBadParameter);
    if (trackTime >= GetDuration()) return;
    const size_t first = SplitAt(trackTime);
    const size_t last = SplitAt(std::min(duration, GetDuration() - trackTime) + trackTime);
    edits_.erase(edits_.begin() + ptrdiff_t(first), edits_.begin() + ptrdiff_t(last));
    CloseGaps();
}

void Track::AppendEdit(int64_t duration, int64_t mediaStart, int64_t mediaDuration) {
    edits_.push_back({GetDuration(), duration, mediaStart, mediaDuration});
}

void Track::Insert(int64_t trackTime, const Edit& edit) {
    if (trackTime > GetDuration()) edits_.push_back({GetDuration(), trackTime - GetDuration(), -1, 0});
    edits_.insert(edits_.begin() + ptrdiff_t(SplitAt(trackTime)), edit);
    CloseGaps();
}

/// Makes an edit begin at this time and answers which; the end counts, too.
size_t Track::SplitAt(int64_t trackTime) {
    for (size_t i = 0; i < edits_.size(); ++i) {
        Edit& edit = edits_[i];
        if (trackTime <= edit.start) return i;
        if (trackTime >= edit.start + edit.duration) continue;
        Edit rest{trackTime, edit.start + edit.duration - trackTime, -1, 0};
        if (!edit.IsEmpty()) {
            rest.mediaStart = MediaTimeAt(edit, trackTime);
            rest.mediaDuration = edit.mediaStart + edit.mediaDuration - rest.mediaStart;
            edit.mediaDuration -= rest.mediaDuration;
        }
        edit.duration -= rest.duration;
        edits_.insert(edits_.begin() + ptrdiff_t(i) + 1, rest);
        return i + 1;
    }
    return edits_.size();
}

void Track::CloseGaps() {
    int64_t time = 0;
    for (Edit& edit : edits_) edit.start = std::exchange(time, time + edit.duration);
}

int64_t Track::TrackTimeToMediaTime(int64_t trackTime) const {
    for (const Edit& edit : edits_) {
        if (trackTime < edit.start || trackTime >= edit.start + edit.duration) continue;
        return edit.IsEmpty() ? -1 : MediaTimeAt(edit, trackTime);
    }
    return -1;
}

int64_t Track::GetNextSampleTime(int64_t trackTime) const {
    for (const Edit& edit : edits_) {
        if (edit.IsEmpty() || edit.start + edit.duration <= trackTime) continue;
        if (edit.start >= trackTime) return edit.start;  // its first sample begins to show here
        const SampleTable& samples = media_->GetSamples();
        const int64_t mediaTime = MediaTimeAt(edit, trackTime);
        for (std::optional<size_t> i = samples.FindEntryShownAt(mediaTime); i && *i < samples.GetEntryCount();
             ++*i) {
            const int64_t shown = samples.GetEntry(*i).GetDisplayTime();
            if (shown < mediaTime) continue;
            if (shown >= edit.mediaStart + edit.mediaDuration) break;
            return edit.start + MultiplyDivide(shown - edit.mediaStart, edit.duration, edit.mediaDuration);
        }
    }
    return -1;
}
