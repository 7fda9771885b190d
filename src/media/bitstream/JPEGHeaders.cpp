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

/// In coded data 0xFF is followed by 0, or by one of the marks that restart the decoder.
size_t FindEndOfCodedData(std::span<const uint8_t> bytes, size_t at) {
    constexpr uint8_t kRST0 = 0xD0, kRST7 = 0xD7;
    for (; at < bytes.size(); at += 2) {
        at = size_t(std::find(bytes.begin() + ptrdiff_t(at), bytes.end(), 0xFF) - bytes.begin());
        if (at + 1 >= bytes.size()) return bytes.size();
        const uint8_t next = bytes[at + 1];
        if (next != 0 && (next < kRST0 || next > kRST7)) return at;
    }
    return bytes.size();
}

}  // namespace

std::optional<JPEGFrameSize> GetMotionJPEGFrameSize(std::span<const uint8_t> frame) {
    ByteReader in(frame);
    if (!std::ranges::equal(frame.first(std::min(frame.size(), sizeof kSOI)), kSOI)) return std::nullopt;
    std::optional<JPEGFrameSize> size = ReadPictureSize(in);
    if (size && !std::ranges::search(in.Rest(), kSOI).empty()) size->height *= 2;
    return size;
}

JPEGExtent MeasureJPEGPicture(std::span<const uint8_t> bytes) {
    constexpr uint8_t kFirst = 0xC0, kEOI = 0xD9, kSOS = 0xDA;
    constexpr size_t kMaxFill = 1024;  // except at the end
    if (!std::ranges::equal(bytes.first(std::min(bytes.size(), sizeof kSOI)), kSOI)) return {0, false};
    for (size_t at = sizeof kSOI;;) {
        size_t code = at;  // any number of 0xFF may stand before it
        while (code < bytes.size() && bytes[code] == 0xFF) ++code;
        if (code == at || code == bytes.size() || bytes[code] < kFirst) return {at, false};
        if (bytes[code] == kEOI) return {code + 1, true};
        if (code - at > kMaxFill) return {at, false};
        ByteReader segment(bytes.subspan(code + 1));
        const size_t end = code + 1 + std::max<size_t>(segment.BE16(), 2);
        if (!segment.IsGood() || end > bytes.size()) return {at, false};
        at = bytes[code] == kSOS ? FindEndOfCodedData(bytes, end) : end;
    }
}
