/*
 * Finds Ogg pages by their capture pattern and reads their headers, judges how a file ends, and
 * joins the segments of pages into packets. The packet reader keeps two things between calls: the
 * raw bytes of a page that isn't complete, and the packet that the last page left open. Checksums
 * are skipped, not compared.
 */
#include "media/bitstream/OggPages.h"

#include "core/ByteReader.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace {

constexpr uint8_t kCapturePattern[] = {'O', 'g', 'g', 'S', 0};
constexpr uint8_t kBeginningOfStream = 2, kEndOfStream = 4;

}  // namespace

std::vector<OggPageHeader> FindOggPageHeaders(std::span<const uint8_t> bytes) {
    std::vector<OggPageHeader> pages;
    // Each round drops one byte so that the search doesn't find the same page again.
    for (auto rest = bytes;; rest = rest.subspan(1)) {
        rest = {std::ranges::search(rest, kCapturePattern).begin(), rest.end()};
        if (rest.size() < kOggHeaderSize) return pages;
        ByteReader in(rest.subspan(sizeof kCapturePattern));
        const uint8_t headerType = in.U8();
        const uint32_t low = in.LE32(), high = in.LE32(), serial = in.LE32(), number = in.LE32();
        // The remainder is always a tail of the input, so the difference in size is the page's
        // offset.
        pages.push_back({bytes.size() - rest.size(), serial, number,
                         (headerType & kBeginningOfStream) && number == 0, (headerType & kEndOfStream) != 0,
                         int64_t(uint64_t(high) << 32 | low)});
    }
}

bool IsOggPage(std::span<const uint8_t> bytes) {
    return bytes.size() >= kOggHeaderSize && ByteReader(bytes).Text(4) == "OggS";
}

OggEnd FindOggEnd(std::span<const uint8_t> tail) {
    // Without a pattern the subspan is empty, the reads run out, and the answer is kTorn.
    ByteReader in(tail.subspan(size_t(std::ranges::find_end(tail, kCapturePattern).begin() - tail.begin())));
    in.Skip(sizeof kCapturePattern);
    const uint8_t headerType = in.U8();
    in.Skip(20);  // granule_position to CRC_checksum
    const std::span<const uint8_t> lacing = in.Bytes(in.U8());
    in.Skip(std::accumulate(lacing.begin(), lacing.end(), size_t(0)));
    if (!in.IsGood()) return OggEnd::kTorn;
    // Tested before the remaining bytes are, so whatever follows a marked page doesn't matter.
    if (headerType & kEndOfStream) return OggEnd::kMarked;
    return in.Rest().empty() ? OggEnd::kUnmarked : OggEnd::kTorn;
}

std::vector<OggPacketReader::Packet> OggPacketReader::Add(std::span<const uint8_t> bytes) {
    waiting_.insert(waiting_.end(), bytes.begin(), bytes.end());
    std::vector<Packet> packets;
    std::span<const uint8_t> rest = waiting_;
    while (rest.size() >= kOggHeaderSize) {
        // What is no page is passed over byte by byte, until a capture pattern leads again.
        const size_t size = IsOggPage(rest) ? TakePage(rest, packets) : 1;
        if (size == 0) break;
        rest = rest.subspan(size);
    }
    waiting_.erase(waiting_.begin(), waiting_.end() - ptrdiff_t(rest.size()));
    return packets;
}

/// Answers its size; 0 when it isn't all there.
size_t OggPacketReader::TakePage(std::span<const uint8_t> bytes, std::vector<Packet>& packets) {
    ByteReader in(bytes);
    in.Skip(5);  // capture_pattern, stream_structure_version
    const bool isContinued = in.U8() & 1;
    in.Skip(8);  // granule_position
    const uint32_t serial = in.LE32(), page = in.LE32();
    in.Skip(4);  // CRC_checksum
    const std::span<const uint8_t> lacing = in.Bytes(in.U8());
    // The body is as long as the sum of the lacing values: 255, 255, 10 make 520 bytes.
    ByteReader segments = in.Take(std::accumulate(lacing.begin(), lacing.end(), size_t(0)));
    // Nothing of the object has changed up to here, so the same page can be read again once more
    // bytes have come.
    if (!in.IsGood()) return 0;

    serial_ = serial;
    // The packet began in a page that was never seen; its segments are dropped up to the first one
    // shorter than 255.
    bool lacksBeginning = isContinued && open_.bytes.empty();
    for (const uint8_t size : lacing) {
        const std::span<const uint8_t> segment = segments.Bytes(size);
        if (open_.bytes.empty()) open_.page = page;
        if (!lacksBeginning) open_.bytes.insert(open_.bytes.end(), segment.begin(), segment.end());
        // A value below 255 ends a packet, so one of 510 bytes is laced as 255, 255, 0. The
        // exchange clears the mark at the end of the dropped packet, and those after it are kept.
        if (size < 255 && !std::exchange(lacksBeginning, false)) packets.push_back(std::exchange(open_, {}));
    }
    return in.GetPosition();
}
