// Some recordings give picture and sound timestamps that lie far apart, or false ones. Data still comes when
// it is due, so the source's clock tells what belongs together and what is true.
#pragma once

#include "core/MediaTime.h"
#include "core/files/CBigFile.h"
#include "media/mpeg/FrameSteps.h"
#include "media/mpeg/PESReader.h"

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

/// Conversion and preview both send all that they read through one.
class TimestampRepair {
public:
    static constexpr int64_t kMostApart = 10 * kTicksPerSecond;
    enum class Kind { kPictures, kSound, kSubtitles };
    struct Stream {
        int32_t id;
        Kind kind;
    };

    /// Believes everything.
    TimestampRepair() = default;
    /// Measures at the start of the source, and again where timestamps don't go on as they did. The first
    /// streams lead. Up to ten seconds apart timestamps are believed.
    TimestampRepair(std::shared_ptr<CBigFile> file, std::span<const Stream> streams);

    /// The same bytes, but read in another way from now on.
    void MeasureIn(std::shared_ptr<CBigFile> file) { file_ = std::move(file); }
    /// Of the packets that carry a transport stream's clock; -1 unknown.
    int32_t GetClockPID() const { return clockPID_; }
    /// What the source's clock says, 33 bits; before the packets behind it.
    void NoteClock(int64_t time) {
        if (isClockTrue_) clock_ = time;
    }
    /// Reading goes on elsewhere.
    void Jump();
    /// Moves the timestamps, or takes false ones out. The position is that of the packet or its pack.
    void Repair(int32_t streamID, PESPiece& piece, int64_t position);

private:
    static constexpr int64_t kNoClock = -1;
    struct State {
        Kind kind = Kind::kPictures;
        int64_t shift = 0;
        int64_t leastLead = 0, mostLead = 0;  // ahead of the clock, as true timestamps usually are
        int64_t start = 0, startLead = 0;     // of the first packet, when none is true
        bool hasTrue = true, hasFalse = false;
        bool isOrdered = false;  // true ones never go back
        int64_t last = 0;        // the last timestamp, as it came
        int64_t lastStep = 0;    // to there
        int64_t clockAtLast = kNoClock;
        int64_t lastClock = kNoClock;  // when the last packet came, of a stream that is placed by the clock
        bool hasDecodingTimes = true;  // that may be true
        bool areDelaysWhole = false;   // frames, from decoding to showing
        FrameSteps frames;
        int64_t trustedEnd = 0;              // of what was measured and found healthy
        std::array<int64_t, 4> positions{};  // of the last timestamps
        int64_t believed = 0, doubted = 0;   // the last ones; nothing is doubted where it went on
        int doubts = 0, agreeing = 0;        // timestamps in a row: that are doubted, that follow each other
    };

    /// Whether the clock goes on there without a jump.
    bool Measure(int64_t position, std::span<const Stream> changed);
    void MeasureAgain(int32_t streamID, int64_t timestamp);
    void FollowMoves(int32_t streamID, int64_t timestamp, int64_t position);
    std::optional<State> FindMove(int32_t streamID, int64_t position) const;
    std::optional<int64_t> FindLead(int32_t streamID, int64_t position) const;
    bool IsNew(const State& stream, const PESPiece& piece) const;
    bool IsTrue(State& stream, const PESPiece& piece) const;
    bool JudgeByFrames(State& stream, int64_t timestamp) const;
    bool IsUsual(const State& stream, int64_t timestamp) const;
    int64_t PlaceByClock(State& stream, int64_t position) const;

    std::shared_ptr<CBigFile> file_;
    std::vector<Stream> measured_;
    std::map<int32_t, State> streams_, atStart_;
    std::map<int32_t, std::map<int64_t, State>> moves_;  // of each stream: from this position on
    bool isSearching_ = false;
    int32_t clockPID_ = -1;
    bool isClockTrue_ = true;
    int64_t clock_ = kNoClock;
};
