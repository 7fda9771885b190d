// The input that a decoder library hasn't taken yet, because it had a picture to give first.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <span>
#include <vector>

namespace av {

class BackEndInputQueue {
public:
    /// Hands over an access unit from an offset on; answers how many bytes the library took.
    using Feed = std::function<size_t(std::span<const uint8_t> accessUnit, size_t offset, int64_t number)>;

    /// Feeds what waits, then the input, until a picture is ready (true) or the library takes no more. What
    /// is left of the input waits; it is dropped when sixteen others do.
    bool Pump(std::span<const uint8_t> input, int64_t number, const std::function<bool()>& isReady,
              const Feed& feed);

private:
    struct Entry {
        std::vector<uint8_t> bytes;
        size_t read;
        int64_t number;
    };
    std::deque<Entry> entries_;
};

}  // namespace av
