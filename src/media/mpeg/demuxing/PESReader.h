// Takes the transport packets of one PID apart. Whoever reads a recording has its lost and repeated packets
// and its PES headers judged here, so that what converts can also be watched.
#pragma once

#include "Lib/AV/ts/TSPacket.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

/// A piece of a PES packet's payload, without the headers.
struct PESPiece {
    std::span<const uint8_t> payload{};
    bool startsUnit = false;  // the first piece of a PES packet
    // Of the PES packet, on its first piece only.
    int64_t pts = 0, dts = 0;   // 33 bits, 0 absent
    uint8_t pesStreamID = 0;    // 0xE0 to 0xEF and 0xFD video, 0xC0 to 0xDF audio, …
    int32_t extensionID = -1;   // stream_id_extension
    int32_t payloadLength = 0;  // of all pieces; 0 unknown
    /// How often packets of this stream were missing before it, or left out by a disc's title, since the last
    /// jump.
    uint32_t losses = 0;

    bool IsVideo() const {
        return (pesStreamID >= 0xE0 && pesStreamID <= 0xEF) ||
               (pesStreamID == 0xFD && extensionID >= 0x55 && extensionID <= 0x5F);
    }
};

class PESReader {
public:
    /// None when the packet adds nothing: it is a repeated, damaged or scrambled one, or ends within a PES
    /// header. The payload is valid as long as the packet's bytes, and until the next one is added.
    std::optional<PESPiece> Add(const av::TSPacketRef& packet);

    /// Reading goes on elsewhere: with the next PES packet, or also within one.
    void Jump(bool beginsWithin = false);
    /// The tables say that the stream isn't there: it begins anew, and with any counter.
    void Pause() { counter_.reset(); }
    /// Behind a jump: the packet that came last before that place, so that what is missing in between shows.
    void Recall(const av::TSPacketRef& packet) { counter_ = packet.GetContinuityCounter(); }

    /// What came last in place of a PES packet is none.
    bool IsInGarbage() const { return isInGarbage_; }
    /// The packet that was added last began a PES packet that says it is scrambled. Damage makes some look
    /// so.
    bool IsScrambled() const { return isScrambled_; }

private:
    bool IsRepeated(const av::TSPacketRef& packet, std::span<const uint8_t> payload);
    std::optional<PESPiece> Start(std::span<const uint8_t> bytes);

    bool isInPacket_ = false;  // a PES packet has begun
    bool isInGarbage_ = false;
    std::vector<uint8_t> header_;  // a PES header that goes on in the next packet
    bool isScrambled_ = false;

    std::optional<int> counter_;        // of the last packet
    std::vector<uint8_t> lastPayload_;  // its contents
    uint32_t losses_ = 0;
    int inStep_ = 0, outOfStep_ = 0;  // counters of late
};
