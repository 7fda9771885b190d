// Makes room for decoded pictures whose timestamps leave none: those of streams, which are read without a
// table of samples. It sees no further ahead than memory has room for pictures, so the times of tables are
// spread before, by movies/SharedTimes.h, and pass through here as they are.
#pragma once

#include "platform/codecs/Frames.h"

#include <optional>
#include <vector>

struct TimedPicture {
    platform::VideoFrame frame;
    int64_t time = 0;
    bool isSqueezed = false;  // the step from the picture before says nothing of the film's rate
};

/// Decoders deliver pictures in the order of showing, but some films give several of them the same time, or
/// an earlier one. Those wait for a time that leaves room for all, and are spread up to it.
class PictureSpreader {
public:
    explicit PictureSpreader(int64_t usualStep) : usualStep_(usualStep) {}

    void Add(TimedPicture picture);
    /// No time follows that the waiting ones could go up to.
    void Finish() { Spread(usualStep_); }
    void Reset();
    std::vector<TimedPicture> TakeReady();

private:
    bool MustWait(int64_t time) const;
    bool IsFull() const;
    int64_t GetStepTo(int64_t time) const;
    void Spread(int64_t step);

    const int64_t usualStep_;      // from picture to picture
    std::optional<int64_t> time_;  // of the last one that had room
    std::vector<platform::VideoFrame> waiting_;
    std::vector<TimedPicture> ready_;
};
