// Follows the frames of one stream and what its decoder refused or made up, and measures the gaps that lie
// where damage was seen. LossJudge.h tells why no others.
#pragma once

#include "movies/decode/FrameReader.h"

#include <algorithm>
#include <optional>

/// Adds the range, or lengthens the last one when it goes on from there.
void AppendRange(std::vector<ReaderTimeRange>& ranges, const ReaderTimeRange& range);

/// All times are the source's.
class LossMeter {
public:
    /// Frames of this part of the source follow.
    void Begin(const ReaderTimeRange& window);
    /// The stream goes on behind this part, with a frame at this time.
    void SetNext(int64_t time) { next_ = time; }
    /// Any frame that was decoded, shown or not. This is for streams whose frames tell how long they are.
    void FollowClock(const ReaderTimeRange& frame);
    /// The frames' timestamps leave no room for one of this length.
    void AddCrowded(int64_t duration) { crowdedTime_ += duration; }
    /// In order of time. Less than `rounding` between two frames is no gap.
    void AddFrame(const ReaderTimeRange& frame, int64_t rounding);
    /// The last frame stays until then, unless others are lost behind it.
    void Hold(int64_t end) { heldUntil_ = end; }
    /// The decoder refused something in this time.
    void AddDamage(const ReaderTimeRange& range);
    /// The decoder made up a part of this frame.
    void AddConcealed(int64_t time) { AppendRange(concealed_, {time, time}); }
    /// A frame of this length shows what the decoder made up since `start`.
    void AddSpoiled(int64_t start, int64_t duration);

    int64_t GetEnd() const { return std::max(end_, std::min(heldUntil_, window_.end)); }  // of the last frame
    bool EndsInDamage() const;
    /// The decoder refused or made up something in this time.
    bool HasDamage(const ReaderTimeRange& range) const;
    /// The stream has frames for most of this time, and pauses nowhere near it.
    bool GoesOn(const ReaderTimeRange& range) const;
    /// `damage` is what the source has seen, `joints` where it wants no frames; `statedEnd` where they should
    /// have ended, or 0.
    StreamLoss Measure(std::vector<ReaderTimeRange> damage, const std::vector<ReaderTimeRange>& joints,
                       int64_t statedEnd) const;
    int64_t GetCrowdedTime() const { return crowdedTime_; }
    /// How long made-up frames were shown, but for those that began with one of these gaps.
    int64_t MeasureSpoiled(const std::vector<ReaderTimeRange>& gaps) const;

private:
    struct Gap {
        ReaderTimeRange range;   // from frame to frame, as far as is known
        ReaderTimeRange wanted;  // of that, in the window
        bool isLast;             // the stream may simply have ended
    };
    void NoteEarlier(const ReaderTimeRange& frame);
    int64_t FindGapStart() const;
    Gap GetLastGap() const;

    ReaderTimeRange window_;
    std::optional<int64_t> earlier_, next_;  // the end of the last frame before the window, and the next one
    int64_t end_ = 0, heldUntil_ = 0, earlierWindows_ = 0;
    std::optional<int64_t> lastFrameEnd_;
    int64_t crowdedTime_ = 0;
    std::vector<Gap> gaps_;
    std::vector<ReaderTimeRange> damage_, concealed_;
    struct Spoiled {
        int64_t start, duration;
    };
    std::vector<Spoiled> spoiled_;
};
