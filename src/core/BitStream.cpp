/*
 * Keeps a bit cursor as a byte position plus an offset of 0 to 7 bits over the caller's bytes.
 * Reading takes a left-aligned 64-bit window at the cursor, cuts the wanted bits off its top and
 * then moves on. Two bounds apply: reads and searches stop at limit_, while writes and BitsLeft
 * stop at size_. A nonzero offset implies position_ < limit_, which lets ByteAlign step one byte
 * on without a check. The start code scan and the CRC at the end are free functions without state.
 */
#include "core/BitStream.h"

#include "core/SSE2.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

void CBitStream::SetBuffer(const uint8_t* data, size_t size, size_t limit) {
    data_ = data;
    // Drops the pointer of an earlier writable buffer, so PutBits does nothing on read-only bytes.
    // The other overload has to set writable_ after this call.
    writable_ = nullptr;
    size_ = size;
    limit_ = std::max(size, limit);
    position_ = 0;
    offset_ = 0;
}

void CBitStream::SetBuffer(uint8_t* data, size_t size, size_t limit) {
    SetBuffer(static_cast<const uint8_t*>(data), size, limit);
    writable_ = data;
}

// The largest request needs 7 + 32 = 39 bits, so one 64-bit window is enough. Zero must leave
// early because a shift by 64 is undefined. With byte B5 (10110101), offset 2 and count 3, the
// result is 110, or 6.
uint32_t CBitStream::PeekBits(unsigned count) const {
    if (count == 0 || position_ >= limit_) return 0;
    uint64_t window;
    if (limit_ - position_ >= 8) {
        window = GetBE64(data_ + position_);
    } else {
        // Fewer than 8 bytes remain: they fill the window from the top, and the rest stays 0.
        window = 0;
        for (size_t i = 0; i < limit_ - position_; ++i)
            window |= uint64_t(data_[position_ + i]) << (56 - 8 * i);
    }
    return uint32_t(window << offset_ >> (64 - count));
}

uint32_t CBitStream::GetBits(unsigned count) {
    const uint32_t value = PeekBits(count);
    SkipBits(count);
    return value;
}

uint64_t CBitStream::GetWord64() {
    // A statement of its own, since the operands of | have no fixed order of evaluation.
    const uint64_t high = GetWord32();
    return high << 32 | GetWord32();
}

uint32_t CBitStream::GetUE() {
    const uint32_t window = PeekBits(32);
    // Also true at the read limit, where PeekBits gives 0.
    if (window == 0) {  // 32 zeros or more: the largest code, or none
        SkipBits(32);
        if (GetBit()) SkipBits(32);
        return 0xFFFFFFFF;
    }
    // Bits 00101 have two zeros: three bits are skipped, then 3 + GetBits(2) = 3 + 1 = 4. With 31
    // zeros the largest result is 0xFFFFFFFE, so 0xFFFFFFFF stays free as the mark.
    const unsigned zeros = unsigned(std::countl_zero(window));
    SkipBits(zeros + 1);
    return (1u << zeros) - 1 + GetBits(zeros);
}

int32_t CBitStream::GetSE() {
    const uint32_t code = GetUE();
    if (code == 0xFFFFFFFF) return 0;
    // Codes 1, 2, 3, 4 become 1, -1, 2, -2.
    return code & 1 ? int32_t(code / 2 + 1) : -int32_t(code / 2);
}

size_t CBitStream::GetBytes(void* destination, size_t count) {
    // Dividing the bits left, not multiplying count, keeps a huge count from overflowing. Three
    // bytes at offset 3 leave 21 bits, so two bytes can be had.
    if (position_ >= limit_ || count > ((limit_ - position_) * 8 - offset_) / 8) return 0;
    auto* out = static_cast<uint8_t*>(destination);
    if (offset_ == 0) {
        std::memcpy(out, data_ + position_, count);
        position_ += count;
    } else {
        for (size_t i = 0; i < count; ++i) out[i] = uint8_t(GetBits(8));
    }
    return count;
}

size_t CBitStream::BitsLeft() const {
    // The position may lie between size and limit, where the subtraction would wrap.
    return position_ >= size_ ? 0 : (size_ - position_) * 8 - offset_;
}

void CBitStream::SetBytePosition(int64_t position) {
    position_ = size_t(std::clamp<int64_t>(position, 0, int64_t(limit_)));
    offset_ = 0;
}

void CBitStream::SkipBits(size_t count) {
    if (position_ >= limit_) return;
    const size_t bits = offset_ + count;
    // Offset 6 plus 5 bits is 11: one byte on, offset 3. Reaching the limit parks the cursor there
    // with offset 0.
    if (bits / 8 >= limit_ - position_) {
        position_ = limit_;
        offset_ = 0;
    } else {
        position_ += bits / 8;
        offset_ = bits & 7;
    }
}

void CBitStream::SkipBytes(int64_t count) {
    position_ = size_t(std::clamp<int64_t>(int64_t(position_) + count, 0, int64_t(limit_)));
    if (position_ == limit_) offset_ = 0;
}

void CBitStream::ByteAlign() {
    if (offset_ == 0) return;
    offset_ = 0;
    ++position_;
}

bool CBitStream::FindStartCode(size_t end) {
    const size_t start = position_ + (offset_ != 0);
    // A match at end - 1 reaches to end + 1, so the scan needs two bytes more. Comparing end with
    // the limit first keeps end + 2 from overflowing.
    const size_t stop = end >= limit_ ? limit_ : std::min(limit_, end + 2);
    if (start >= stop) return false;
    const size_t found = FastFindStartCodePrefix({data_, stop}, start);
    if (found == stop) return false;
    position_ = found;
    offset_ = 0;
    return true;
}

