/*
 * Turns pictures in decoding order into frames with a PTS, a CTS and a place within their second.
 * Add queues each picture until there is an anchor, a pair of PTS and count from which Predict
 * places those without a stamp. Publish then sets the times and moves the frame to the held queue,
 * and ReleaseOldest links it to its neighbours in time and delivers it. What runs along with the
 * stream is in state_ and ends with Reset, while the knowledge whether the stream has stamps
 * outlasts it. ReleaseAll has to come before Reset if the held frames are still wanted.
 */
#include "Lib/AV/core/parsers/AVPictureTimer.h"

#include "core/MediaTime.h"

#include <algorithm>
#include <cmath>

namespace av {
namespace {

// The history has to reach back over a full second for ReleaseOldest to number a frame; 70 entries
// do so at 60 pictures per second.
constexpr size_t kMaxUnstamped = 64, kMaxHeld = 20, kHistoryLength = 70;
constexpr int64_t kMaxDrift = 100;
constexpr int64_t kMaxDistanceFromKey = 40 * kTicksPerSecond;

}  // namespace

void AVPictureTimer::Reset() {
    state_ = {};
    tracker_.Reset();
}

std::optional<int64_t> AVPictureTimer::Predict(const AVPictureOrder& order) const {
    if (!state_.anchor) return std::nullopt;
    const double step = state_.measuredTicksPerCount.value_or(order.ticksPerCount);
    // With the anchor at count 10 and PTS 90000, count 12 at 1800 ticks each gives 93600. The
    // clamp keeps llround within its range when counts are far apart.
    const double distance = std::clamp(double(order.count - state_.anchor->count) * step, -1e12, 1e12);
    return state_.anchor->pts + std::llround(distance);
}

/// Where the stamps jump between a picture and others that are shown before it, theirs would put them behind
/// it.
void AVPictureTimer::PassJump(AVCodedPicture& picture) {
    std::optional<Anchor>& latest = state_.latest;
    const bool isKey = picture.frame->GetPictureType() == kPictureI;
    // A picture that moves the count forward, or a key picture, becomes the new mark; without a
    // stamp it clears the mark, and nothing is compared until the next. A picture with a lower
    // count must not have a later stamp: if the mark has count 6 and PTS 100000, one with count 4
    // and stamp 500000 loses its stamp and is placed by Predict. An empty stamp compares as less
    // and passes.
    if (isKey || !latest || picture.order.count >= latest->count)
        latest = picture.stamp ? std::optional(Anchor{*picture.stamp, picture.order.count}) : std::nullopt;
    else if (picture.stamp > latest->pts)
        picture.stamp.reset();
}

void AVPictureTimer::Add(AVCodedPicture picture) {
    if (isForward_) PassJump(picture);
    if (picture.stamp) {
        SetAnchor(picture);
        hasStamps_ = true;
    }
    state_.unstamped.push_back(std::move(picture));
    // The comparison with false matters: while hasStamps_ is empty, a stamp may still come, so the
    // pictures wait. The anchor is set before this, so the first stamp also places the pictures
    // queued ahead of it, by counting backwards.
    if (state_.anchor || hasStamps_ == false || state_.unstamped.size() == kMaxUnstamped) PublishUnstamped();
}

/// Without any stamp the first picture, which is a key picture, takes the time that the index has for it.
void AVPictureTimer::PublishUnstamped() {
    if (state_.unstamped.empty()) return;
    if (!state_.anchor) {
        AVCodedPicture& first = state_.unstamped.front();
        first.stamp = tracker_.GetTimeAt(first.frame->GetIndexTime());
        SetAnchor(first);
        hasStamps_ = false;
    }
    for (AVCodedPicture& waiting : std::exchange(state_.unstamped, {})) Publish(waiting);
}

void AVPictureTimer::ReleaseAll() {
    if (hasStamps_ != true) PublishUnstamped();
    ReleaseUpTo(INT64_MAX);
}

void AVPictureTimer::SetAnchor(const AVCodedPicture& picture) {
    const AVPictureOrder& order = picture.order;
    if (state_.anchor && order.isNominal && order.count != state_.anchor->count) {
        // From count 10 at 90000 to count 14 at 97200 a count lasts 1800 ticks. A result outside
        // half to double the nominal length points to a jump or a bad count, and the nominal
        // length applies again.
        const double measured =
            double(*picture.stamp - state_.anchor->pts) / double(order.count - state_.anchor->count);
        const bool isPlausible = measured >= order.ticksPerCount / 2 && measured <= order.ticksPerCount * 2;
        state_.measuredTicksPerCount = isPlausible ? std::optional(measured) : std::nullopt;
    }
    // The count of a B picture just behind a seek may rest on pictures that weren't seen.
    if (!state_.anchor || order.isNominal || picture.frame->GetPictureType() != kPictureB) {
        state_.anchor = Anchor{*picture.stamp, order.count};
    }
}

void AVPictureTimer::Publish(AVCodedPicture& picture) {
    AVFrameVideo& frame = *picture.frame;
    const bool isKey = frame.GetPictureType() == kPictureI;
    // Predict has a value here, because PublishUnstamped makes sure of an anchor before it
    // publishes anything.
    const int64_t pts = picture.stamp ? *picture.stamp : *Predict(picture.order);
    // How long a count lasts may change on the way.
    if (isKey && !picture.stamp && !picture.order.isNominal) state_.anchor = Anchor{pts, picture.order.count};
    const int64_t cts = ComputeCTS(pts, frame.GetIndexTime(), isKey);
    tracker_.NoteTime(pts);
    tracker_.SetBaseTime(cts);
    frame.SetTimes(pts, cts, std::llround(std::clamp(picture.duration, 0., 1e9)));

    if (!picture.userData.empty()) {
        const auto userData = MakeCounted<AVUserData>();
        for (const std::vector<uint8_t>& bytes : picture.userData) userData->AddEntry(bytes, cts);
        frame.SetUserData(userData);
    }
    if (state_.history.size() == kHistoryLength) state_.history.pop_front();
    state_.history.push_back(cts);

    ReleaseUpTo(cts);
    if (isKey) ReleaseUpTo(INT64_MAX);
    if (state_.held.size() == kMaxHeld) ReleaseOldest(INT64_MAX);
    // Must follow the releases above, which move previousCTS on.
    frame.SetPreviousCTS(state_.previousCTS);
    state_.held.push_back(std::move(picture.frame));
    if (!isForward_) ReleaseUpTo(INT64_MAX);
}

int64_t AVPictureTimer::ComputeCTS(int64_t pts, int64_t indexTime, bool isKey) {
    std::optional<TimePair>& key = state_.lastKey;
    if (!state_.base) state_.base = TimePair{pts, indexTime};
    if (isKey && (!key || key->indexTime != indexTime)) {
        // Between two keys the index time and the PTS should advance alike. From index time 0 and
        // PTS 500000 to 90000 and 590000 they do, and the base stays. If the PTS leaps to 2000000
        // instead, the base moves there and the CTS is still 90000. Key pictures that share an
        // index time count as one.
        if (key && std::abs(indexTime - key->indexTime - (pts - key->pts)) > kMaxDrift) {
            state_.base = TimePair{pts, indexTime};
        }
        key = TimePair{pts, indexTime};
    }
    if (clampsTimeJumps_ && key && std::abs(pts - key->pts) > kMaxDistanceFromKey) pts = key->pts;
    return state_.base->indexTime + pts - state_.base->pts;
}

void AVPictureTimer::ReleaseUpTo(int64_t cts) {
    while (!state_.held.empty() && state_.held.front()->GetCTS() < cts) ReleaseOldest(cts);
}

void AVPictureTimer::ReleaseOldest(int64_t limit) {
    TCounted<AVFrameVideo> frame = std::move(state_.held.front());
    state_.held.pop_front();
    const int64_t cts = frame->GetCTS();

    AVFrameVideo* successor = nullptr;
    // The limit shrinks to the nearest held CTS above this one: for a frame at 0 with 9000, 3000
    // and 6000 held and a limit of 12000 it ends at 3000.
    for (const TCounted<AVFrameVideo>& other : state_.held) {
        if (other->GetCTS() <= cts || other->GetCTS() >= limit) continue;
        successor = other.get();
        limit = other->GetCTS();
    }
    frame->SetNextCTS(limit);
    if (successor) {
        successor->SetPreviousCTS(cts);
    } else {
        state_.previousCTS = cts;
    }

    const int64_t second = cts - cts % kTicksPerSecond;
    // Behind a seek into the middle of a second nobody knows how many were before.
    const bool isWholeSecondKnown =
        std::ranges::any_of(state_.history, [&](int64_t t) { return t <= second; });
    // With 90000 ticks to a second, a frame at 97200 that follows ones at 90000 and 93600 gets the
    // number 2.
    const auto earlier =
        std::ranges::count_if(state_.history, [&](int64_t t) { return t >= second && t < cts; });
    frame->SetFrameInSecond(isWholeSecondKnown ? earlier : -1);
    deliver_(std::move(frame));
}

}  // namespace av
