#include "media/ContentCompression.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <string>

namespace {

std::vector<uint8_t> Deflate(const std::vector<uint8_t>& bytes) {
    uLongf size = compressBound(bytes.size());
    std::vector<uint8_t> packed(size);
    compress(packed.data(), &size, bytes.data(), bytes.size());
    packed.resize(size);
    return packed;
}

}  // namespace

TEST(ContentCompression, UndoesEachMethod) {
    const std::vector<uint8_t> frame = {0, 0, 1, 2, 3};
    EXPECT_EQ(
        UnpackFrame(std::vector<uint8_t>{3, 0, 0}, std::vector<uint8_t>{1, 2, 3}, kMaxUnpackedHeaderSize),
        frame);
    EXPECT_EQ(UnpackFrame(std::vector<uint8_t>{0}, Deflate(frame), kMaxUnpackedHeaderSize), frame);
    EXPECT_FALSE(UnpackFrame(std::vector<uint8_t>{1}, frame, kMaxUnpackedHeaderSize));
    EXPECT_FALSE(UnpackFrame({}, frame, kMaxUnpackedHeaderSize));
}

TEST(ContentCompression, DamagedAndHugeStreamsGiveNothing) {
    const std::vector<uint8_t> large(15 << 20, 7);
    auto packed = Deflate(large);
    EXPECT_EQ(Inflate(packed, kMaxUnpackedHeaderSize), large);
    packed.resize(packed.size() / 2);
    EXPECT_FALSE(Inflate(packed, kMaxUnpackedHeaderSize));
    EXPECT_FALSE(Inflate(std::vector<uint8_t>(100, 0x55), kMaxUnpackedHeaderSize));
    EXPECT_FALSE(Inflate(Deflate(std::vector<uint8_t>(17 << 20, 7)), kMaxUnpackedHeaderSize))
        << "a small stream must not fill the memory";
}