bool CBitStream::FindPattern16(uint16_t pattern, size_t end, uint16_t mask) {
    return FindWord(2, pattern, end, mask);
}

bool CBitStream::FindPattern32(uint32_t pattern, size_t end, uint32_t mask) {
    return FindWord(4, pattern, end, mask);
}

bool CBitStream::FindWord(size_t bytes, uint32_t pattern, size_t end, uint32_t mask) {
    for (size_t p = position_ + (offset_ != 0); p < end && p + bytes <= limit_; ++p) {
        const uint32_t word = bytes == 2 ? GetBE16(data_ + p) : GetBE32(data_ + p);
        // The XOR leaves the differing bits, and those outside the mask don't count: FFFB matches
        // pattern FFE0 under mask FFE0.
        if ((word ^ pattern) & mask) continue;
        position_ = p;
        offset_ = 0;
        return true;
    }
    return false;
}

void CBitStream::PutBits(unsigned count, uint32_t value) {
    // Checked before the first byte changes, so a write happens whole or not at all.
    if (!writable_ || count == 0 || count > 32 || BitsLeft() < count) return;
    for (unsigned left = count; left > 0;) {
        const unsigned room = 8 - offset_;
        const unsigned taken = std::min(room, left);
        // Five bits 10110 at offset 6: the first round puts 10 into the low two bits, the second
        // puts 110 into the top three of the next byte. Bits outside the mask are kept.
        const uint8_t mask = uint8_t(((1u << taken) - 1) << (room - taken));
        const uint8_t bits = uint8_t((value >> (left - taken)) << (room - taken));
        writable_[position_] = uint8_t((writable_[position_] & ~mask) | (bits & mask));
        left -= taken;
        offset_ += taken;
        if (offset_ == 8) {
            offset_ = 0;
            ++position_;
        }
    }
}

void CBitStream::PutBytes(std::span<const uint8_t> bytes) {
    if (!writable_ || BitsLeft() < bytes.size() * 8) return;
    if (offset_ == 0) {
        std::copy(bytes.begin(), bytes.end(), writable_ + position_);
        position_ += bytes.size();
    } else {
        for (uint8_t byte : bytes) PutBits(8, byte);
    }
}

namespace {

/// One bit for each of 16 bytes, set for zeros.
inline uint64_t FindZeros(const uint8_t* bytes) {
    const __m128i some = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
    return unsigned(_mm_movemask_epi8(_mm_cmpeq_epi8(some, _mm_setzero_si128())));
}

}  // namespace

size_t FastFindStartCodePrefix(std::span<const uint8_t> bytes, size_t start) {
    const uint8_t* const data = bytes.data();
    const size_t size = bytes.size();
    size_t p = start;
    // Two zeros in a row are rare enough to look closer at each.
    uint64_t lastIsZero = 0;
    // 65, not 64, because a pair ending on the block's last byte has its third byte just behind
    // the block.
    for (; p + 65 <= size; p += 64) {
        const uint8_t* const at = data + p;
        const uint64_t zeros =
            FindZeros(at) | FindZeros(at + 16) << 16 | FindZeros(at + 32) << 32 | FindZeros(at + 48) << 48;
        // A bit is set where a byte and the one before it are zero; lastIsZero carries that across
        // blocks. Zeros at 4 and 5 give 0x30 & 0x60 = 0x20, so second is 5 and the code begins at
        // 4. Clearing the lowest bit each round visits pairs in ascending order, so the first
        // match wins.
        for (uint64_t pairs = zeros & (zeros << 1 | lastIsZero); pairs; pairs &= pairs - 1) {
            const size_t second = p + unsigned(std::countr_zero(pairs));
            if (data[second + 1] == 1) return second - 1;
        }
        lastIsZero = zeros >> 63;
    }
    // Steps back onto a zero that ended the last block, as a start code may begin there.
    p -= lastIsZero;
    for (; p + 3 <= size; ++p) {
        if (data[p] == 0 && data[p + 1] == 0 && data[p + 2] == 1) return p;
    }
    return size;
}

namespace {

constexpr std::array<std::array<uint32_t, 256>, 4> MakeCRCTables() {
    std::array<std::array<uint32_t, 256>, 4> tables{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i << 24;
        for (int bit = 0; bit < 8; ++bit) value = value << 1 ^ (value >> 31 ? 0x04C11DB7 : 0);
        tables[0][i] = value;
    }
    // Table t holds what a byte contributes once t more bytes have followed it, made by pushing
    // the previous table's entry through one more zero byte.
    for (size_t t = 1; t < 4; ++t) {
        for (uint32_t i = 0; i < 256; ++i) {
            tables[t][i] = tables[t - 1][i] << 8 ^ tables[0][tables[t - 1][i] >> 24];
        }
    }
    return tables;
}

constexpr auto kCRC = MakeCRCTables();

}  // namespace

uint32_t CalcMPEGCRC32(std::span<const uint8_t> bytes, uint32_t crc) {
    size_t i = 0;
    for (; i + 4 <= bytes.size(); i += 4) {
        crc ^= GetBE32(&bytes[i]);
        // The first of the four bytes has three behind it and so goes through table 3, the last
        // through table 0.
        crc = kCRC[3][crc >> 24] ^ kCRC[2][crc >> 16 & 255] ^ kCRC[1][crc >> 8 & 255] ^ kCRC[0][crc & 255];
    }
    // The one to three bytes left over. No final inversion follows, so the result can be passed as
    // the initial value for the next piece.
    for (; i < bytes.size(); ++i) crc = crc << 8 ^ kCRC[0][crc >> 24 ^ bytes[i]];
    return crc;
}
