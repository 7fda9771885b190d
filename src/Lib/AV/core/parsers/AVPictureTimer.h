// Gives the pictures of a video stream their times, and holds each back until its successor is known.
#pragma once

#include "Lib/AV/core/frames/AVFrameVideo.h"
#include "Lib/AV/runtime/AVTime.h"

#include <deque>
#include <functional>
#include <optional>

namespace av {

/// Where a picture stands in display order, by its coding's own count. Pictures without a time stamp are
/// placed by it, from the nearest that has one.
struct AVPictureOrder {
    int64_t count = 0;
    double ticksPerCount = 0;
    bool isNominal = false;  // the stamps know better how long a count lasts
};

struct AVCodedPicture {
    TCounted<AVFrameVideo> frame{};
    AVPictureOrder order{};
    double duration = 0;
    std::optional<int64_t> stamp{};
    std::vector<std::vector<uint8_t>> userData{};
};

/// The CTS runs beside the PTS, from the index time of a key picture; it is placed anew at a key picture
/// whose index time didn't advance as its PTS did.
class AVPictureTimer {
public:
    using Deliver = std::function<void(TCounted<AVFrame>)>;

    AVPictureTimer(AVTimeStampTracker& tracker, bool clampsTimeJumps, Deliver deliver)
        : tracker_(tracker), clampsTimeJumps_(clampsTimeJumps), deliver_(std::move(deliver)) {}

    /// In decoding order, which is also the order of delivery. The first ones wait for a time stamp.
    void Add(AVCodedPicture picture);
    std::optional<int64_t> Predict(const AVPictureOrder& order) const;
    void ReleaseAll();
    void Reset();
    /// In reverse no picture is held back.
    void SetForward(bool forward) { isForward_ = forward; }

private:
    struct Anchor {
        int64_t pts, count;
    };
    struct TimePair {
        int64_t pts, indexTime;
    };

    void PassJump(AVCodedPicture& picture);
    void SetAnchor(const AVCodedPicture& picture);
    void PublishUnstamped();
    void Publish(AVCodedPicture& picture);
    int64_t ComputeCTS(int64_t pts, int64_t indexTime, bool isKey);
    void ReleaseUpTo(int64_t cts);
    void ReleaseOldest(int64_t limit);

    AVTimeStampTracker& tracker_;
    const bool clampsTimeJumps_;
    const Deliver deliver_;
    bool isForward_ = true;
    std::optional<bool> hasStamps_;  // the stream

    struct State {
        std::optional<Anchor> anchor;
        std::optional<Anchor> latest;  // the last picture that isn't shown before another one
        std::optional<double> measuredTicksPerCount;
        std::vector<AVCodedPicture> unstamped;  // before the first stamp
        std::optional<TimePair> base, lastKey;
        std::deque<TCounted<AVFrameVideo>> held;
        std::deque<int64_t> history;  // of CTS
        int64_t previousCTS = 0;
    } state_;
};

}  // namespace av
