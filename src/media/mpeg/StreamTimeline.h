// Puts the 33-bit timestamps of a source on one line: time 0 is its first picture, and it goes on where the
// timestamps wrap around, jump or start again.
#pragma once

#include <cstdint>
#include <vector>

class StreamTimeline {
public:
    static constexpr int64_t kNoTime = INT64_MIN;

    /// From here on this timestamp means this time. Forgets all before.
    void Begin(int64_t timestamp, int64_t time);
    /// The same for a place from which on reading goes on somewhere: the timestamp may be anywhere behind the
    /// start.
    void Continue();

    /// The time of a timestamp. `expected` is where its stream would go on, kNoTime when it has just begun; a
    /// timestamp far from it begins a new count. All streams share the counts, so that they stay together.
    /// In a slide show the next picture may be a minute away, and the clock stands still until then.
    /// `reordering`: how much farther it may be from there because pictures are decoded out of order.
    int64_t Map(int64_t timestamp, int64_t expected, bool clockHasJumped, bool isSlideShow = false,
                int64_t reordering = 0);
    /// The same for streams with long pauses, which never begin a count.
    int64_t MapSparse(int64_t timestamp) const { return FindNearest(timestamp, latest_); }

private:
    int64_t FindNearest(int64_t timestamp, int64_t time) const;

    std::vector<int64_t> offsets_ = {0};  // of the last counts: time less timestamp
    int64_t latest_ = 0;                  // how far the streams have come
    bool isAfterJump_ = false;
};
