// Puts bytes together for formats that the program writes: numbers in either byte order, texts, gaps.
#pragma once

#include "core/Status.h"

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <vector>

// Appends each value to the end of one growing byte vector and returns the writer itself, so that
// calls can be chained in the order of the format's fields. Numbers wider than their field lose
// their upper bits without notice.
class ByteWriter {
public:
    ByteWriter& U8(uint32_t value) { return BigEndian(value, 1); }
    ByteWriter& BE16(uint32_t value) { return BigEndian(value, 2); }
    ByteWriter& BE24(uint32_t value) { return BigEndian(value, 3); }
    ByteWriter& BE32(uint32_t value) { return BigEndian(value, 4); }
    ByteWriter& BE64(uint64_t value) { return BigEndian(value, 8); }
    ByteWriter& LE16(uint32_t value) { return LittleEndian(value, 2); }
    ByteWriter& LE32(uint32_t value) { return LittleEndian(value, 4); }
    ByteWriter& LE64(uint64_t value) { return LittleEndian(value, 8); }
    /// As the machine holds it in memory.
    template <class T>
    ByteWriter& Host(T value) {
        uint8_t raw[sizeof(T)];
        // T must be trivially copyable, since its raw bytes are taken, padding included.
        std::memcpy(raw, &value, sizeof(T));
        return Bytes(raw);
    }
    ByteWriter& Bytes(std::span<const uint8_t> value) {
        // The bytes mustn't come from this writer's own Get(), as growing the vector can move
        // them.
        bytes_.insert(bytes_.end(), value.begin(), value.end());
        return *this;
    }
    ByteWriter& Text(std::string_view value) {  // without a terminating zero
        bytes_.insert(bytes_.end(), value.begin(), value.end());
        return *this;
    }
    ByteWriter& Zeros(size_t count) {
        bytes_.resize(bytes_.size() + count);
        return *this;
    }

    size_t GetSize() const { return bytes_.size(); }
    // Valid until the next append or Take().
    std::span<const uint8_t> Get() const { return bytes_; }
    // Moves the bytes out and leaves the writer empty.
    std::vector<uint8_t> Take() { return std::move(bytes_); }

private:
    ByteWriter& BigEndian(uint64_t value, int count) {
        // BE24(0x010203) shifts by 16, 8 and 0 and appends 01 02 03.
        for (int shift = (count - 1) * 8; shift >= 0; shift -= 8) bytes_.push_back(uint8_t(value >> shift));
        return *this;
    }
    ByteWriter& LittleEndian(uint64_t value, int count) {
        // LE16(0x1234) appends 34, then 12.
        for (int i = 0; i < count; ++i) bytes_.push_back(uint8_t(value >> (8 * i)));
        return *this;
    }

    std::vector<uint8_t> bytes_;
};
