// The coded bits of a slice, through a window of 64 of them. Behind the end of the data come zeros, which end
// a slice like a start code does.
#pragma once

#include "Lib/AV/mpegvideo/records/MDSliceJob.h"
#include "core/BitStream.h"

#include <algorithm>

namespace av {

class MDBits {
public:
    explicit MDBits(const MDSliceJob& slice)
        : first_(slice.data), next_(first_ + slice.bitPosition / 8), end_(first_ + slice.bitsAvailable / 8) {
        Refill();
        Skip(slice.bitPosition % 8);
    }

    /// At least 56 bits can be looked at afterwards.
    void Refill() {
        if (end_ - next_ >= 8) [[likely]] {
            window_ |= GetBE64(next_) >> count_;
            next_ += (63 - count_) >> 3;
            count_ |= 56;
        } else {
            RefillAtEnd();
        }
    }
    /// Cheaper where few of them are used up each time.
    void RefillBelow(int count) {
        if (count_ < count) Refill();
    }
    uint64_t GetWindow() const { return window_; }
    uint32_t Peek(int count) const { return uint32_t(window_ >> (64 - count)); }
    void Skip(int count) { window_ <<= count, count_ -= count; }
    uint32_t Get(int count) {
        const uint32_t value = Peek(count);
        Skip(count);
        return value;
    }
    bool GetFlag() { return Get(1) != 0; }

    /// From the first bit of the data, at most its last.
    int32_t GetPosition() const {
        return int32_t(std::min((next_ - first_) * 8 - count_, (end_ - first_) * 8));
    }

private:
    void RefillAtEnd() {
        for (; count_ < 56; ++next_, count_ += 8)
            if (next_ < end_) window_ |= uint64_t(*next_) << (56 - count_);
    }

    uint64_t window_ = 0;  // the next bit is the highest
    int count_ = 0;        // of its bits; what lies below them may be there already
    const uint8_t *first_, *next_, *end_;
};

}  // namespace av
