#include "Lib/AV/codecs/library/H264ReorderQueue.h"

namespace av {

// The order count tells the place; picture types alone wouldn't say whether a B picture is shown before or
// after the B picture that it refers to.
void H264ReorderQueue::Add(Entry entry) {
    constexpr size_t kMaxReorderedFrames = 16;
    size_t place = entries_.size();
    while (!entry.restartsOrder && place > available_ &&
           entries_[place - 1].pictureOrderCount > entry.pictureOrderCount)
        --place;
    // Only a reference between two others can have further pictures put before it and its neighbor.
    if (place == entries_.size() || !entry.isReference) available_ = place;
    entries_.insert(entries_.begin() + ptrdiff_t(place), std::move(entry));
    if (entries_.size() - available_ > kMaxReorderedFrames) ++available_;
}

std::optional<H264ReorderQueue::Entry> H264ReorderQueue::Take() {
    if (available_ == 0) return {};
    --available_;
    Entry entry = std::move(entries_.front());
    entries_.pop_front();
    return entry;
}

}  // namespace av
