// Puts the 33-bit timestamps of a source on one line: time 0 is its first picture, and it goes on where the
// timestamps wrap around, jump or start again.
#pragma once

#include "media/mpeg/CMPSDemuxer.h"

#include <cstdint>
#include <optional>
#include <vector>

/// The way from one timestamp to another, which may lie before it.
int64_t GetTimestampStep(int64_t from, int64_t to);

/// Data comes when it is needed, or some seconds earlier. Else the timestamp belongs behind a pause, or is
/// damaged.
bool KeepsStep(int64_t timestamp, const SourceClock& clock);

/// How far inside a piece a timestamp lies whose clock may count from the piece's beginning, as on most
/// discs.
int64_t GetTimeInPiece(int64_t timestamp, int64_t estimate);

class StreamTimeline {
public:
    static constexpr int64_t kNoTime = INT64_MIN;

    /// From here on this timestamp means this time. Forgets all before.
    void Begin(int64_t timestamp, int64_t time);

    /// What follows lies about so far in a piece whose clock was zero at this time, if it counts from zero.
    /// There the next count begins.
    void PassHole(int64_t pieceStart, int64_t timeInPiece) { hole_ = {pieceStart, timeInPiece}; }

    /// The time of a timestamp. `expected` is where its stream would go on, kNoTime when it has just begun; a
    /// timestamp far from it begins a new count. All streams share the counts, so that they stay together.
    /// In a slide show the next picture may be a minute away, and the clock stands still until then.
    /// `reordering`: how much farther it may be from there because pictures are decoded out of order.
    int64_t Map(int64_t timestamp, const SourceClock& clock, int64_t expected, bool clockHasJumped,
                bool isSlideShow = false, int64_t reordering = 0);
    /// Of the last unit: what another recording begins with follows it.
    void NoteEnd(int64_t time) { lastEnd_ = time; }
    /// The same for streams with long pauses, which never begin a count.
    int64_t MapSparse(int64_t timestamp) const { return Find(timestamp, latest_); }
    /// By the count that brings it nearest to a time.
    int64_t Find(int64_t timestamp, int64_t time) const;
    /// Pictures may come long before a pause that they are shown behind. Or the timestamp is damaged.
    bool IsAheadOfClock(int64_t timestamp, const SourceClock& clock) const;

private:
    std::vector<int64_t> offsets_ = {0};  // of the last counts: time less timestamp
    /// That of the timestamps which keep step with the source's clock, until it jumps.
    struct SteadyCount {
        uint32_t clockBreaks;
        int64_t offset;
    };
    std::optional<SteadyCount> steady_;
    struct Hole {
        int64_t pieceStart, timeInPiece;
    };
    std::optional<Hole> hole_;  // that no count has passed yet
    int64_t latest_ = 0;        // how far the streams have come
    int64_t lastEnd_ = 0;
};
