// Readers pass over sections with a wrong checksum, and so nearly everything that a fuzzer does to them.
#pragma once

#include "Lib/AV/ts/TSPacket.h"
#include "core/BitStream.h"

#include <algorithm>
#include <vector>

/// The stream with right checksums for the sections that fit into their packet.
inline std::vector<uint8_t> MendSections(std::span<const uint8_t> stream) {
    std::vector<uint8_t> mended(stream.begin(), stream.end());
    const bool hasArrivalTimes = !stream.empty() && stream[0] != av::kTSSyncByte;
    for (size_t at = hasArrivalTimes ? 4 : 0; at + av::kTSPacketSize <= mended.size();
         at += av::kTSPacketSize + (hasArrivalTimes ? 4 : 0)) {
        const av::TSPacketRef packet{&mended[at]};
        std::span<const uint8_t> section = av::TSPacketGetPayload(packet);
        if (mended[at] != av::kTSSyncByte || !packet.StartsUnit() || section.empty()) continue;
        section = section.subspan(std::min<size_t>(1 + section[0], section.size()));
        const size_t end = section.size() < 3 ? 0 : 3 + (GetBE16(&section[1]) & 0xFFF);
        if (end < 8 || end > section.size()) continue;
        const uint32_t crc = CalcMPEGCRC32(section.first(end - 4));
        for (size_t i = 0; i < 4; ++i)
            mended[size_t(section.data() - mended.data()) + end - 4 + i] = uint8_t(crc >> (24 - 8 * i));
    }
    return mended;
}
