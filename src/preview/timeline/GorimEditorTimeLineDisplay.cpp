#include "preview/timeline/GorimEditorTimeLineDisplay.h"

#include "core/MediaTime.h"
#include "core/Texts.h"
#include "media/mpeg/MPEGStreamInfo.h"
#include "movies/TimeScale.h"
#include "platform/ui/Application.h"
#include "platform/ui/Input.h"

#include <cmath>

namespace {

constexpr int64_t kTicksPerValue = kTicksPerSecond / 10;  // for screen readers

}  // namespace

GorimEditorTimeLineDisplay::GorimEditorTimeLineDisplay(platform::View& view) : TViewPlus(view) {
    ChangeAutoInvalidateFlags(kAutoInvalidateOnActivate | kAutoInvalidateOnHilite | kAutoInvalidateOnEnable,
                              0);
    view.SetFocusable(true);
    duration_ = ToPosition(times_.end);
}

void GorimEditorTimeLineDisplay::SetClient(CGorimEditorTimeLineClient* client) {
    client_ = client;
    index_ = client ? client->GetAccessPointIndex() : nullptr;
}

void GorimEditorTimeLineDisplay::SetLabelColor(platform::Color color) {
    labelColor_ = color;
    Invalidate();
}

TCFString GorimEditorTimeLineDisplay::GetAccessibilityTitle() const {
    return GetText(texts::kTimeLine, FormatTimeLabel(position_, times_.frameDuration, times_.frameNumber));
}

// ---- The playhead ----

int64_t GorimEditorTimeLineDisplay::ToPosition(int64_t time) const {
    return ConvertTime(time - times_.start, std::max<int64_t>(times_.scale, 1), kTicksPerSecond,
                       Rounding::kDown);
}

int64_t GorimEditorTimeLineDisplay::ToPlayerTime(int64_t position) const {
    const int64_t time =
        ConvertTime(std::max<int64_t>(position, 0), kTicksPerSecond, times_.scale, Rounding::kDown);
    return std::min(times_.start + time, times_.end);
}

int64_t GorimEditorTimeLineDisplay::Snap(int64_t position) const {
    if (index_) return index_->SnapToAccessPoint(position, false);
    return ToPosition(client_->SnapToFrame(ToPlayerTime(position)));
}

void GorimEditorTimeLineDisplay::SetTimes(const PlayerTimes& times) {
    if (isDragging_) return;  // the player may lag behind the mouse
    isPlaceChosen_ = isPlaceChosen_ || client_->IsPlaying();
    const auto shown = [this] {
        const int64_t frame = position_ / std::max(times_.frameDuration, 1);
        return std::tuple(times_.start, times_.end, times_.frameDuration, times_.frameNumber, frame);
    };
    const auto before = shown();
    times_ = times;
    duration_ = std::max<int64_t>(ToPosition(times.end), 0);
    position_ = std::clamp<int64_t>(ToPosition(times.current), 0, duration_);
    if (shown() != before) PositionChanged();
}

void GorimEditorTimeLineDisplay::SeekTo(int64_t position) {
    position = std::clamp<int64_t>(position, 0, duration_);
    if (position == position_) return;
    isPlaceChosen_ = true;
    position_ = position;
    times_.current = ToPlayerTime(position);
    times_.frameNumber = -1;
    PositionChanged();
    client_->Seek(times_.current);
}

void GorimEditorTimeLineDisplay::PositionChanged() {
    SetMaximum(int32_t(std::min<int64_t>(duration_ / kTicksPerValue, INT32_MAX)));
    SetValue(int32_t(std::min<int64_t>(position_ / kTicksPerValue, INT32_MAX)));
    Invalidate();
}

/// A screen reader has set the value. The smallest step forward may end before the next frame.
OSStatus GorimEditorTimeLineDisplay::ControlHit(Part part, Modifiers) {
    const int64_t value = GetView()->GetValue();
    if (part != kPartIndicator || !client_ || isDragging_ || value == position_ / kTicksPerValue)
        return kErrNotHandled;
    int64_t wanted = value * kTicksPerValue;
    const bool isForward = wanted > position_;
    while (isForward && wanted < duration_ && Snap(wanted) <= position_) wanted += kTicksPerValue;
    const bool wasPlaying = client_->IsPlaying();
    client_->Pause();
    if (!MovePlayhead(ToPlayerTime(wanted < duration_ ? Snap(wanted) : duration_))) PositionChanged();
    if (wasPlaying) client_->Play();
    return noErr;
}

