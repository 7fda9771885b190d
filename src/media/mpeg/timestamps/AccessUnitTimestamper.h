// Gives the units of one stream their places in time, also those that carry no timestamp.
#pragma once

#include "media/mpeg/AccessUnitSplitter.h"
#include "media/mpeg/timestamps/H264ShowingTimes.h"
#include "media/mpeg/timestamps/SlideTimestamps.h"
#include "media/mpeg/timestamps/StreamTimeline.h"

#include <deque>
#include <map>
#include <optional>

struct TimedUnit {
    AccessUnit unit;
    int32_t streamID = 0;
    OSType codec = 0;
    int64_t time = kNoTime, decodeTime = kNoTime;
    int64_t order = 0;  // of showing, in H.264
};

class AccessUnitTimestamper {
public:
    /// All streams of a source share the queue that the units go to.
    AccessUnitTimestamper(OSType codec, int32_t streamID, std::deque<TimedUnit>& ready)
        : codec_(codec), streamID_(streamID), ready_(ready) {}
    int32_t GetStreamID() const { return streamID_; }

    /// Of video: whether the pictures themselves and their captions are wanted.
    void SetWanted(bool pictures, bool captions) {
        wantsPictures_ = pictures;
        wantsCaptions_ = captions;
    }
    /// For pictures in H.264 that state none, or `falseDuration`, which this source states wrongly.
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

    /// With the offset of its timestamps.
    void Add(AccessUnit unit);
    void Finish();
    int64_t GetWaitingPosition() const;  // of the first unit that isn't ready yet; -1 none

private:
    void AddCompleted(AccessUnit unit);
    void FinishSlides();
    void Begin(const AccessUnit& stamped);
    void PassJump(AccessUnit& unit);
    void AddInTime(AccessUnit unit);
    void FindStartDelay(const AccessUnit& stamped);
    void AddUnstamped(int64_t endTime);
    void SetDecodeTime(TimedUnit& timed);
    void SetPresentationTime(TimedUnit& timed);
    void ReleaseH264(bool isEnd);
    void Release(int64_t time);
    void ReleaseLast();
    void Deliver(TimedUnit timed);
    void AddCaptions(const TimedUnit& picture);
    void ReleaseCaptions(int64_t time);
    bool IsH264() const { return codec_ == FourCC("h264"); }

    OSType codec_;
    const int32_t streamID_;
    std::deque<TimedUnit>& ready_;
    bool wantsPictures_ = true, wantsCaptions_ = false;
    double usualDuration_ = 0, falseDuration_ = 0;

    SlideTimestamps slides_;
    // Where the next unit's decoding time is expected.
    bool hasTime_ = false, firstIsShown_ = false;
    double nextTime_ = 0;
    std::vector<AccessUnit> held_;  // until the first timestamp tells their times
    int64_t latestTime_ = kNoTime;

    struct {
        int64_t time = kNoTime;
        int32_t order = 0;
    } latestShown_;  // of the pictures so far

    // Pictures that others are predicted from are shown when the next such one is decoded.
    std::deque<TimedUnit> waiting_;  // the first one's time isn't known yet
    double referenceDuration_ = 0;   // of the last such picture
    bool reorders_ = true;
    H264ShowingTimes showing_;
    std::optional<int64_t> knownTime_;  // of the next picture, behind a jump in a stream without timestamps
    int64_t startDelay_ = 0;            // from decoding to showing, of the pictures that start the order

    std::multimap<int64_t, TimedUnit> captions_;  // by time, until no earlier ones can come
};

/// Here units wait until it is known where they lie on the time line.
class AccessUnitQueue {
public:
    /// Here this timestamp means this time. Forgets all before.
    void Begin(int64_t timestamp, int64_t time);
    void PassHole(int64_t pieceStart, int64_t timeInPiece) { timeline_.PassHole(pieceStart, timeInPiece); }
    /// In the order in which they end in the source. The timestamper gets it when its place is known.
    void Add(AccessUnitTimestamper& timer, OSType codec, AccessUnit unit);
    void Finish();
    int64_t GetWaitingPosition() const;  // of the first unit that waits; -1 none

private:
    void Deliver();

    struct WaitingUnit {
        AccessUnitTimestamper& timer;
        OSType codec;
        AccessUnit unit;
    };
    StreamTimeline timeline_;
    std::deque<WaitingUnit> waiting_;
};
