/*
 * Feeds a decoder library in order of arrival, asking for a picture before each feed, and keeps
 * what it hasn't taken.
 */
#include "Lib/AV/codecs/plugins/BackEndInputQueue.h"

namespace av {

bool BackEndInputQueue::Pump(std::span<const uint8_t> input, int64_t number,
                             const std::function<bool()>& isReady, const Feed& feed) {
    constexpr size_t kMaxEntries = 16;
    // Nonzero so that the first round runs; a feed that takes 0 ends the loop.
    size_t read = 0, taken = 1;
    bool ready;
    while (!(ready = isReady()) && taken > 0 && (!entries_.empty() || read < input.size())) {
        if (entries_.empty()) {
            read += taken = feed(input, read, number);
            continue;
        }
        Entry& oldest = entries_.front();
        oldest.read += taken = feed(oldest.bytes, oldest.read, oldest.number);
        if (oldest.read >= oldest.bytes.size()) entries_.pop_front();
    }
    // Copies the whole unit, since a Feed may look back before its offset.
    if (read < input.size() && entries_.size() < kMaxEntries)
        entries_.push_back({{input.begin(), input.end()}, read, number});
    return ready;
}

}  // namespace av
