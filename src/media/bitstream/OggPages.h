// Finds the pages of Ogg streams (RFC 3533), and takes the packets out of those of one stream.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

inline constexpr size_t kOggHeaderSize = 27, kMaxOggPageSize = kOggHeaderSize + 255 + 255 * 255;

struct OggPageHeader {
    size_t offset;
    uint32_t serial, number;
    bool beginsStream, endsStream;
    int64_t end;  // of its last packet, in the codec's own count; -1 when none ends in it
};
/// All that are whole in these bytes, which may begin anywhere.
std::vector<OggPageHeader> FindOggPageHeaders(std::span<const uint8_t> bytes);

bool IsOggPage(std::span<const uint8_t> bytes);
enum class OggEnd {
    kTorn,
    kUnmarked,  // the last page is whole, and doesn't say that it ends its stream
    kMarked,
};
/// By a file's last bytes.
OggEnd FindOggEnd(std::span<const uint8_t> tail);

class OggPacketReader {
public:
    struct Packet {
        std::vector<uint8_t> bytes;
        uint32_t page = 0;  // the number of the one in which it began
    };

    /// The packets that these bytes complete. Pages may be cut anywhere; what is no page is passed over.
    std::vector<Packet> Add(std::span<const uint8_t> bytes);
    uint32_t GetSerial() const { return serial_; }
    /// The bytes that were added last end inside a page.
    bool AwaitsMore() const { return !waiting_.empty(); }

private:
    size_t TakePage(std::span<const uint8_t> bytes, std::vector<Packet>& packets);

    std::vector<uint8_t> waiting_;  // the beginning of a page
    Packet open_;                   // goes on in the next page
    uint32_t serial_ = 0;
};
