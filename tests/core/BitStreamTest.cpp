/*
 * Checks bit-level reading and writing, Exp-Golomb codes, start code and pattern searches, and the
 * MPEG CRC. Most cases use a few hand-made bytes whose bits can be followed on paper, and each
 * call continues where the previous one left the stream. The start code search is instead compared
 * with a simple loop over random data.
 */
#include "core/BitStream.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

TEST(BitStream, ReadsAcrossBytesAndEndsInZeros) {
    const uint8_t bytes[] = {0b10110011, 0x0F, 0xAA, 0x55, 0x01};
    CBitStream in(bytes);
    EXPECT_EQ(in.GetBits(3), 0b101u);
    // After three bits, the next 32 spread over five bytes: 10011, 0x0F, 0xAA, 0x55 and the top
    // 000 of the last. Peeking leaves the position alone, so GetWord32 returns the same value.
    EXPECT_EQ(in.PeekBits(32), 0x98'7D'52'A8u);
    EXPECT_EQ(in.GetWord32(), 0x98'7D'52'A8u);
    EXPECT_EQ(in.BitsLeft(), 5u);
    // Only 00001 is left; three zeros fill it up to 00001000.
    EXPECT_EQ(in.GetBits(8), 0b00001000u);
    EXPECT_EQ(in.GetBytePosition(), 5u);
    EXPECT_EQ(in.GetWord64(), 0u);
}

TEST(BitStream, ExpGolombCodes) {
    const uint8_t bytes[] = {0b10100110, 0b01000010, 0b10000000, 0, 0, 0, 0};
    CBitStream in(bytes);
    // The bits split into 1, 010, 011, 00100 and 00101. In the last, two zeros announce two bits
    // after the 1; binary 101 is 5, less one gives 4.
    for (uint32_t expected : {0u, 1u, 2u, 3u, 4u}) EXPECT_EQ(in.GetUE(), expected);
    EXPECT_EQ(in.GetUE(), 0xFFFFFFFFu) << "zeros to the end are no code";
}

TEST(BitStream, WritesKeepTheNeighboursAndNeverPassTheEnd) {
    uint8_t bytes[] = {0xFF, 0xFF, 0xFF};
    CBitStream out(bytes, 2);
    out.SkipBits(3);
    out.PutBits(7, 0);
    // Ten of the 16 bits are used, so seven more do not fit. The whole write is dropped and the
    // position stays at bit 10, leaving the low six bits of the second byte set (0x3F).
    out.PutBits(7, 0);  // one too many
    EXPECT_EQ(out.GetBytePosition(), 1u);
    EXPECT_EQ(out.GetBitOffset(), 2u);
    EXPECT_EQ(std::vector<uint8_t>(bytes, bytes + 3), (std::vector<uint8_t>{0xE0, 0x3F, 0xFF}));
}

TEST(BitStream, StartCodeSearchEqualsABytewiseOne) {
    std::mt19937 random(7);
    for (int round = 0; round < 2000; ++round) {
        std::vector<uint8_t> bytes(random() % 300);
        const unsigned others = 2 + round % 8;  // from many zeros to few
        for (uint8_t& byte : bytes) byte = random() % others ? uint8_t(random() % 3) : 0;
        const size_t start = bytes.empty() ? 0 : random() % bytes.size();
        size_t expected = start;
        while (expected + 3 <= bytes.size() && GetBE24(&bytes[expected]) != 1) ++expected;
        // With fewer than three bytes left no prefix fits, and the result is the length of the
        // data, not a special value.
        if (expected + 3 > bytes.size()) expected = bytes.size();
        ASSERT_EQ(FastFindStartCodePrefix(bytes, start), expected);
    }
}

TEST(BitStream, SearchesForPatterns) {
    const uint8_t bytes[] = {0, 0, 0x80, 0x02, 0xFF, 0xF9, 0xFF, 0xF1};
    CBitStream in(bytes);
    EXPECT_FALSE(in.FindPattern32(0x8000, 0, 0xFFFFFC00)) << "the match begins at the end";
    EXPECT_TRUE(in.FindPattern32(0x8000, 1, 0xFFFFFC00));
    in.SkipBits(1);
    // The search goes by whole bytes from the next byte boundary. 0xFFF9 masked with 0xFFF6 is
    // 0xFFF0, which matches at byte 4.
    EXPECT_TRUE(in.FindPattern16(0xFFF0, 7, 0xFFF6));
    EXPECT_EQ(in.GetBytePosition(), 4u);
    in.SkipByte();
    EXPECT_TRUE(in.FindPattern16(0xFFF1, 7));
    EXPECT_EQ(in.GetBytePosition(), 6u);
    in.SkipBits(3);
    // From bit 51 the search begins at byte 7, behind the match at byte 6.
    EXPECT_FALSE(in.FindPattern16(0xFFF1, 8));
    EXPECT_EQ(in.GetBytePosition() * 8 + in.GetBitOffset(), 51u) << "a miss moves nothing";
}

TEST(BitStream, CRCOfAWholeSectionIsZero) {
    // A program association section: one program, map on PID 0x1000.
    const uint8_t section[] = {0x00, 0xB0, 0x0D, 0x00, 0x01, 0xC1, 0x00, 0x00,
                               0x00, 0x01, 0xF0, 0x00, 0x2A, 0xB1, 0x04, 0xB2};
    // The last four bytes are the CRC of the twelve before them. Running the calculation over both
    // leaves zero, so a section can be checked without cutting its CRC off.
    EXPECT_EQ(CalcMPEGCRC32(section), 0u);
}
