// Reads the fields of foreign bytes in order, and checks every one against the end.
#pragma once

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

    uint8_t U8() { return uint8_t(BigEndian(1)); }
    uint16_t BE16() { return uint16_t(BigEndian(2)); }
    uint32_t BE24() { return uint32_t(BigEndian(3)); }
    uint32_t BE32() { return uint32_t(BigEndian(4)); }
    uint64_t BE64() { return BigEndian(8); }
    uint16_t LE16() { return uint16_t(LittleEndian(2)); }
    uint32_t LE32() { return uint32_t(LittleEndian(4)); }
    uint64_t LE64() { return LittleEndian(8); }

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
    uint64_t BigEndian(size_t count) {
        uint64_t value = 0;
        for (const uint8_t byte : Bytes(count)) value = value << 8 | byte;
        return value;
    }
    uint64_t LittleEndian(size_t count) {
        uint64_t value = 0;
        for (int shift = 0; const uint8_t byte : Bytes(count)) {
            value |= uint64_t(byte) << shift;
            shift += 8;
        }
        return value;
    }

    std::span<const uint8_t> bytes_;
    size_t position_ = 0;
    bool isGood_ = true;
};
