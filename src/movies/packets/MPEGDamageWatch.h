// Watches the units of an MPEG source go by, and notes where pieces of the source are missing.
#pragma once

#include "media/mpeg/CMPSProvider.h"
#include "media/mpeg/splitting/TornPictures.h"
#include "movies/packets/PacketSource.h"

#include <optional>

class MPEGDamageWatch {
public:
    /// All of them live as long as the watch. The duration is the source's stated or guessed one.
    /// A disc's tables state the duration, or else it is that of what is there.
    MPEGDamageWatch(const CMPSProvider& provider, const std::vector<PacketSource::Stream>& streams,
                    int64_t duration, bool isStated, bool hasSound, SourceDamage& damage);

    void Begin(int64_t time);  // the units come from there on
    void Add(size_t stream, const MPSAccessUnit& unit);
    void Finish();                // the file ends
    int64_t GetLastTime() const;  // of all streams

private:
    /// Where a stream's last unit was.
    struct Place {
        int64_t time = 0;                      // of its last unit
        int64_t latestTime = 0;                // of all streams, when that was read
        int64_t nextLatestTime = 0;            // and now
        std::optional<int64_t> clockOffset{};  // the timestamp less the time, in ticks
        int64_t passedBytes = 0;
        int64_t position = 0;     // of the last one before a gap
        bool hasUnits = false;    // or may have had some
        bool followsGap = false;  // pieces of the stream are missing since then
    };
    /// What a unit of the first stream tells of its place.
    struct Stamp {
        int64_t time, clockOffset;  // the timestamp less the time, in ticks
        int64_t position;
    };
    /// Unreadable bytes that the units haven't passed yet.
    struct Hole {
        int64_t time, position;         // of a unit before it
        int64_t bytes = 0, behind = 0;  // a position
    };

    bool IsRawStream() const { return provider_.GetLayout() == CMPSProvider::Layout::kElementaryStream; }
    int64_t CountPassedBytes(size_t stream) const;
    int64_t CountUnreadableBytes() const { return provider_.GetUnreadableBytes() + swallowedBytes_; }

    void NoteGap(size_t stream, const MPSAccessUnit& unit, bool beginsRecording);
    void FollowRecording(const MPSAccessUnit& unit, bool begins);
    bool LacksPiece(const MPSAccessUnit& unit) const;
    bool MayBeLoss(int64_t jump) const;
    int64_t GetClockJump(const Place& last, const MPSAccessUnit& unit) const;
    bool BeginsRecording(const Place& last, const MPSAccessUnit& unit) const;
    bool IsLeftOut(const Place& last, const MPSAccessUnit& next) const;
    void NoteEnd(const MPSAccessUnit& unit);
    void Follow(const MPSAccessUnit& unit);
    void NoteLostStart(int64_t firstTime);
    void CountRawStreamPicture(const MPSAccessUnit& unit, bool followsLoss);
    void MeasureGroup(const MPSAccessUnit& next);
    void FollowClock(const Stamp& now, int64_t lastTime, bool followsLoss, bool isInGroup);
    int64_t MeasureClosedHole(int64_t jump, bool followsLoss) const;
    void PassHole(const Stamp& now);

    const CMPSProvider& provider_;
    const std::vector<PacketSource::Stream>& streams_;
    const int64_t duration_;
    const bool isStated_, hasSound_;
    SourceDamage& damage_;

    std::vector<Place> places_;  // of each stream
    int64_t startTime_ = 0;
    int64_t startPosition_ = 0, lastEnd_ = 0;
    int64_t largestUnit_ = 0;

    /// From the last picture before a joint to the first one behind it, until a key picture comes.
    std::optional<ReaderTimeRange> recording_;
    std::optional<Stamp> last_;
    int64_t unreadableBytes_ = 0;  // up to there
    std::optional<Hole> hole_;
    std::optional<ReaderTimeRange> leap_;  // to the last picture, within a group
    bool followsKey_ = false;              // one has come since `last_`
    bool followsLoss_ = false;             // pictures are missing since `last_`
    int64_t clockOffset_ = 0;
    struct {
        int64_t clockOffset = 0, closedTime = 0;  // the new one, and what was lost there
        int64_t time = 0;                         // of the picture before it
        bool isLoss = false;                      // else only if that one is torn
    } jump_;

    // Of raw streams:
    TornPictures tornPictures_;
    int64_t swallowedBytes_ = 0;  // by units that are larger than their pictures
    int64_t pictures_ = 0, gaps_ = 0, latestTime_ = 0;
    int64_t unmeasuredGaps_ = 0, firstUnmeasured_ = 0;  // without a time code behind them
    struct {
        int64_t start = 0;  // where the group before it ends
        int64_t gaps = 0;
    } group_;  // of the last key picture
};
