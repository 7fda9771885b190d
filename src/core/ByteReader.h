// Reads the fields of foreign bytes in order, and checks every one against the end.
#pragma once

#include "core/BitStream.h"

#include <cstdint>
#include <span>
#include <string_view>

/// The first failure stays: from then on numbers are 0, bytes and texts are empty, and nothing is left. Owns
/// nothing.
class ByteReader {
public:
    ByteReader() = default;
    explicit ByteReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    bool IsGood() const { return isGood_; }
    void Fail() {
        isGood_ = false;
        position_ = bytes_.size();
    }

    size_t GetPosition() const { return position_; }
    size_t GetLeft() const { return bytes_.size() - position_; }
    void Seek(uint64_t position) {
        if (!isGood_ || position > bytes_.size()) return Fail();
        position_ = position;
    }
    void Skip(uint64_t count) { Bytes(count); }

    uint8_t U8() {
        const std::span<const uint8_t> byte = Bytes(1);
        return byte.empty() ? 0 : byte[0];
    }
    uint16_t BE16() { return Number<2>(GetBE16); }
    uint32_t BE24() { return Number<3>(GetBE24); }
    uint32_t BE32() { return Number<4>(GetBE32); }
    uint64_t BE64() { return Number<8>(GetBE64); }
    uint16_t LE16() { return Number<2>(GetLE16); }
    uint32_t LE32() { return Number<4>(GetLE32); }
    uint64_t LE64() { return Number<8>(GetLE64); }

    std::span<const uint8_t> Bytes(uint64_t count) {
        if (count > GetLeft()) {
            Fail();
            return {};
        }
        position_ += count;
        return bytes_.subspan(position_ - count, count);
    }
    std::span<const uint8_t> Rest() { return Bytes(GetLeft()); }
    std::string_view Text(uint64_t count) {
        const std::span<const uint8_t> bytes = Bytes(count);
        return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
    }
    /// A reader for the next bytes alone, whose failures are its own. When they aren't all there, both fail.
    ByteReader Take(uint64_t count) {
        ByteReader part(Bytes(count));
        part.isGood_ = isGood_;
        return part;
    }
    /// A second reader that stands at this position.
    ByteReader At(uint64_t position) const {
        ByteReader other = *this;
        other.Seek(position);
        return other;
    }

private:
    template <size_t size, class Value>
    Value Number(Value (*get)(const uint8_t*)) {
        const std::span<const uint8_t> bytes = Bytes(size);
        return bytes.empty() ? 0 : get(bytes.data());
    }

    std::span<const uint8_t> bytes_;
    size_t position_ = 0;
    bool isGood_ = true;
};
