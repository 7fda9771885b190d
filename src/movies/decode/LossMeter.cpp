/*
 * Keeps count of one stream while it is read: how far its frames reach, which gaps they leave, and
 * which times its decoder refused or made up. Begin opens a window and first files the gap that
 * the one before it ended with; the frames then push the end forward. Only the measuring at the
 * end sets the gaps against the damage, and it changes nothing. Gaps and damage are kept across
 * windows, while what is known of neighbouring frames is forgotten with each.
 */
#include "movies/decode/LossMeter.h"

#include "movies/packets/SourceDamage.h"

#include <algorithm>

namespace {

/// Frames next to damage may begin or end this far from it.
constexpr int64_t kNear = kReaderTimeScale / 20;
constexpr int64_t kReordering = SourceDamage::kReordering;

/// In order, and none touching another.
std::vector<ReaderTimeRange> Unite(std::vector<ReaderTimeRange> ranges) {
    std::ranges::sort(ranges, {}, &ReaderTimeRange::start);
    std::vector<ReaderTimeRange> united;
    for (const ReaderTimeRange& range : ranges) AppendRange(united, range);
    return united;
}

}  // namespace

// A range that starts before the last one becomes an entry of its own, so the list is sorted only
// if its ranges came in order. With 10 s to 12 s at the end, one from 12.03 s lengthens it, and
// one from 12.1 s is added.
void AppendRange(std::vector<ReaderTimeRange>& ranges, const ReaderTimeRange& range) {
    if (ranges.empty() || range.start > ranges.back().end + kNear || range.start < ranges.back().start)
        ranges.push_back(range);
    else
        ranges.back().end = std::max(ranges.back().end, range.end);
}

void LossMeter::Begin(const ReaderTimeRange& window) {
    // This must come before the resets, as the gap is built from the old window, its end and the
    // next frame's time.
    if (end_ < window_.end) gaps_.push_back(GetLastGap());
    earlierWindows_ += window_.end - window_.start;
    window_ = window;
    end_ = window.start;
    heldUntil_ = 0;
    earlier_.reset();
    next_.reset();
    lastFrameEnd_.reset();
}

/// What is missing may begin in a part that was cut away.
void LossMeter::NoteEarlier(const ReaderTimeRange& frame) {
    if (frame.end <= window_.start) earlier_ = std::max(earlier_.value_or(frame.end), frame.end);
}

int64_t LossMeter::FindGapStart() const {
    // Until a frame has moved the end past the window's start, the gap reaches back to the last
    // frame before the window, if one is known.
    return end_ == window_.start ? earlier_.value_or(end_) : end_;
}

LossMeter::Gap LossMeter::GetLastGap() const {
    return {{FindGapStart(), next_.value_or(window_.end)}, {end_, window_.end}, !next_};
}

void LossMeter::FollowClock(const ReaderTimeRange& frame) {
    NoteEarlier(frame);
    const int64_t length = frame.end - frame.start, lag = lastFrameEnd_.value_or(frame.start) - frame.start;
    // A larger step back is a piece that comes again.
    if (lag > length / 4 && lag < length * 2) AddCrowded(lag);
    lastFrameEnd_ = frame.end;
}

void LossMeter::AddFrame(const ReaderTimeRange& frame, int64_t rounding) {
    NoteEarlier(frame);
    const int64_t start = std::min(frame.start, window_.end);
    // The range keeps the frame's real start even behind the window, while the wanted part is cut
    // at the window's end.
    if (start > end_ + rounding) gaps_.push_back({{FindGapStart(), frame.start}, {end_, start}, false});
    // The end never goes back, so a frame inside an earlier one changes nothing, nor does it pass
    // the window.
    end_ = std::clamp(frame.end, end_, window_.end);
}

void LossMeter::AddDamage(const ReaderTimeRange& range) {
    // A jump may lead into what is missing, behind the last frame before it.
    if (!earlier_ && range.start < window_.start) earlier_ = range.start;
    AppendRange(damage_, range);
    AddConcealed(range.end);
}

