// Brings H.264 pictures from the order of the stream into display order.
#pragma once

#include "Lib/AV/codecs/CodecDescription.h"
#include "platform/codecs/Frames.h"

#include <deque>
#include <optional>

namespace av {

class H264ReorderQueue {
public:
    struct Entry {
        int64_t input = kUnknownInput;
        int32_t pictureOrderCount = 0;
        bool restartsOrder = false, isReference = false;
        CodecFieldOrder fields = {};
        platform::VideoFrame frame = {};  // none when the decoder has dropped it
    };

    void Add(Entry entry);
    /// No later picture goes before those that wait.
    void Drain() { available_ = entries_.size(); }
    /// The next one whose place is sure.
    std::optional<Entry> Take();

private:
    std::deque<Entry> entries_;
    size_t available_ = 0;
};

}  // namespace av
