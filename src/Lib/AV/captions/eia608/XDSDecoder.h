// Collects the packets of the extended data services, which share field 2 with the captions.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <vector>

namespace av {

struct XDSPacket {
    int32_t classIndex = 0;  // 0 current programme, 1 future programme, 2 channel … 6
    uint8_t type = 0;
    std::vector<uint8_t> data = {};
};

/// Gets each packet whose checksum is right.
using XDSClient = std::function<void(const XDSPacket&)>;

class XDSDecoder {
public:
    explicit XDSDecoder(XDSClient client) : client_(std::move(client)) {}

    /// The bytes have passed CheckCaptionParity. An interrupted packet is lost: its continuation begins anew.
    void InputPair(uint8_t first, uint8_t second);
    /// Of the last complete packet of that class and type.
    std::optional<std::vector<uint8_t>> GetPacketData(int32_t classIndex, uint8_t type) const;

private:
    void EndPacket(const XDSPacket& packet, uint8_t checksum);

    const XDSClient client_;
    std::optional<XDSPacket> receiving_;
    std::map<std::pair<int32_t, uint8_t>, std::vector<uint8_t>> complete_;
};

}  // namespace av
