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

/// Ends the edit at this time, which lies inside it, and answers the rest.
Edit CutOff(Edit& edit, int64_t trackTime) {
    Edit rest{trackTime, edit.GetEnd() - trackTime, -1, 0};
    if (!edit.IsEmpty()) {
        rest.mediaStart = MediaTimeAt(edit, trackTime);
        rest.mediaDuration = edit.mediaStart + edit.mediaDuration - rest.mediaStart;
        edit.mediaDuration =
            std::max<int64_t>(edit.mediaDuration - rest.mediaDuration, 1);  // it may be a still
    }
    edit.duration -= rest.duration;
    return rest;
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
      name_(other.name_),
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
    const MovieTimeRange segment{trackTime, std::min(duration, GetDuration() - trackTime) + trackTime};
    DeleteSegments({&segment, 1});
}

void Track::DeleteSegments(std::span<const MovieTimeRange> segments) {
    std::vector<Edit> kept;
    auto segment = segments.begin();
    for (Edit edit : edits_) {
        while (edit.duration > 0) {
            while (segment != segments.end() && segment->end <= edit.start) ++segment;
            const bool isCut = segment != segments.end() && segment->start < edit.GetEnd();
            Edit rest;
            if (!isCut)
                kept.push_back(edit);
            else if (segment->start > edit.start)
                rest = CutOff(edit, segment->start), kept.push_back(edit);
            else if (segment->end < edit.GetEnd())
                rest = CutOff(edit, segment->end);
            edit = rest;
        }
    }
    edits_ = std::move(kept);
    CloseGaps();
}

void Track::AppendEdit(int64_t duration, int64_t mediaStart, int64_t mediaDuration) {
    edits_.push_back({GetDuration(), duration, mediaStart, mediaDuration});
}

void Track::Insert(int64_t trackTime, const Edit& edit) {
    if (trackTime > GetDuration()) edits_.push_back({GetDuration(), trackTime - GetDuration(), -1, 0});
    const size_t place = SplitAt(trackTime);  // which may move the edits
    edits_.insert(edits_.begin() + ptrdiff_t(place), edit);
    CloseGaps();
}

/// Makes an edit begin at this time and answers which; the end counts, too.
size_t Track::SplitAt(int64_t trackTime) {
    for (size_t i = 0; i < edits_.size(); ++i) {
        Edit& edit = edits_[i];
        if (trackTime <= edit.start) return i;
        if (trackTime >= edit.start + edit.duration) continue;
        const Edit rest = CutOff(edit, trackTime);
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
