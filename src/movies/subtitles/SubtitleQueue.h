// Keeps the reader's subtitles until the frames come that they lie on.
#pragma once

#include "movies/decode/FrameReader.h"

#include <deque>

class SubtitleQueue {
public:
    void Add(const ReaderItem& subtitle) { events_.push_back(subtitle); }
    void Clear() { events_.clear(); }

    /// What is shown at this time; null for nothing. Times only go forward.
    std::shared_ptr<const SubtitleContent> GetShown(int64_t time) {
        while (events_.size() > 1 && events_[1].time <= time) events_.pop_front();
        if (events_.empty() || events_.front().time > time) return nullptr;
        const ReaderItem& event = events_.front();
        return event.duration <= 0 || time < event.time + event.duration ? event.subtitle : nullptr;
    }

private:
    std::deque<ReaderItem> events_;
};
