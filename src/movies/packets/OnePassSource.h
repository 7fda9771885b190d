// What sources have in common that read one file for all streams at once.
#pragma once

#include "movies/packets/PacketSource.h"

#include <deque>
#include <optional>

class OnePassSource : public PacketSource {
public:
    void Start(const ReaderTimeRange& range) final;
    bool Read(SourcePacket& packet) final;

protected:
    /// Goes to a place from which the streams can be decoded, at or before the time as far as it can tell; 0
    /// is the very start.
    virtual void JumpTo(int64_t time) = 0;
    /// The next packet of a chosen stream as the file has it; false at the end. Throws read errors.
    virtual bool Fetch(SourcePacket& packet) = 0;
    /// The packets' times go on where the file's clock jumps.
    virtual bool HasSteadyTimes() const { return false; }
    /// Pictures decide where a jump may go, for they need a key frame.
    size_t GetLeadingStream() const;
    /// Behind the stated end time goes on in small steps.
    static constexpr int64_t kMaxStepBehindEnd = 10 * kReaderTimeScale;

private:
    void FindStart();
    std::deque<SourcePacket> FetchSubtitlesBefore(int64_t start);
    bool BeginsBy(int64_t start, int64_t audioStart);
    bool FollowClock(SourcePacket& packet);
    void FollowStrays();
    bool EndsInStrays() const;
    bool IsFirstBehindEnd(int64_t time);
    bool HasAllButSubtitles() const;  // of the range
    void NoteEndedStreams();

    ReaderTimeRange range_;
    int64_t lastTime_ = 0, clockJump_ = 0;
    std::vector<SourcePacket> strays_;  // packets in a row that were too far off
    std::deque<SourcePacket> fetched_;
    std::optional<int64_t> firstBehindEnd_;  // the time of the first picture there
    std::vector<bool> ended_;                // the stream's packets of the range were delivered
    std::vector<int64_t> overBy_;            // by stream: it has nothing from this time on
    bool isOver_ = true;
};
