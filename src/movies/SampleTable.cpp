#include "movies/SampleTable.h"

#include "core/Errors.h"

#include <algorithm>
#include <limits>

namespace {

constexpr uint32_t kNotSyncBit = 0x80000000;

bool FitsPage(int64_t value, int64_t base) {
    return value >= base && value - base <= std::numeric_limits<uint32_t>::max();
}

}  // namespace

int32_t SampleTable::AddSampleDescription(const Handle& description) {
    const auto found = std::find(descriptions_.begin(), descriptions_.end(), description);
    if (found != descriptions_.end()) return int32_t(found - descriptions_.begin()) + 1;
    descriptions_.push_back(description);
    return int32_t(descriptions_.size());
}

void SampleTable::SetSampleDescription(int32_t index, const Handle& description) {
    if (index < 1 || size_t(index) > descriptions_.size()) ThrowLException(kErrBadParameter);
    descriptions_[size_t(index) - 1] = description;
}

size_t SampleTable::AddEntriesFromSampleRefs(std::span<const SampleReference> references,
                                             int32_t descriptionIndex) {
    if (descriptionIndex < 1 || size_t(descriptionIndex) > descriptions_.size())
        ThrowLException(kErrBadParameter);
    const size_t first = GetEntryCount();
    for (const SampleReference& reference : references) {
        int64_t length, end;
        if (reference.offset < 0 || reference.size < 0 || reference.duration < 0 || reference.count < 1 ||
            __builtin_mul_overflow(reference.duration, reference.count, &length) ||
            __builtin_add_overflow(duration_, length, &end))
            ThrowLException(kErrBadParameter);

        if (pages_.empty() || pages_.back().descriptionIndex != descriptionIndex ||
            !FitsPage(reference.offset, pages_.back().offset) || !FitsPage(duration_, pages_.back().time))
            pages_.push_back({reference.offset, duration_, uint32_t(GetEntryCount()), descriptionIndex});
        const Page& page = pages_.back();

        if (reference.count != 1 && counts_.empty()) counts_.assign(GetEntryCount(), 1);
        if (!counts_.empty() || reference.count != 1) counts_.push_back(uint32_t(reference.count));
        if (!displayOffsets_.empty()) displayOffsets_.push_back(0);
        offsets_.push_back(uint32_t(reference.offset - page.offset));
        times_.push_back(uint32_t(duration_ - page.time));
        sizes_.push_back(uint32_t(reference.size) |
                         (reference.flags & SampleReference::kNotSync ? kNotSyncBit : 0));
        sampleCount_ += reference.count;
        duration_ = end;
    }
    return first;
}

void SampleTable::SetEntriesDisplayOffsets(size_t firstEntry, std::span<const int64_t> offsets) {
    if (firstEntry > GetEntryCount() || offsets.size() > GetEntryCount() - firstEntry)
        ThrowLException(kErrBadParameter);
    if (displayOffsets_.empty()) {
        if (std::all_of(offsets.begin(), offsets.end(), [](int64_t offset) { return offset == 0; })) return;
        displayOffsets_.assign(GetEntryCount(), 0);
    }
    for (size_t i = 0; i < offsets.size(); ++i) {
        if (offsets[i] != int32_t(offsets[i])) ThrowLException(kErrBadParameter);
        displayOffsets_[firstEntry + i] = int32_t(offsets[i]);
    }
    smallestDisplayOffset_ = *std::min_element(displayOffsets_.begin(), displayOffsets_.end());
    largestDisplayOffset_ = *std::max_element(displayOffsets_.begin(), displayOffsets_.end());
}

const SampleTable::Page& SampleTable::PageOf(size_t entry) const {
    return *std::prev(
        std::upper_bound(pages_.begin(), pages_.end(), entry,
                         [](size_t wanted, const Page& page) { return wanted < page.firstEntry; }));
}

