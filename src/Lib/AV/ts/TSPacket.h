// Reading single packets of a transport stream.
#pragma once

#include <cstdint>
#include <span>

namespace av {

constexpr int kTSPacketSize = 188;
constexpr uint8_t kTSSyncByte = 0x47;

/// One packet, from its sync byte on; doesn't own the bytes.
struct TSPacketRef {
    const uint8_t* packet;
    int32_t length = kTSPacketSize;

    int GetPID() const { return (packet[1] & 0x1F) << 8 | packet[2]; }
    bool StartsUnit() const { return packet[1] & 0x40; }
    bool HasTransportError() const { return packet[1] & 0x80; }
    bool IsScrambled() const { return packet[3] & 0xC0; }
    int GetContinuityCounter() const { return packet[3] & 0x0F; }
    /// The sender says that the counter or the clock begins anew here.
    bool HasDiscontinuity() const { return packet[3] & 0x20 && packet[4] > 0 && packet[5] & 0x80; }
};

/// The payload; empty when the packet has none.
std::span<const uint8_t> TSPacketGetPayload(const TSPacketRef& packet);
/// The program clock's base (90 kHz), -1 when the packet carries none; then the discontinuity flag is left
/// as it was.
int64_t TSPacketGetPCR(const TSPacketRef& packet, bool* discontinuity = nullptr);

}  // namespace av
