// Where a source doesn't tell its clock, or not any more, the timestamps of its streams stand for it.
//
// A stream that goes on far from where it was breaks the clock, as soon as a second timestamp agrees, as a
// single one may be false, and the source's clock doesn't follow. The others do when theirs come nearer to
// that. What the source tells later holds again, and breaks the clock once more only where the timestamps
// don't go on.
#pragma once

#include "core/MediaTime.h"
#include "media/mpeg/timestamps/SourceClock.h"

#include <cstdint>
#include <map>

/// That data may come before it is needed: slides come before those that refer to them.
constexpr int64_t kFarthestAhead = 60 * kTicksPerSecond;

class GuessedClock {
public:
    /// By which clock a stream goes that comes with this timestamp, when the source has told that one last. A
    /// timestamp of 0 says nothing.
    SourceClock Follow(int32_t streamID, int64_t timestamp, const SourceClock& told);

private:
    struct Stream {
        uint32_t breaks;
        SourceClock last{};  // its last timestamp
    };

    void HearAgain(const Stream& stream, int64_t timestamp, const SourceClock& told);
    void Follow(Stream& stream, int64_t timestamp, const SourceClock& told, bool isHeard);
    bool IsJump(const Stream& stream, int64_t timestamp) const;

    std::map<int32_t, Stream> streams_;
    SourceClock newest_;  // of those
    struct {
        int64_t timestamp = 0;  // 0 none
        int64_t told = -1;
    } doubtful_;               // far from its stream's last one
    bool isSilent_ = true;     // the source doesn't tell its clock now
    SourceClock lastTold_;     // before that
    uint32_t moreBreaks_ = 0;  // than the source has told
};
