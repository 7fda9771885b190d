// One frame of those that a job decodes anyway, for its cover. Seeking to it would decode much a second time.
#pragma once

#include "core/TCGImage.h"
#include "core/threads/BackgroundTask.h"
#include "movies/decode/FrameReader.h"

class PassingFrame {
public:
    explicit PassingFrame(double seconds) : time_(int64_t(seconds * kReaderTimeScale)) {}

    /// The job's side, as a KavelFrameProc.
    bool Offer(const ReaderStream* video, const ReaderItem* item);
    /// Waits for it, once. Empty when it doesn't come, or is dark and not huge.
    TCGImage TakePicture(const IsCancelled& isCancelled);

private:
    struct Found {
        platform::VideoFrame frame;
        ReaderStream stream;
    };

    const int64_t time_;
    std::promise<std::optional<Found>> found_;
};
