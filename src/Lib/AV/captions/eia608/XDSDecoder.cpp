/*
 * Builds one packet at a time from byte pairs: a start code opens it, data fills it, and an end
 * code sends it through the checksum test to the store and then the client.
 */
#include "Lib/AV/captions/eia608/XDSDecoder.h"

#include "Lib/AV/captions/eia608/CaptionPairParser.h"

#include <numeric>

namespace av {

constexpr uint8_t kEndCode = 0x0F;
constexpr size_t kMaxData = 32;

void XDSDecoder::InputPair(uint8_t first, uint8_t second) {
    if (first == kLostCaptionByte || second == kLostCaptionByte || (first == 0 && second == 0)) return;
    if (first > 0 && first < kEndCode) {
        // Codes 1 and 2 both give class 0, and either replaces a packet that is still open.
        receiving_ = XDSPacket{.classIndex = (first - 1) / 2, .type = second};
    } else if (first >= kEndCode && first < 0x20) {  // the end, or captions that interrupt
        const std::optional<XDSPacket> packet = std::exchange(receiving_, std::nullopt);
        if (packet && first == kEndCode) EndPacket(*packet, second);
    } else if (receiving_ && receiving_->data.size() < kMaxData) {
        receiving_->data.insert(receiving_->data.end(), {first, second});
    }
}

void XDSDecoder::EndPacket(const XDSPacket& packet, uint8_t checksum) {
    const int startCode = packet.classIndex * 2 + 1;
    const int sum =
        std::accumulate(packet.data.begin(), packet.data.end(), startCode + packet.type + kEndCode);
    // Start code, type, data, end code and checksum must add up to a multiple of 128: 1 + 3 + 0x41
    // + 0x42 + 0x0F is 150, so 106 fits.
    if ((sum + checksum) & 0x7F) return;
    complete_[{packet.classIndex, packet.type}] = packet.data;
    client_(packet);
}

std::optional<std::vector<uint8_t>> XDSDecoder::GetPacketData(int32_t classIndex, uint8_t type) const {
    const auto packet = complete_.find({classIndex, type});
    return packet == complete_.end() ? std::nullopt : std::optional(packet->second);
}

}  // namespace av