void LossMeter::AddSpoiled(int64_t start, int64_t duration) {
    if (spoiled_.empty() || spoiled_.back().start != start) spoiled_.push_back({start, 0});
    spoiled_.back().duration += duration;
}

bool LossMeter::EndsInDamage() const {
    return HasDamage({GetEnd() - kReordering, kMaxReaderTime});
}

bool LossMeter::HasDamage(const ReaderTimeRange& range) const {
    // A single moment counts if it lies behind the range's start and not behind its end.
    return std::ranges::any_of(concealed_, [&](const ReaderTimeRange& damage) {
        return damage.start <= range.end && damage.end > range.start;
    });
}

bool LossMeter::GoesOn(const ReaderTimeRange& range) const {
    // What lies side by side in a file may be of moments this far apart, and a cut leaves out both.
    constexpr int64_t kInterleaving = kReaderTimeScale;
    // What lies behind the stream's last frame is missing, and so are the pauses in and around the
    // range. Of 10 s, 3 s behind the end and a pause of 2 s make 5 s, which is just still going
    // on.
    int64_t missing = std::max<int64_t>(range.end - std::max(GetEnd(), range.start), 0);
    std::vector<ReaderTimeRange> pauses;
    for (const Gap& gap : gaps_) pauses.push_back(gap.range);
    for (const ReaderTimeRange& pause : Unite(std::move(pauses)))  // a cut may lie in one
        missing += std::max<int64_t>(std::min(pause.end, range.end + kInterleaving) -
                                         std::max(pause.start, range.start - kInterleaving),
                                     0);
    return missing <= (range.end - range.start) / 2;
}

StreamLoss LossMeter::Measure(std::vector<ReaderTimeRange> damage, const std::vector<ReaderTimeRange>& joints,
                              int64_t statedEnd) const {
    damage.insert(damage.end(), damage_.begin(), damage_.end());
    // Sorted and apart, the ranges are in order of their ends too, which the binary search below
    // relies on.
    damage = Unite(std::move(damage));
    const auto isAtJoint = [&](const ReaderTimeRange& range) {
        return std::ranges::any_of(joints, [&](const ReaderTimeRange& joint) {
            return range.start >= joint.start - kReordering && range.end <= joint.end + kReordering;
        });
    };
    // Behind damage a decoder waits for a key frame, so a gap is lost up to its end.
    const auto measure = [&](const Gap& gap) -> int64_t {
        if (isAtJoint(gap.range)) return 0;
        // The first damage that doesn't end before the gap. If it begins behind the gap, the
        // difference below is negative and counts as 0.
        const auto first =
            std::ranges::lower_bound(damage, gap.range.start - kNear, {}, &ReaderTimeRange::end);
        if (first == damage.end()) return 0;
        const auto [start, end] = gap.wanted;
        // With a gap from 100 to 500 and damage from 200 to 250, 300 are lost: all from the damage
        // on.
        if (!gap.isLast) return std::max<int64_t>(end - std::max(start, first->start), 0);
        // At the end only damage right behind the last frame counts, and only as far as it
        // reaches.
        if (first->start > gap.range.start + kNear) return 0;
        return std::max<int64_t>(std::min(end, first->end) - start, 0);
    };
    const int64_t lostBehind = measure(GetLastGap()),
                  end = std::max({GetEnd(), end_ + lostBehind, statedEnd});
    // The time behind the last frame and that up to the stated end overlap, so the larger one
    // counts and not their sum. A stated end of 0 adds nothing.
    StreamLoss loss{.statedTime = earlierWindows_ + end - window_.start,
                    .lostTime = std::max(lostBehind, statedEnd - GetEnd())};
    for (const Gap& gap : gaps_) loss.lostTime += measure(gap);
    return loss;
}

int64_t LossMeter::MeasureSpoiled(const std::vector<ReaderTimeRange>& gaps) const {
    int64_t time = 0;
    for (const auto& [start, duration] : spoiled_)
        if (std::ranges::none_of(gaps, [start](const ReaderTimeRange& gap) {
                return start >= gap.start - kReordering && start <= gap.end + kReordering;
            }))
            time += duration;
    return time;
}
