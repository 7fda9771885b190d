// Puts headers together bit by bit.
#pragma once

#include "media/bitstream/StartCodes.h"

#include <cstdint>
#include <vector>

class BitWriter {
public:
    BitWriter& Bits(unsigned count, uint32_t value) {
        for (unsigned i = count; i-- > 0;) {
            if (filled_ % 8 == 0) bytes_.push_back(0);
            bytes_.back() |= uint8_t((value >> i & 1) << (7 - filled_ % 8));
            ++filled_;
        }
        return *this;
    }
    BitWriter& UE(uint32_t value) {  // Exp-Golomb
        unsigned length = 0;
        while ((value + 1) >> (length + 1)) ++length;
        return Bits(length, 0).Bits(length + 1, value + 1);
    }
    BitWriter& Align() {
        filled_ = bytes_.size() * 8;
        return *this;
    }
    const std::vector<uint8_t>& GetBytes() const { return bytes_; }

private:
    std::vector<uint8_t> bytes_;
    size_t filled_ = 0;
};

/// Behind the start code 00 00 00 01.
inline void AppendUnit(std::vector<uint8_t>& stream, uint8_t code, const BitWriter& unit) {
    stream.insert(stream.end(), {0, 0, 0, 1, code});
    AppendWithEmulationPrevention(unit.GetBytes(), stream);
}
