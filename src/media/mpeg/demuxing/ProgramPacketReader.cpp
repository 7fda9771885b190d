#include "media/mpeg/demuxing/ProgramPacketReader.h"

#include "core/ByteReader.h"
#include "media/mpeg/PESHeaders.h"

std::optional<ProgramPacketReader::Piece> ProgramPacketReader::Read(std::span<const uint8_t> packet) {
    constexpr uint8_t kPrivateStream1 = 0xBD;
    isScrambled_ = false;
    const PESHeader header = ParsePESHeaderBytes(packet);
    if (header.payloadOffset < 6 || size_t(header.payloadOffset) >= packet.size()) return std::nullopt;
    isScrambled_ = packet[6] >> 6 == 2 && packet[6] & 0x30;
    if (isScrambled_) return std::nullopt;
    Piece piece;
    piece.payload = packet.subspan(size_t(header.payloadOffset));
    piece.startsUnit = true;
    piece.pts = header.pts;
    piece.dts = header.dts;
    piece.pesStreamID = packet[3];
    piece.extensionID = GetPESExtendedStreamId(packet);
    piece.streamID = packet[3];
    if (packet[3] == kPrivateStream1 && !TakeSubstream(piece)) return std::nullopt;
    piece.payloadLength = int32_t(piece.payload.size());
    return piece;
}

/// The sub-stream id comes first, then for audio the number of frames that begin in the packet and the place
/// of the first. Films that come from broadcasts may have plain AC-3 there.
bool ProgramPacketReader::TakeSubstream(Piece& piece) {
    constexpr int kAC3Sync = 0x0B77;
    const std::span<const uint8_t> payload = piece.payload;
    hasPlainAC3_ |= ByteReader(payload).BE16() == kAC3Sync;
    const uint8_t id = hasPlainAC3_ ? 0x80 : payload[0];
    piece.streamID = 0x100 + id;
    if (hasPlainAC3_) return true;
    size_t headerLength = id >= 0x80 && id <= 0xCF ? 4 : 1;
    if (id >= 0xB0 && id <= 0xB7) {
        // Some discs have one byte less in front of MLP: a unit's sync word at its usual place tells.
        constexpr uint32_t kMajorSync = 0xF8726FBA;
        if (ByteReader(payload).At(9).BE32() == kMajorSync) mlpHeaderLength_ = 5;
        headerLength = mlpHeaderLength_;
    }
    if (payload.size() <= headerLength) return false;
    piece.payload = payload.subspan(headerLength);
    return true;
}
