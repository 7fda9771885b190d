/*
 * Cuts byte streams at their start codes: copies single headers, strips fill bytes, walks over
 * units, and removes or inserts emulation-prevention bytes. The functions keep no state between
 * calls; only the walker remembers the start code it will go on from.
 */
#include "media/bitstream/StartCodes.h"

#include <algorithm>

std::vector<uint8_t> CopyHeaderWithStartCode(const CBitStream& in, uint8_t code) {
    constexpr size_t kMaxBytes = 4096;
    const size_t start = in.GetBytePosition();
    // Bounds the copy where no further start code follows.
    const size_t end = std::min(in.GetSize(), start + kMaxBytes);
    if (start >= end) return {0, 0, 1, code};
    const size_t next = FastFindStartCodePrefix({in.GetData(), end}, start);
    const auto body = TrimFill({in.GetData() + start, next - start});
    std::vector<uint8_t> header(4 + body.size());
    header[2] = 1;
    header[3] = code;
    std::copy(body.begin(), body.end(), header.begin() + 4);
    return header;
}

std::span<const uint8_t> TrimFill(std::span<const uint8_t> bytes) {
    constexpr size_t kShortestFill = 16;  // no header ends in as many
    size_t length = bytes.size();
    while (length > 0 && bytes[length - 1] == 0xFF) --length;
    // 15 trailing 0xFF stay, as they could be data; from 16 on all of them go.
    return bytes.size() - length < kShortestFill ? bytes : bytes.first(length);
}

std::optional<std::span<const uint8_t>> NALUnitWalker::Next() {
    while (start_ < bytes_.size()) {
        const size_t begin = start_ + 3;
        start_ = FastFindStartCodePrefix(bytes_, begin);
        // Zeros in front of a start code belong to the gap or to a four-byte code, not to the
        // unit.
        size_t end = start_;
        while (end > begin && bytes_[end - 1] == 0) --end;
        if (end > begin) return bytes_.subspan(begin, end - begin);
    }
    return std::nullopt;
}

size_t RemoveEmulationPrevention(std::span<const uint8_t> bytes, std::span<uint8_t> destination) {
    size_t length = 0;
    int zeros = 0;
    for (size_t i = 0; i < bytes.size() && length < destination.size(); ++i) {
        if (zeros >= 2 && bytes[i] == 3) {
            zeros = 0;
            continue;
        }
        // Counts the zeros in a row; 00 00 03 01 becomes 00 00 01.
        zeros = bytes[i] == 0 ? zeros + 1 : 0;
        destination[length++] = bytes[i];
    }
    return length;
}

void AppendWithEmulationPrevention(std::span<const uint8_t> bytes, std::vector<uint8_t>& destination) {
    int zeros = 0;
    for (const uint8_t byte : bytes) {
        if (zeros >= 2 && byte <= 3) {
            destination.push_back(3);
            // The inserted 03 breaks the run, so 00 00 00 00 becomes 00 00 03 00 00.
            zeros = 0;
        }
        zeros = byte == 0 ? zeros + 1 : 0;
        destination.push_back(byte);
    }
}
