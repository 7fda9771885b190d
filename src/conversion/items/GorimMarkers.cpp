#include "conversion/items/GorimMarkers.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

bool IsEmpty(const GorimMarker& range) {
    return range.end <= range.start;
}

}  // namespace

void GorimMarkers::RemoveAt(int32_t index) {
    if (index >= 0 && index < GetCount()) ranges_.erase(ranges_.begin() + index);
}

int32_t GorimMarkers::Find(const GorimMarker& range) const {
    const auto found = std::find(ranges_.begin(), ranges_.end(), range);
    return found == ranges_.end() ? -1 : int32_t(found - ranges_.begin());
}

int32_t GorimMarkers::FindContaining(int64_t time) const {
    const auto found = std::find_if(ranges_.begin(), ranges_.end(), [time](const GorimMarker& range) {
        return range.start == time || (range.start < time && range.end > time);
    });
    return found == ranges_.end() ? -1 : int32_t(found - ranges_.begin());
}

int64_t GorimMarkers::GetTotalLength() const {
    int64_t total = 0;
    for (const GorimMarker& range : ranges_) total += range.end - range.start;
    return total;
}

void GorimMarkers::Sort() {
    std::sort(ranges_.begin(), ranges_.end());
}

void GorimMarkers::Normalize() {
    Sort();
    // Each rule looks at neighbours and begins anew after a removal: lists hold a few dozen ranges at most.
    const auto removeWhile = [this](auto whichGoes) {
        for (size_t i = 0; i + 1 < ranges_.size();) {
            const int gone = whichGoes(ranges_[i], ranges_[i + 1]);
            if (gone >= 0) ranges_.erase(ranges_.begin() + long(i) + gone);
            i = gone >= 0 ? 0 : i + 1;
        }
    };
    removeWhile([](const GorimMarker& a, const GorimMarker& b) {
        return a == b || (a.start == b.start && b.end >= a.end && !IsEmpty(a)) ? 0 : -1;
    });
    removeWhile([](const GorimMarker& a, const GorimMarker& b) {
        if (a.start <= b.start && b.end <= a.end && !IsEmpty(b)) return 1;
        if (b.start <= a.start && a.end <= b.end && (!IsEmpty(a) || a.start != b.start)) return 0;
        return -1;
    });
    for (size_t i = 0; i + 1 < ranges_.size(); ++i) {
        if (ranges_[i].end > ranges_[i + 1].start && !IsEmpty(ranges_[i + 1]))
            ranges_[i].end = ranges_[i + 1].start;
    }
}

void GorimMarkers::LoadFromCFArray(const platform::PropertyArray& numbers) {
    const auto number = [](const platform::PropertyValue& value) -> std::optional<int64_t> {
        if (const int64_t* integer = value.As<int64_t>()) return *integer;
        const double* real = value.As<double>();
        if (real && std::abs(*real) < 9e18 && *real == std::trunc(*real)) return int64_t(*real);
        return std::nullopt;
    };
    for (size_t i = 0; i + 1 < numbers.size(); i += 2) {
        const auto start = number(numbers[i]), end = number(numbers[i + 1]);
        if (!start || !end) continue;
        Add({std::clamp<int64_t>(*start, 0, kBehindAnyEnd), std::clamp<int64_t>(*end, 0, kBehindAnyEnd)});
    }
    Normalize();
}
