// What a second or two of a source tell of a stream's timestamps: whether they are true, and how much earlier
// than it is due the data comes.
#pragma once

#include "media/mpeg/CMPSDemuxer.h"
#include "media/mpeg/FrameSteps.h"
#include "media/mpeg/TimestampRepair.h"

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

class StreamLead {
public:
    /// The buffer is that of a program stream's decoder; 0 unknown.
    void Add(const MPSPacket& packet, int64_t buffer);
    /// The timestamps have moved against the clock, and go on there: what follows is another piece.
    bool HasMoved() const { return moved_ > kUnsure; }
    size_t GetCount() const { return shown_.size(); }
    bool HasClock() const { return !leads_.empty(); }
    void ForgetClock();
    /// When all have been added.
    void Measure(TimestampRepair::Kind kind);

    /// Of most timestamps.
    int64_t GetLeast() const { return usual_.empty() ? 0 : usual_.front(); }
    int64_t GetMost() const { return usual_.empty() ? 0 : usual_.back(); }
    /// Of the first timestamp.
    int64_t GetFirst() const { return first_; }
    /// What the lead would be by the way in which the data comes.
    int64_t GetExpected() const;
    /// How far the timestamps are from there.
    int64_t GetPlace() const { return place_.value_or(GetLeast() - GetExpected()); }
    /// As where a multiplexer begins, with all streams at the same time.
    bool BeginsFull() const { return beginsFull_; }
    bool IsUsual() const;
    bool IsSteady() const;

    /// True timestamps never go back.
    bool IsOrdered() const { return isOrdered_ || !mayPause_; }
    bool HasTrue() const;
    bool HasFalse() const;
    const FrameSteps& GetFrames() const { return frames_; }
    bool HasDecodingTimes() const { return hasDecodingTimes_; }
    /// From decoding to showing, but for those that are false.
    bool AreDelaysWhole() const;
    /// The timestamps go their own way.
    bool LeavesClock() const;
    /// Where its first packet lies.
    int64_t GetStart() const { return start_; }
    /// Up to where the timestamps that follow bear each other out.
    int64_t GetEnd() const;

private:
    static constexpr size_t kUnsure = 3;  // of the last timestamps
    struct Arrival {
        int64_t bytes, size, clock;  // those before it, and its own
        std::optional<int64_t> lead;
    };

    void NoteMove(int64_t lead);
    void MeasureBuffer();
    void MeasureFrames();
    bool StandsStill() const;
    bool GoesBack() const;
    size_t CountPauses() const;

    std::vector<int64_t> leads_, shown_, decoded_, positions_;
    std::vector<Arrival> arrivals_;  // with a buffer of known size
    int64_t bytes_ = 0, buffer_ = 0;
    std::optional<int64_t> expected_;
    std::optional<int64_t> place_;
    int64_t firstClock_ = -1, lastClock_ = -1;  // when its packets came
    int packets_ = 0;
    int64_t start_ = -1, first_ = 0;
    bool beginsFull_ = false;
    std::span<const int64_t> alike_, usual_;
    FrameSteps frames_;
    bool hasDecodingTimes_ = true;
    int64_t steadyLead_ = 0;         // the last one before they moved
    size_t steady_ = 0, moved_ = 0;  // timestamps: up to there, and since then
    struct Counts {                  // of timestamps
        size_t goingOn = 0, goingBack = 0, impossible = 0;
        bool goesFarBack = false;
    } counts_, countsBeforeMove_;
    bool mayPause_ = true;
    bool isOrdered_ = false;  // some timestamps are of decoding
};

struct StreamLeads {
    std::map<int32_t, StreamLead> leads;
    bool isClockTrue = true;
    bool doesClockJump = false;
};

/// From a position on, up to some timestamps of each stream. The clock's PID may be none of theirs.
StreamLeads MeasureLeads(const std::shared_ptr<CBigFile>& file, int64_t position,
                         std::span<const TimestampRepair::Stream> streams, int32_t clockPID);
