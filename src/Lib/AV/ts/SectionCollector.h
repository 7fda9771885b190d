// Puts the sections of one PID together from its packets.
#pragma once

#include "Lib/AV/ts/TSPacket.h"

#include <functional>
#include <vector>

namespace av {

class SectionCollector {
public:
    /// Gives every section that has become whole to the function; its bytes live as long as the call. Those
    /// with a wrong CRC are dropped.
    void Add(const TSPacketRef& packet, const std::function<void(std::span<const uint8_t> section)>& take);

private:
    void Append(std::span<const uint8_t> bytes,
                const std::function<void(std::span<const uint8_t> section)>& take);

    std::vector<uint8_t> bytes_;
    bool isInSection_ = false;
};

}  // namespace av
