// Seek indexes for movies that have none: the duration is taken from time stamps near both ends, and the
// entries between are interpolated, one for every half second.
#pragma once

#include "Lib/AV/core/input/AVMovieMetaData.h"
#include "Lib/AV/core/input/AVMoviePacketSourcePS.h"

namespace av {

/// The data source outlives it.
class AVHeuristicMetaData : public AVMovieMetaData {
public:
    bool IsEstimated() const override { return true; }

protected:
    AVHeuristicMetaData(AVMovieDataSource& dataSource, bool isGrowing)
        : AVMovieMetaData(isGrowing), dataSource_(dataSource), fileSize_(dataSource.GetEnd()) {}

    /// The first time stamp of the packets that begin in the range.
    virtual std::optional<int64_t> FindTime(int64_t position, size_t length) = 0;
    void Build();

    AVMovieDataSource& dataSource_;
    const int64_t fileSize_;
    int64_t firstTime_ = 0;

private:
    int64_t EstimateDuration();
    std::optional<int64_t> FindFirstTime();
    std::optional<int64_t> FindTimeBefore(int64_t end);
};

class AVTSMetaData : public AVHeuristicMetaData {
public:
    /// Of the video stream, or of the audio stream where there is no video.
    AVTSMetaData(AVMovieDataSource& dataSource, int32_t pid, bool isGrowing = false);

private:
    std::optional<int64_t> FindTime(int64_t position, size_t length) override;

    const int32_t pid_;
};

class AVPSMetaData : public AVHeuristicMetaData {
public:
    explicit AVPSMetaData(AVMovieDataSource& dataSource, bool isGrowing = false);
    /// Precise: the position of the last key picture before the key.
    AVIndexLookup Lookup(int64_t key, AVIndexColumn column, bool precise) override;

private:
    std::optional<int64_t> FindTime(int64_t position, size_t length) override;
    std::optional<int64_t> FindFrameStart(int64_t start, int64_t end);

    std::mutex searchMutex_;
    AVMoviePacketSourcePS source_;
    AVMoviePacketBuffer buffer_;
};

}  // namespace av
