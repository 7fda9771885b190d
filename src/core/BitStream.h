// Reads and writes bits over a caller's bytes, most significant bit first, and checks them. Owns nothing,
// copies nothing; nothing behind the read limit is ever touched.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

class CBitStream {
public:
    CBitStream() = default;
    /// The read limit is the larger of size and limit, for buffers with readable bytes behind the data.
    CBitStream(const uint8_t* data, size_t size, size_t limit = 0) { SetBuffer(data, size, limit); }
    CBitStream(uint8_t* data, size_t size, size_t limit = 0) { SetBuffer(data, size, limit); }
    explicit CBitStream(std::span<const uint8_t> bytes) { SetBuffer(bytes.data(), bytes.size()); }
    void SetBuffer(const uint8_t* data, size_t size, size_t limit = 0);
    void SetBuffer(uint8_t* data, size_t size, size_t limit = 0);  // this one can be written, too

    uint32_t GetBit() { return GetBits(1); }
    uint32_t GetBits(unsigned count);  // 0 to 32; bits past the limit read as 0
    uint32_t PeekBits(unsigned count) const;
    uint32_t GetByte() { return GetBits(8); }
    uint32_t GetWord16() { return GetBits(16); }
    uint32_t GetWord32() { return GetBits(32); }
    uint64_t GetWord64();
    uint32_t GetUE();  // Exp-Golomb; 0xFFFFFFFF for a code of more than 32 leading zeros
    int32_t GetSE();
    /// Copies from the bit position; 0, and no move, when fewer lie before the read limit.
    size_t GetBytes(void* destination, size_t count);

    size_t BitsLeft() const;  // before the size
    size_t BytesLeft() const { return BitsLeft() / 8; }
    size_t GetBytePosition() const { return position_; }
    void SetBytePosition(int64_t position);  // clamped; bit offset 0
    unsigned GetBitOffset() const { return offset_; }
    void SetBitOffset(unsigned offset) { offset_ = position_ < limit_ ? offset & 7 : 0; }
    void SkipBits(size_t count);
    void SkipByte() { SkipBytes(1); }
    void SkipBytes(int64_t count);  // also backwards; the bit offset stays
    void ByteAlign();

    // Searches from the byte position on; the match begins before `end`. A hit leaves the reader on its first
    // byte, a miss leaves it where it was.
    bool FindStartCode(size_t end);  // 00 00 01
    bool FindPattern16(uint16_t pattern, size_t end, uint16_t mask = 0xFFFF);
    bool FindPattern32(uint32_t pattern, size_t end, uint32_t mask = 0xFFFFFFFF);

    // A write that would pass the size is dropped whole.
    void PutBits(unsigned count, uint32_t value);
    void PutBytes(std::span<const uint8_t> bytes);

    const uint8_t* GetData() const { return data_; }
    size_t GetSize() const { return size_; }

private:
    bool FindWord(size_t bytes, uint32_t pattern, size_t end, uint32_t mask);

    const uint8_t* data_ = nullptr;
    uint8_t* writable_ = nullptr;
    size_t size_ = 0, limit_ = 0, position_ = 0;
    unsigned offset_ = 0;
};

/// The place of the next 00 00 01 in the bytes from `start` on, or their length when there is none.
size_t FastFindStartCodePrefix(std::span<const uint8_t> bytes, size_t start = 0);

/// CRC-32 of ISO/IEC 13818-1 Annex B: 0 over a whole intact section.
uint32_t CalcMPEGCRC32(std::span<const uint8_t> bytes, uint32_t initial = 0xFFFFFFFF);

/// Big-endian and little-endian numbers at any address.
constexpr uint16_t GetBE16(const uint8_t* p) {
    return uint16_t(p[0] << 8 | p[1]);
}
constexpr uint32_t GetBE24(const uint8_t* p) {
    return uint32_t(p[0]) << 16 | uint32_t(p[1]) << 8 | p[2];
}
constexpr uint32_t GetBE32(const uint8_t* p) {
    return uint32_t(p[0]) << 24 | GetBE24(p + 1);
}
constexpr uint64_t GetBE64(const uint8_t* p) {
    return uint64_t(GetBE32(p)) << 32 | GetBE32(p + 4);
}
constexpr uint16_t GetLE16(const uint8_t* p) {
    return uint16_t(p[1] << 8 | p[0]);
}
constexpr uint32_t GetLE24(const uint8_t* p) {
    return uint32_t(p[2]) << 16 | uint32_t(p[1]) << 8 | p[0];
}
constexpr uint32_t GetLE32(const uint8_t* p) {
    return uint32_t(p[3]) << 24 | GetLE24(p);
}
constexpr uint64_t GetLE64(const uint8_t* p) {
    return uint64_t(GetLE32(p + 4)) << 32 | GetLE32(p);
}
