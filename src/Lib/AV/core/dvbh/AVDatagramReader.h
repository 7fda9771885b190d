// UDP out of the IP datagrams that MPE sections carry (ETSI EN 301 192).
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace av {

struct AVUDPPacket {
    uint16_t destinationPort = 0;
    std::span<const uint8_t> payload;
};

class AVDatagramReader {
public:
    /// Takes a section whose CRC is right. Nothing for other tables and protocols, wrong checksums, and
    /// fragments before the last. The packet lasts as long as the section, and until the next call.
    std::optional<AVUDPPacket> Read(std::span<const uint8_t> section);

private:
    std::optional<AVUDPPacket> ReadIPv4(std::span<const uint8_t> datagram);

    std::optional<uint16_t> identification_;  // of the datagram whose fragments are being joined
    std::vector<uint8_t> fragments_;
};

}  // namespace av
