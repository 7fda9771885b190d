#include "platform/codecs/containers/ClockSetback.h"

#include <algorithm>

namespace platform {

std::optional<int64_t> GetClockSetback(std::span<const int64_t> before, std::span<const int64_t> behind,
                                       int64_t second) {
    constexpr size_t kNear = 16;
    if (before.empty() || behind.empty()) return std::nullopt;
    before = before.last(std::min(before.size(), kNear));
    behind = behind.first(std::min(behind.size(), kNear));
    // Pictures may be shown in another order, and a single frame may have a false time.
    const int64_t reordering = second / 2;
    const auto last = before.last(std::min<size_t>(before.size(), 2)),
               next = behind.first(std::min<size_t>(behind.size(), 2));
    if (std::ranges::max(next) >= std::ranges::min(last) - reordering) return std::nullopt;

    int64_t end = last.back(), start = next.front(), duration = 5 * second;
    for (const int64_t time : before)
        if (time <= last.back() + reordering) end = std::max(end, time);
    for (const int64_t time : before)
        if (time < end) duration = std::min(duration, end - time);
    for (const int64_t time : behind)
        if (time >= next.front() - reordering) start = std::min(start, time);
    return end + duration - start;
}

}  // namespace platform
