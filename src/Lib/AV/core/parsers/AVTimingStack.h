// Times that came with packets, waiting for the bytes that they belong to.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <utility>

namespace av {

/// Offsets count the bytes of an elementary stream and never decrease.
class AVTimingStack {
public:
    /// A time that repeats the one before is left out.
    void Add(int64_t time, int64_t offset) {
        if (std::exchange(lastAdded_, time) == time) return;
        if (entries_.size() == kMaxEntries) entries_.pop_front();
        entries_.push_back({time, offset});
    }

    /// The newest time at or before the offset that nobody has taken yet.
    std::optional<int64_t> Peek(int64_t offset) {
        while (entries_.size() > 1 && entries_[1].offset <= offset) entries_.pop_front();
        if (entries_.empty() || entries_.front().offset > offset) return std::nullopt;
        return entries_.front().time;
    }

    std::optional<int64_t> Take(int64_t offset) {
        const std::optional<int64_t> time = Peek(offset);
        if (time) entries_.pop_front();
        return time;
    }

private:
    static constexpr size_t kMaxEntries = 4096;
    struct Entry {
        int64_t time, offset;
    };
    std::deque<Entry> entries_;
    std::optional<int64_t> lastAdded_;
};

}  // namespace av
