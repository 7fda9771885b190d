// The ranges that are cut out of an item's output, in 90 kHz ticks from its start; also the same as byte
// offsets of the source file. A range covers start up to, not including, end.
#pragma once

#include "contract/KavelEncoder.h"
#include "core/MediaTime.h"
#include "platform/base/PropertyList.h"

#include <cstdint>
#include <vector>

class GorimMarkers {
public:
    static constexpr int64_t kBehindAnyEnd = 10'000'000 * kTicksPerSecond;

    int32_t GetCount() const { return int32_t(ranges_.size()); }
    GorimMarker* GetAt(int32_t index) { return &ranges_[size_t(index)]; }
    const GorimMarker* GetAt(int32_t index) const { return &ranges_[size_t(index)]; }
    void SetAt(int32_t index, const GorimMarker& range) { ranges_[size_t(index)] = range; }
    void Add(const GorimMarker& range) { ranges_.push_back(range); }
    void RemoveAt(int32_t index);                  // outside the list: nothing
    int32_t Find(const GorimMarker& range) const;  // -1 when absent
    int32_t FindContaining(int64_t time) const;    // -1 when none
    int64_t GetTotalLength() const;
    bool operator==(const GorimMarkers&) const = default;

    void Sort();
    /// Sorted and without overlaps, covering what it covered before; ranges that only touch stay apart.
    void Normalize();
    /// Appends the pairs start, end, start, end, … of a recording's property list, then normalises. A pair
    /// that holds anything but numbers is passed over.
    void LoadFromCFArray(const platform::PropertyArray& numbers);

    const std::vector<GorimMarker>& GetRanges() const { return ranges_; }

private:
    std::vector<GorimMarker> ranges_;
};
