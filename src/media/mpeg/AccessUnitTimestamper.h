// Gives the units of one stream their places in time, also those that carry no timestamp.
#pragma once

#include "media/mpeg/AccessUnitSplitter.h"
#include "media/mpeg/H264ShowingTimes.h"
#include "media/mpeg/SlideTimestamps.h"
#include "media/mpeg/StreamTimeline.h"

#include <deque>
#include <map>
#include <optional>

struct TimedUnit {
    AccessUnit unit;
    int32_t streamID = 0;
    OSType codec = 0;
    int64_t time = StreamTimeline::kNoTime, decodeTime = StreamTimeline::kNoTime;
    int64_t order = 0;  // of showing, in H.264
};

class AccessUnitTimestamper {
public:
    /// All streams of a source share the timeline, and the queue that the units go to.
    AccessUnitTimestamper(OSType codec, int32_t streamID, StreamTimeline& timeline,
                          std::deque<TimedUnit>& ready)
        : codec_(codec), streamID_(streamID), timeline_(timeline), ready_(ready) {}

    /// Of video: whether the pictures themselves and their captions are wanted.
    void SetWanted(bool pictures, bool captions) {
        wantsPictures_ = pictures;
        wantsCaptions_ = captions;
    }
    /// Of pictures in H.264 that don't tell theirs, or this one, which is false.
    void SetUsualDuration(double duration, double falseDuration) {
        usualDuration_ = duration;
        falseDuration_ = falseDuration;
    }
    /// That of the units that follow.
    void SetCodec(OSType codec);
    /// Forgets what was read. timestamps tell where it goes on.
    void Restart();
    /// The same for a stream without timestamps: its first picture is shown at this time, of H.264 decoded.
    void RestartAt(double time);
    /// The same for any other of its pictures.
    void RestartAt(int64_t decodeTime, int64_t time);

    void Add(AccessUnit unit);
    void Finish();
    int64_t GetWaitingPosition() const;  // of the first unit that isn't ready yet; -1 none

private:
    void AddCompleted(AccessUnit unit);
    void FinishSlides();
    bool MustWait(const AccessUnit& unit) const;
    void Begin(const AccessUnit& stamped);
    bool ConfirmsHeld(const AccessUnit& next) const;
    void AddHeld(bool areTimestampsTrue);
    void AwaitClock(AccessUnit& unit);
    void PassJump(AccessUnit& unit);
    void AddInTime(AccessUnit unit);
    void FindStartDelay(const AccessUnit& stamped);
    void AddUnstamped(int64_t endTime);
    void SetDecodeTime(TimedUnit& timed);
    int64_t GetExpectedTime(const AccessUnit& unit) const;
    std::optional<int64_t> FindRepeated(const AccessUnit& unit) const;
    void Remember(const AccessUnit& unit, int64_t decodeTime);
    int64_t GetReordering(int64_t expected) const;
    void SetPresentationTime(TimedUnit& timed);
    void ReleaseH264(bool isEnd);
    void Release(int64_t time);
    void ReleaseLast();
    void Deliver(TimedUnit timed);
    void AddCaptions(const TimedUnit& picture);
    void ReleaseCaptions(int64_t time);
    /// As far as is known: the first picture may stand for long, too.
    bool IsSlideShow(const AccessUnit& unit) const {
        return unit.picture.frameType != 0 && promptUnits_ <= 1;
    }
    bool IsH264() const { return codec_ == FourCC("h264"); }

    OSType codec_;
    const int32_t streamID_;
    StreamTimeline& timeline_;
    std::deque<TimedUnit>& ready_;
    bool wantsPictures_ = true, wantsCaptions_ = false;
    double usualDuration_ = 0, falseDuration_ = 0;

    SlideTimestamps slides_;
    // Where the next unit's decoding time is expected.
    bool hasTime_ = false, firstIsShown_ = false;
    double nextTime_ = 0;
    uint32_t clockBreaks_ = 0;
    int promptUnits_ = 0;           // since the last one that came much later than expected
    std::vector<AccessUnit> held_;  // until the next timestamp tells their times
    // The latest time so far, and what it was before that unit came.
    int64_t latestTime_ = StreamTimeline::kNoTime, timeBeforeLatest_ = StreamTimeline::kNoTime;

    struct {
        int64_t timestamp = 0;  // 0 unknown
        int32_t order = 0;
    } latestShown_;  // of the pictures so far

    int64_t lastTimestamp_ = 0;  // that didn't go back
    int awaited_ = 0;            // units since then, without a new clock
    bool hasDecodingTimes_ = false;

    struct StampedUnit {
        int64_t timestamp, decodeTime;
        size_t contents;  // their hash
    };
    std::deque<StampedUnit> lastMoment_;

    // Pictures that others are predicted from are shown when the next such one is decoded.
    std::deque<TimedUnit> waiting_;  // the first one's time isn't known yet
    double referenceDuration_ = 0;   // of the last such picture
    bool reorders_ = true;
    H264ShowingTimes showing_;
    std::optional<int64_t> knownTime_;  // of the next picture, behind a jump in a stream without timestamps
    int64_t startDelay_ = 0;            // from decoding to showing, of the pictures that start the order

    std::multimap<int64_t, TimedUnit> captions_;  // by time, until no earlier ones can come
};