bool GorimEditorTimeLineDisplay::MovePlayhead(int64_t time) {
    const int64_t position = ToPosition(time), before = position_;
    if (position == before || isDragging_) return false;
    const std::optional<GorimMarker> range = GetSelectedRange();
    Edge edge = range ? FindEdgeAtPlayhead(*range) : nullptr;
    if (edge && range->start == range->end)
        edge = position < range->start ? &GorimMarker::start : &GorimMarker::end;
    if (edge)
        MoveEdge(selected_, edge, position);
    else
        SeekTo(position);
    return position_ != before;
}

void GorimEditorTimeLineDisplay::GoToEdge(bool forward) {
    if (isDragging_) return;
    const int32_t count = ranges_.GetCount();
    for (int32_t step = 0; step < 2 * count; ++step) {
        const int32_t edge = forward ? step : 2 * count - 1 - step, index = edge / 2;
        const GorimMarker& range = *ranges_.GetAt(index);
        const int64_t time = std::min(edge % 2 ? range.end : range.start, duration_);
        // Under the playhead only an edge of a range that wasn't passed yet counts: ranges may touch.
        const bool isUnvisited = selected_ < 0 || (forward ? index > selected_ : index < selected_);
        if (time == position_ ? !isUnvisited : (time > position_) != forward) continue;
        SelectRange(index);
        return SeekTo(time);
    }
    SelectRange(-1);
    SeekTo(forward ? duration_ : 0);
}

// ---- The ranges ----

void GorimEditorTimeLineDisplay::SetCutRanges(const GorimMarkers& ranges) {
    if (ranges == ranges_) return;
    if (const std::optional<GorimMarker> selected = GetSelectedRange()) selected_ = ranges.Find(*selected);
    ranges_ = ranges;
    Invalidate();
}

std::optional<GorimMarker> GorimEditorTimeLineDisplay::GetSelectedRange() const {
    return selected_ < 0 ? std::nullopt : std::optional(*ranges_.GetAt(selected_));
}

std::vector<int32_t> GorimEditorTimeLineDisplay::GetRangesFromFront() const {
    std::vector<int32_t> order;
    for (int32_t i = 0; i < ranges_.GetCount(); ++i)
        order.insert(i == selected_ ? order.begin() : order.end(), i);
    return order;
}

void GorimEditorTimeLineDisplay::RangesChanged() {
    Invalidate();
    client_->CutRangesChanged(ranges_);
}

void GorimEditorTimeLineDisplay::SelectRange(int32_t index) {
    if (std::exchange(selected_, index) != index) RangesChanged();
}

void GorimEditorTimeLineDisplay::NormalizeCutRanges() {
    GorimMarkers normal = ranges_;
    normal.Normalize();
    if (normal == ranges_) return;
    SetCutRanges(normal);
    RangesChanged();
}

/// Nobody has chosen where a film opens, and a long time line doesn't tell that place from the start.
bool GorimEditorTimeLineDisplay::SeemsAtStart() const {
    const bool isFirst = ranges_.GetCount() == 0 || ranges_.GetAt(0)->start > position_;
    return !isPlaceChosen_ && isFirst &&
           GetRangeRects({position_, position_}).beginHandle.x < GetTrackRect().x;
}

void GorimEditorTimeLineDisplay::AddCutRangeAtPlayhead() {
    if (SeemsAtStart() && !isDragging_) SeekTo(0);
    // The second press of a double click would put another cut in the way of the new one.
    const std::optional<GorimMarker> selected = GetSelectedRange();
    if (selected && selected->start == selected->end && FindEdgeAtPlayhead(*selected)) return;
    // One may begin just before another, but not inside.
    const int64_t position = ranges_.FindContaining(position_) < 0 ? position_ : position_ - 1;
    if (isDragging_ || position < 0 || ranges_.FindContaining(position) >= 0) return platform::Beep();
    const int64_t start = Snap(position);
    ranges_.Add({start, start});
    selected_ = ranges_.Find({start, start});
    RangesChanged();
    NormalizeCutRanges();
    if (!client_->IsPlaying()) SeekTo(start);
}

void GorimEditorTimeLineDisplay::DeleteSelectedRange() {
    if (selected_ < 0 || isDragging_) return platform::Beep();
    ranges_.RemoveAt(std::exchange(selected_, -1));
    RangesChanged();
}

