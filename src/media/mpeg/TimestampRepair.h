// Some recordings give picture and sound timestamps that lie far apart, or false ones. Data still comes when
// it is due, so the source's clock tells what belongs together and what is true.
#pragma once

#include "core/files/CBigFile.h"
#include "media/mpeg/FrameSteps.h"
#include "media/mpeg/PESReader.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>

/// Conversion and preview both send all that they read through one.
class TimestampRepair {
public:
    enum class Kind { kPictures, kSound, kSubtitles };
    struct Stream {
        int32_t id;
        Kind kind;
    };

    /// Believes everything.
    TimestampRepair() = default;
    /// Measures at the start of the source; the first streams lead. Up to ten seconds apart timestamps are
    /// believed.
    TimestampRepair(const std::shared_ptr<CBigFile>& file, std::span<const Stream> streams);

    /// Of the packets that carry a transport stream's clock; -1 unknown.
    int32_t GetClockPID() const { return clockPID_; }
    /// What the source's clock says, 33 bits; before the packets behind it.
    void NoteClock(int64_t time) {
        if (isClockTrue_) clock_ = time;
    }
    /// Reading goes on elsewhere.
    void Jump();
    /// Moves the timestamps, or takes false ones out.
    void Repair(int32_t streamID, PESPiece& piece);

private:
    static constexpr int64_t kNoClock = -1;
    struct State {
        Kind kind;
        int64_t shift = 0;
        int64_t leastLead = 0, mostLead = 0;  // ahead of the clock, as true timestamps usually are
        bool hasTrue = true, hasFalse = false;
        bool isAhead = false;          // the last picture seems to come long before a pause
        uint32_t losses = 0;           // up to the last one
        int64_t last = 0;              // the last timestamp, as it came
        int64_t lastClock = kNoClock;  // when that was
        bool hasDecodingTimes = true;  // that may be true
        bool areDelaysWhole = false;   // frames, from decoding to showing
        FrameSteps frames;
        int64_t believed = 0, doubted = 0;  // the last ones; nothing is doubted where it went on
        int doubts = 0, agreeing = 0;       // timestamps in a row: that are doubted, that follow each other
    };

    bool IsTrue(State& stream, const PESPiece& piece) const;
    std::optional<bool> JudgeByFrames(State& stream, int64_t timestamp, bool followsLoss) const;
    bool IsUsual(const State& stream, int64_t timestamp) const;
    int64_t PlaceByClock(State& stream) const;

    std::map<int32_t, State> streams_;
    int32_t clockPID_ = -1;
    bool isClockTrue_ = true;
    int64_t clock_ = kNoClock;
};
