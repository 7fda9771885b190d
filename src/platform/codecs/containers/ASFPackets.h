// The data packets of ASF files (Windows Media).
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace platform {

/// Places are counted from the packet's start.
struct ASFPacket {
    struct Payload {
        int stream;
        uint32_t object;                       // the number of the frame in its stream
        bool beginsObject = false;             // else it goes on with one
        std::optional<size_t> timePlace = {};  // of the time at which that is shown
    };
    size_t sendTimePlace = 0;
    std::vector<Payload> payloads;

    /// Up to where the bytes end.
    static ASFPacket Parse(std::span<const uint8_t> bytes);
};

/// Milliseconds that run over after 49.7 days, as all times in the packets.
uint32_t ReadASFTime(std::span<const uint8_t> bytes, size_t place);

}  // namespace platform
