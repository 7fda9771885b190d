#include "import/readers/avi/OggHeaders.h"

#include "core/BitStream.h"
#include "core/Errors.h"

#include <algorithm>

namespace {

constexpr size_t kMaxPackets = 16;

bool IsVorbisHeader(std::span<const uint8_t> packet) {
    constexpr std::string_view kName = "vorbis";
    return packet.size() >= 8 && std::ranges::equal(packet.subspan(1, kName.size()), kName);
}

bool IsOggPage(std::span<const uint8_t> bytes) {
    constexpr size_t kPageHead = 27;
    return bytes.size() >= kPageHead && GetBE32(bytes.data()) == FourCC("OggS");
}

// The packets of consecutive pages; one may go on in the next page.
struct OggPackets {
    std::vector<std::vector<uint8_t>> packets;
    std::vector<uint32_t> pages;  // where each one began
    uint32_t serial = 0;

    explicit OggPackets(std::span<const uint8_t> bytes) {
        bool continues = false;
        while (IsOggPage(bytes) && packets.size() < kMaxPackets) {
            const size_t segments = bytes[26];
            if (bytes.size() < 27 + segments) return;
            serial = GetLE32(&bytes[14]);
            const uint32_t page = GetLE32(&bytes[18]);
            const auto sizes = bytes.subspan(27, segments);
            bytes = bytes.subspan(27 + segments);
            for (const uint8_t size : sizes) {
                if (!continues) {
                    packets.emplace_back();
                    pages.push_back(page);
                }
                const auto part = bytes.first(std::min<size_t>(size, bytes.size()));
                packets.back().insert(packets.back().end(), part.begin(), part.end());
                bytes = bytes.subspan(part.size());
                continues = size == 255;
            }
        }
    }
};

std::vector<uint8_t> MakeCookieFromPages(std::span<const uint8_t> bytes) {
    const OggPackets ogg(bytes);
    PacketList headers;
    uint32_t firstDataPage = 0;
    for (size_t i = 0; i < ogg.packets.size(); ++i) {
        if (!IsVorbisHeader(ogg.packets[i])) {
            firstDataPage = ogg.pages[i];
            break;
        }
        headers.emplace_back(ogg.packets[i]);
    }
    return MakeVorbisCookie(headers, ogg.serial, firstDataPage);
}

// Three packets, each behind its length.
PacketList SplitBehindLengths(std::span<const uint8_t> bytes) {
    PacketList packets;
    for (int i = 0; i < 3; ++i) {
        if (bytes.size() < 2) return {};
        const size_t size = GetBE16(bytes.data());
        if (size == 0 || size > bytes.size() - 2) return {};
        packets.push_back(bytes.subspan(2, size));
        bytes = bytes.subspan(2 + size);
    }
    return packets;
}

// Three lengths, then the packets.
PacketList SplitBehindTable(std::span<const uint8_t> bytes) {
    PacketList packets;
    auto rest = bytes.subspan(12);
    for (size_t i = 0; i < 3; ++i) {
        const size_t size = GetLE32(&bytes[4 * i]);
        if (size == 0 || size > rest.size()) return {};
        packets.push_back(rest.first(size));
        rest = rest.subspan(size);
    }
    return packets;
}

}  // namespace

std::optional<uint32_t> GetOggSerial(std::span<const uint8_t> bytes) {
    return IsOggPage(bytes) ? std::optional(GetLE32(&bytes[14])) : std::nullopt;
}

std::vector<uint8_t> MakeVorbisCookieOfAnyForm(std::span<const uint8_t> bytes, uint32_t serial) {
    if (bytes.size() < 16) return {};
    if (IsOggPage(bytes)) return MakeCookieFromPages(bytes);
    if (IsOggPage(bytes.subspan(8))) return MakeCookieFromPages(bytes.subspan(8));
    PacketList packets;
    if (bytes[0] == 0) {
        packets = SplitBehindLengths(bytes);
    } else if (bytes[0] == 2) {
        packets = SplitXiphPackets(bytes);
    } else if (bytes[1] == 0 && bytes[2] == 0 && bytes[3] == 0) {
        packets = SplitBehindTable(bytes);
    }
    std::erase_if(packets, [](const auto& packet) { return !IsVorbisHeader(packet); });
    return MakeVorbisCookie(packets, serial);
}