GorimEditorTimeLineDisplay::Edge GorimEditorTimeLineDisplay::FindEdgeAtPlayhead(
    const GorimMarker& range) const {
    const int64_t toStart = std::abs(range.start - position_), toEnd = std::abs(range.end - position_);
    if (std::min(toStart, toEnd) > times_.frameDuration) return nullptr;
    return toStart < toEnd ? &GorimMarker::start : &GorimMarker::end;
}

GorimEditorTimeLineDisplay::Limits GorimEditorTimeLineDisplay::GetEdgeLimits(int32_t index, Edge edge) const {
    const GorimMarker& range = *ranges_.GetAt(index);
    if (edge == &GorimMarker::start) return {index > 0 ? ranges_.GetAt(index - 1)->end : 0, range.end};
    return {range.start, index + 1 < ranges_.GetCount() ? ranges_.GetAt(index + 1)->start : duration_};
}

void GorimEditorTimeLineDisplay::MoveEdge(int32_t index, Edge edge, int64_t position) {
    const Limits limits = GetEdgeLimits(index, edge);
    SeekTo(std::min(std::max(position, limits.lower), limits.upper));
    if (std::exchange(ranges_.GetAt(index)->*edge, position_) != position_) RangesChanged();
}

// ---- The mouse ----

OSStatus GorimEditorTimeLineDisplay::Track(TCarbonEvent& event, Part& hit) {
    hit = 1;
    const HIPoint click = event.Get(kParamMouse);
    if (!client_ || !Bounds().Contains(click)) return noErr;
    for (const int32_t index : GetRangesFromFront()) {
        const RangeRects rects = GetRangeRects(*ranges_.GetAt(index));
        const Edge edge = rects.beginHandle.Contains(click) ? &GorimMarker::start
                          : rects.endHandle.Contains(click) ? &GorimMarker::end
                                                            : nullptr;
        if (!edge && !rects.body.Contains(click)) continue;
        SelectRange(event.Get(kParamModifiers) & kCommandKey ? -1 : index);
        if (edge) TrackRangeEdge(index, edge, click);
        return noErr;
    }
    if (click.y >= GetTrackRect().GetBottom()) return noErr;
    SelectRange(-1);
    TrackPlayhead(click);
    return noErr;
}

void GorimEditorTimeLineDisplay::FollowMouse(const std::function<void(double x)>& step) {
    isDragging_ = true;
    for (;;) {
        const platform::TrackedMouse mouse = platform::TrackMouse();
        if (!client_ || mouse.what == platform::TrackedMouse::kUp) break;
        step(GlobalPointToView(mouse.global).x);
    }
    isDragging_ = false;
}

void GorimEditorTimeLineDisplay::TrackPlayhead(HIPoint click) {
    const bool wasPlaying = client_->IsPlaying();
    client_->Pause();
    // The playhead is grabbed in a zone that narrows downwards, as its head does.
    const HIRect playhead = GetPlayheadRect();
    const double depth = click.y - playhead.y;
    const bool grabs = click.x >= playhead.x + depth && click.x < playhead.GetRight() - depth;
    const double offset = grabs ? playhead.GetCenter().x - click.x : 0;
    if (offset == 0) SeekTo(XToTime(click.x));
    FollowMouse([&](double x) { SeekTo(XToTime(x + offset)); });
    if (client_ && wasPlaying) client_->Play();
}

void GorimEditorTimeLineDisplay::TrackRangeEdge(int32_t index, Edge edge, HIPoint click) {
    client_->Pause();
    const GorimMarker range = *ranges_.GetAt(index);
    const HIRect body = GetRangeRects(range).body;
    const double offset = click.x - (edge == &GorimMarker::start ? body.x : body.GetRight());
    if (!FindEdgeAtPlayhead(range)) dragOrigin_ = position_;
    MoveEdge(index, edge, range.*edge);
    FollowMouse([&](double mouseX) {
        const double x = mouseX - offset;
        const int64_t time = XToTime(x);
        const bool isWithinFilm = time > 0 && time < duration_;  // its ends count for more
        const bool isAtOrigin = dragOrigin_ && std::abs(x - TimeToX(*dragOrigin_)) < 2;
        MoveEdge(index, edge, isAtOrigin && isWithinFilm ? *dragOrigin_ : time);
    });
    dragOrigin_.reset();
    Invalidate();
    if (client_) NormalizeCutRanges();
}
