// Where a source doesn't tell its clock, or not any more, the timestamps of its streams stand for it.
//
// A stream that goes on far from where it was breaks the clock, as soon as a second timestamp agrees: a
// single one may be false. The others follow when theirs come nearer to that. A clock that was told holds
// until the timestamps have gone on elsewhere for a second without it.
#pragma once

#include "media/mpeg/timestamps/SourceClock.h"

#include <cstdint>
#include <map>

class GuessedClock {
public:
    /// By which clock a stream goes that comes with this timestamp, when the source has told that one last. A
    /// timestamp of 0 says nothing.
    SourceClock Follow(int32_t streamID, int64_t timestamp, SourceClock told);

private:
    struct Moment {
        int32_t streamID = 0;
        int64_t timestamp = 0;  // 0 none yet
        int64_t told = -1;      // by the source; -1 nothing
    };
    struct Stream {
        uint32_t breaks;  // that timestamps have shown
        Moment last{};
    };

    void Follow(Stream& stream, const Moment& now);
    bool IsJump(const Stream& stream) const;

    std::map<int32_t, Stream> streams_;
    SourceClock newest_;   // of all streams
    Moment doubtful_;      // which is far from its stream's last one
    int64_t silent_ = -1;  // what was told last, and doesn't hold any more
};