int64_t SampleTable::TimeOf(size_t entry) const {
    return entry < GetEntryCount() ? PageOf(entry).time + times_[entry] : duration_;
}

SampleTable::Entry SampleTable::GetEntry(size_t index) const {
    if (index >= GetEntryCount()) ThrowLException(kErrBadParameter);
    const Page& page = PageOf(index);
    Entry entry;
    entry.offset = page.offset + offsets_[index];
    entry.size = int32_t(sizes_[index] & ~kNotSyncBit);
    entry.flags = sizes_[index] & kNotSyncBit ? SampleReference::kNotSync : 0;
    entry.count = counts_.empty() ? 1 : int32_t(counts_[index]);
    entry.time = page.time + times_[index];
    entry.duration = (TimeOf(index + 1) - entry.time) / entry.count;
    entry.displayOffset = displayOffsets_.empty() ? 0 : displayOffsets_[index];
    entry.descriptionIndex = page.descriptionIndex;
    return entry;
}

bool SampleTable::IsReordered() const {
    int64_t latest = std::numeric_limits<int64_t>::min();
    for (size_t i = 0; i < displayOffsets_.size(); ++i) {
        const int64_t shown = TimeOf(i) + displayOffsets_[i];
        if (shown < latest) return true;
        latest = shown;
    }
    return false;
}

std::optional<size_t> SampleTable::FindEntryAt(int64_t decodingTime) const {
    if (sizes_.empty()) return std::nullopt;
    size_t low = 0,
           high = GetEntryCount();  // the last entry that starts at or before the time lies in [low, high)
    while (high - low > 1) {
        const size_t middle = low + (high - low) / 2;
        (TimeOf(middle) <= decodingTime ? low : high) = middle;
    }
    return low;
}

std::optional<size_t> SampleTable::FindEntryShownAt(int64_t displayTime) const {
    if (displayOffsets_.empty()) return FindEntryAt(displayTime);
    std::optional<size_t> best, earliest;
    int64_t bestTime = 0, earliestTime = 0;
    const size_t last = *FindEntryAt(displayTime - smallestDisplayOffset_);
    for (size_t i = *FindEntryAt(displayTime - largestDisplayOffset_); i <= last; ++i) {
        const int64_t shown = TimeOf(i) + displayOffsets_[i];
        if (shown <= displayTime && (!best || shown >= bestTime)) best = i, bestTime = shown;
        if (!earliest || shown < earliestTime) earliest = i, earliestTime = shown;
    }
    return best ? best : earliest;
}

std::optional<size_t> SampleTable::FindSyncEntryFor(int64_t displayTime) const {
    std::optional<size_t> entry = FindEntryAt(displayTime - smallestDisplayOffset_);
    for (; entry && *entry > 0; --*entry) {
        const int64_t offset = displayOffsets_.empty() ? 0 : displayOffsets_[*entry];
        if (!(sizes_[*entry] & kNotSyncBit) && TimeOf(*entry) + offset <= displayTime) break;
    }
    return entry;
}

int64_t SampleTable::GetDisplayStartTime() const {
    if (displayOffsets_.empty()) return 0;
    int64_t start = std::numeric_limits<int64_t>::max();
    for (size_t i = 0; i < GetEntryCount(); ++i) {
        const int64_t time = TimeOf(i);
        if (time + smallestDisplayOffset_ >= start) break;
        start = std::min(start, time + displayOffsets_[i]);
    }
    return start;
}

int64_t SampleTable::GetDisplayDuration() const {
    if (displayOffsets_.empty()) return duration_;
    int64_t end = std::numeric_limits<int64_t>::min();
    for (size_t i = GetEntryCount(); i-- > 0;) {
        const int64_t sampleEnd = TimeOf(i + 1);
        if (sampleEnd + largestDisplayOffset_ <= end) break;
        end = std::max(end, sampleEnd + displayOffsets_[i]);
    }
    return end - GetDisplayStartTime();
}
