#include "Bench.h"
#include "core/BitStream.h"

#include <cstring>
#include <random>

// A movie's worth of video with a start code every few kilobytes. 1 is the speed of the C library's own scan
// for a single byte.
BENCHMARK_RATIO("start-codes") {
    constexpr uint8_t kAbsent = 0x4D;
    std::vector<uint8_t> stream(256 << 20);
    std::mt19937 random(1);
    for (uint8_t& byte : stream) {
        byte = uint8_t(random());
        if (byte == kAbsent) ++byte;
    }
    for (size_t p = 0; p + 3 < stream.size(); p += 4000 + random() % 8000) {
        stream[p] = stream[p + 1] = 0;
        stream[p + 2] = 1;
    }
    volatile size_t result = 0;
    const double ours = Seconds([&] {
        size_t count = 0;
        for (size_t p = FastFindStartCodePrefix(stream); p < stream.size();
             p = FastFindStartCodePrefix(stream, p + 3))
            ++count;
        result = count;
    });
    const double theirs =
        Seconds([&] { result = std::memchr(stream.data(), kAbsent, stream.size()) != nullptr; });
    std::printf("# start codes: %.0f GB/s\n", double(stream.size()) / ours / 1e9);
    return theirs / ours;
}
