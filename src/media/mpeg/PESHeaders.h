// Headers of PES packets and program streams (ISO/IEC 11172-1 and 13818-1).
#pragma once

#include "Lib/AV/ts/TSPacket.h"
#include "core/BitStream.h"
#include "core/Status.h"

#include <cstdint>
#include <span>
#include <vector>

/// timestamps in ticks of 90 kHz, 0 when absent. The payload's place counts from the packet's 00 00 01.
struct PESHeader {
    int32_t payloadOffset = -1;
    int64_t pts = 0;
    int64_t dts = 0;
};

/// The reader stands behind stream_id and PES_packet_length and is left at the payload; offset -1 for too few
/// bytes.
PESHeader ParsePESHeaderBits(CBitStream& in);
/// A packet from its start code on, of stream id 0xBD, 0xC0 to 0xEF, 0xFA or 0xFD; an offset below 6 when the
/// header doesn't parse.
PESHeader ParsePESHeaderBytes(std::span<const uint8_t> packet);

/// The stream_id_extension of a packet with stream id 0xFD; -1 without one, -2 for too few bytes.
int32_t GetPESExtendedStreamId(std::span<const uint8_t> packet);

struct ProgramStreamMap {
    struct Stream {
        uint8_t streamType;
        uint8_t streamId;
    };
    int32_t videoKey = -1;  // the stream-format key of the video: 0, 10, 13 or 17
    std::vector<Stream> streams;
};
/// From the start code 00 00 01 BC on.
OSStatus ParseProgramStreamMap(std::span<const uint8_t> bytes, ProgramStreamMap& map);

/// The system_clock_reference_base of a pack header, from its start code on; -1 for too few bytes.
int64_t ReadPackClock(std::span<const uint8_t> bytes);
/// Whether that only repeats the first timestamp behind it: some multiplexers have no clock of their own.
bool RepeatsTimestamp(std::span<const uint8_t> pack);

/// The distance of the packs when the bytes begin with a pack header: 2,048, 2,324, 2,352, 4,096, or 0.
int32_t DetectProgramStreamPackSize(std::span<const uint8_t> bytes);

/// The packets of this stream carry flags and timestamps before their payload.
constexpr bool HasPESHeader(uint8_t streamId) {
    return streamId == 0xBD || (streamId >= 0xC0 && streamId <= 0xEF) || streamId == 0xFA || streamId == 0xFD;
}

/// The id of the stream whose PES packet with such a header begins in this transport packet; 0 none.
uint8_t FindStartOfPES(const av::TSPacketRef& packet);
