#include "media/bitstream/JPEGHeaders.h"

#include "core/ByteReader.h"

#include <algorithm>

namespace {

constexpr uint8_t kSOI[] = {0xFF, 0xD8};

/// Of the picture that begins here. Its coded data follows, in which no other picture can seem to begin.
std::optional<JPEGFrameSize> ReadPictureSize(ByteReader& in) {
    constexpr uint8_t kSOF0 = 0xC0, kSOF2 = 0xC2, kSOS = 0xDA;
    JPEGFrameSize size;
    in.Skip(sizeof kSOI);
    while (in.IsGood()) {
        if (in.U8() != 0xFF) break;
        const uint8_t marker = in.U8();
        if (marker == kSOS && size.width > 0 && size.height > 0) return size;
        ByteReader segment = in.Take(std::max<int>(in.BE16(), 2) - 2);
        if (marker < kSOF0 || marker > kSOF2) continue;
        segment.Skip(1);  // sample precision
        size.height = segment.BE16();
        size.width = segment.BE16();
    }
    return std::nullopt;
}

}  // namespace

std::optional<JPEGFrameSize> GetMotionJPEGFrameSize(std::span<const uint8_t> frame) {
    ByteReader in(frame);
    if (!std::ranges::equal(frame.first(std::min(frame.size(), sizeof kSOI)), kSOI)) return std::nullopt;
    std::optional<JPEGFrameSize> size = ReadPictureSize(in);
    if (size && !std::ranges::search(in.Rest(), kSOI).empty()) size->height *= 2;
    return size;
}
