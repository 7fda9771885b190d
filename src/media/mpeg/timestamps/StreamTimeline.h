// Makes times of the 33-bit timestamps of a source, on one line that goes on where they wrap around or jump.
//
// 1. time = timestamp + offset. All streams share the offset, up to where the source's clock breaks.
// 2. Behind a break the streams wait up to four seconds for each other. If one simply goes on where it ended,
//    and none goes back, the offset stays, as it does behind a loss. Else the new one is the smallest with
//    which none goes back.
// 3. The clock is told some packets behind the place where it has jumped. So a timestamp that doesn't go on
//    waits in a queue until the clock and its stream's next timestamp are known.
// 4. If the clock hasn't broken there, and the next timestamp is back where the stream was, the single one is
//    false. Only the timestamp is left out: its unit follows the one before it. So do units of the old
//    recording that come when the clock has already jumped.
//
// Two recordings were joined, with units of a second, and one timestamp of the second is false. Up to the
// break pictures last until 2, and sound until 1.5, so behind it they could begin with -4999 and -4999.3. The
// larger offset leaves 0.3 s without sound (all in seconds):
//
//     clock           100   101   5000   5001   5002
//     pictures        101   102   5001   5002   5003
//     sound           100.5 101.5 5000.8 9000   5002.8
//     offset         -101  -101  -4999  -4999  -4999
//     pictures shown    0     1      2      3      4
//     sound heard      -0.5   0.5    1.8 counted   3.8
#pragma once

#include "media/mpeg/timestamps/GuessedClock.h"

#include <deque>
#include <map>
#include <optional>
#include <vector>

/// How far inside a piece of a disc's title this is: the timestamp, if it seems to count from the piece's
/// beginning, else the estimate.
int64_t GetTimeInPiece(int64_t timestamp, int64_t estimate);

class StreamTimeline {
public:
    /// An access unit, or the beginning of a packet.
    struct Unit {
        enum class Kind { kPictures, kSound, kSubtitles };
        int32_t streamID = 0;
        Kind kind = Kind::kPictures;
        int64_t timestamp = 0;         // 0 none
        bool hasDecodingTime = false;  // the timestamp is a DTS; else it may be a PTS
        double duration = 0;           // ticks; 0 unknown
        ClockReading clock{};
        size_t contents = 0;  // a hash of its bytes
    };

    /// Comes first: this timestamp means this time. Forgets all before.
    void Begin(int64_t timestamp, int64_t time);
    /// Data were skipped. What follows lies about `timeInPiece` behind the time `pieceStart`, so the next
    /// break begins no earlier.
    void PassHole(int64_t pieceStart, int64_t timeInPiece) { hole_ = {pieceStart, timeInPiece}; }

    /// In the order of the source.
    void Add(Unit unit);
    /// Nothing follows.
    void Finish() { isFinished_ = true; }
    /// More follows after all.
    void GoOn() { isFinished_ = false; }
    /// Whether TakeNextOffset may be called. Else more must be added first: the clock may have jumped.
    bool PrepareNext();
    /// Of the first unit that wasn't taken yet: what to add to its timestamp; none when that is false.
    std::optional<int64_t> TakeNextOffset();

private:
    struct Queued : Unit {
        bool wasDue;  // by the clock that was told; `clock` may be a guess
    };
    /// From one break of the clock to another.
    struct Stretch {
        uint32_t breaks;  // before it
        int64_t offset;
    };
    struct Stream {
        double end = 0;  // of the last unit, a time
        int64_t offset = 0;
        int64_t lastTimestamp = 0;
        int64_t step = 0;        // the last one of up to a second between timestamps; 0 slides
        int64_t lead = 0;        // of the last timestamp before the clock
        int evenSteps = 0;       // since one that wasn't
        bool isOrdered = false;  // by its timestamps, as they are those of decoding
        bool wasFalse = false;   // its latest timestamp, which was left out
        struct Moment {
            int64_t timestamp;
            size_t contents;
            int64_t time;
        };
        std::deque<Moment> lastMoments{};  // up to a second

        int64_t Add(const Unit& unit, int64_t offset);
    };
    using Starts = std::map<int32_t, size_t>;  // by stream; places in the queue
    /// Where a stream goes on behind a break.
    struct Joint {
        const Unit& start;
        int64_t end;     // of what it had before, a time
        int64_t offset;  // with which it begins right there
    };

    bool HasWaitedEnough(const ClockReading& clock) const;
    static bool IsDue(const Unit& unit);
    const Stream* FindStream(int32_t streamID) const;
    bool GoesOn(const Unit& unit, const Stream* stream, int64_t longestGap = kTicksPerSecond) const;
    const Unit* FindFollower(size_t place, size_t endPlace) const;
    int64_t GetLongestStep(const Unit& unit) const;
    bool IsFalse(size_t place, const Stream* stream, size_t endPlace) const;
    int64_t FindOffset(const ClockReading& clock) const;
    Starts FindToldStarts(const ClockReading& clock) const;
    Starts FindStarts(const ClockReading& clock) const;
    bool Join(ClockReading clock);
    std::vector<Joint> FindJoints(const Starts& starts) const;
    int64_t FindEnd(size_t place) const;
    std::optional<int64_t> FindRepeated(const Unit& start) const;
    int64_t ChooseOffset(const Starts& starts) const;
    bool KeepsOffset(const std::vector<Joint>& joints) const;

    std::deque<Queued> units_;
    bool isFinished_ = false;
    GuessedClock clock_;
    ClockReading newest_;
    bool isNewestGuess_ = false;
    std::vector<Stretch> stretches_;
    uint32_t knownBreaks_ = 0;  // up to which offsets are known
    std::map<int32_t, Stream> streams_;
    int64_t latest_ = 0;  // of all times

    struct Hole {
        int64_t pieceStart, timeInPiece;
    };
    std::optional<Hole> hole_;  // that no offset has passed yet
};
