#include "media/mpeg/timestamps/H264ShowingTimes.h"

#include "core/MediaTime.h"
#include "media/mpeg/timestamps/Timestamp.h"

#include <algorithm>
#include <cmath>
#include <iterator>

constexpr int64_t kMaxOrderStep = 2 * 64;  // no decoder keeps frames for longer

int64_t H264ShowingTimes::Add(const CodedPictureInfo& picture, int64_t decodeTime, int64_t statedTime) {
    constexpr size_t kMaxKnown = 64;
    if (picture.startsDisplayOrder) firstOrder_ = lastOrder_ + 2 - picture.displayOrder.value_or(0);
    const int64_t order = firstOrder_ + picture.displayOrder.value_or(0);
    lastOrder_ = picture.startsDisplayOrder ? order : std::max(lastOrder_, order);
    decodeTimes_.insert(decodeTime);
    if (decodeTimes_.size() > kMaxKnown) decodeTimes_.erase(decodeTimes_.begin());
    ++untimed_;
    if (statedTime == kNoTime) return order;
    untimed_ = 0;
    times_[order] = statedTime;
    if (times_.size() > kMaxKnown) times_.erase(times_.begin());
    return order;
}

bool H264ShowingTimes::IsTold(int64_t order) const {
    constexpr int kMostUntimed = 32;
    const auto next = times_.upper_bound(order);
    return untimed_ >= kMostUntimed || (next != times_.end() && next->first - order <= kMaxOrderStep &&
                                        *decodeTimes_.rbegin() >= next->second);
}

int64_t H264ShowingTimes::FindTime(const Picture& picture) {
    return times_[picture.order] = EstimateTime(picture);
}

int64_t H264ShowingTimes::EstimateTime(const Picture& picture) {
    const auto countFrom = [&](const Times::value_type& known) {
        return known.second + std::llround(double(picture.order - known.first) / 2 * picture.duration);
    };
    const auto next = times_.upper_bound(picture.order);
    const bool hasNext = next != times_.end() && next->first - picture.order <= kMaxOrderStep;
    if (const auto stated = times_.find(picture.order); stated != times_.end()) {
        if (!hasNext || next->second > stated->second) return stated->second;
        times_.erase(stated);  // damaged
    }
    const bool hasBefore = next != times_.begin() && picture.order - std::prev(next)->first <= kMaxOrderStep;
    if (hasNext && !hasBefore) return countFrom(*next);
    int64_t time = picture.expectedTime;
    if (picture.isReordered && hasBefore) {
        const int64_t counted = countFrom(*std::prev(next));
        time = picture.startsOrder ? std::max(time, counted) : counted;
    }
    if (!hasNext) return time;
    const Times::value_type& before = *std::prev(next);
    if (const int64_t moment = FindMoment(before, *next, picture.order); moment != kNoTime) return moment;
    // Frames may be shorter than the stream says.
    const double share = double(picture.order - before.first) / double(next->first - before.first);
    return std::min<int64_t>(time,
                             before.second + std::llround(share * double(next->second - before.second)));
}

/// A picture is shown while a later one is decoded. So the decoding times between two pictures tell when
/// those between them are shown.
int64_t H264ShowingTimes::FindMoment(const Times::value_type& before, const Times::value_type& next,
                                     int64_t order) const {
    constexpr int64_t kRounding = kTicksPerSecond / 1000;
    const int64_t place = (order - before.first) / 2 - 1, count = (next.first - before.first) / 2 - 1;
    if (place < 0 || place >= count || next.second - before.second <= 2 * kRounding) return kNoTime;
    const auto first = decodeTimes_.upper_bound(before.second + kRounding),
               end = decodeTimes_.lower_bound(next.second - kRounding);
    return std::distance(first, end) == count ? *std::next(first, place) : kNoTime;
}
