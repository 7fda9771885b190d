#include "import/readers/XiphHeaders.h"

#include "core/BitStream.h"
#include "media/mp4/SampleDescription.h"

#include <algorithm>

namespace {

ByteWriter BeginCookie(uint32_t serial) {
    ByteWriter cookie;
    cookie.BE32(12).BE32(FourCC("oCtN")).BE32(serial);
    return cookie;
}

std::vector<uint8_t> EndCookie(ByteWriter& cookie) {
    cookie.BE32(8).BE32(0);
    return cookie.Take();
}

struct HeaderKind {
    uint8_t firstByte;
    OSType atom;
};
constexpr HeaderKind kTheoraHeaders[] = {
    {0x80, FourCC("tCtH")}, {0x81, FourCC("tCt#")}, {0x82, FourCC("tCtC")}};
constexpr HeaderKind kVorbisHeaders[] = {{1, FourCC("vCtH")}, {3, FourCC("vCt#")}, {5, FourCC("vCtC")}};

int AppendHeaders(ByteWriter& cookie, const PacketList& packets, std::span<const HeaderKind> kinds) {
    int count = 0;
    for (const auto& packet : packets) {
        const auto kind = std::ranges::find_if(
            kinds, [&](const HeaderKind& k) { return !packet.empty() && packet[0] == k.firstByte; });
        if (kind == kinds.end()) continue;
        AppendAtom(cookie, kind->atom, packet);
        ++count;
    }
    return count;
}

// The sum of all bytes up to the first one below 255; -1 when it doesn't end.
struct XiphSize {
    int64_t size = -1;
    size_t bytesUsed = 0;
};
XiphSize ReadXiphSize(std::span<const uint8_t> bytes) {
    int64_t size = 0;
    for (size_t i = 0; i < bytes.size(); ++i) {
        size += bytes[i];
        if (bytes[i] < 255) return {size, i + 1};
    }
    return {};
}

}  // namespace

PacketList SplitXiphPackets(std::span<const uint8_t> bytes) {
    if (bytes.empty()) return {};
    std::vector<size_t> sizes(bytes[0]);
    auto rest = bytes.subspan(1);
    for (size_t& size : sizes) {
        const XiphSize read = ReadXiphSize(rest);
        if (read.size < 0) return {};
        size = size_t(read.size);
        rest = rest.subspan(read.bytesUsed);
    }
    PacketList packets;
    for (const size_t size : sizes) {
        if (size > rest.size()) return {};
        packets.push_back(rest.first(size));
        rest = rest.subspan(size);
    }
    packets.push_back(rest);
    return packets;
}

std::vector<uint8_t> MakeTheoraCookie(const PacketList& packets, uint32_t serial) {
    ByteWriter cookie = BeginCookie(serial);
    return AppendHeaders(cookie, packets, kTheoraHeaders) > 0 ? cookie.Take() : std::vector<uint8_t>();
}

std::vector<uint8_t> MakeVorbisCookie(const PacketList& packets, uint32_t serial, uint32_t firstDataPage) {
    ByteWriter cookie = BeginCookie(serial);
    if (AppendHeaders(cookie, packets, kVorbisHeaders) == 0) return {};
    if (firstDataPage > 0) cookie.BE32(12).BE32(FourCC("vCtN")).BE32(firstDataPage);
    return EndCookie(cookie);
}

std::vector<uint8_t> MakeSpeexCookie(const PacketList& packets, uint32_t serial) {
    if (packets.empty()) return {};
    ByteWriter cookie = BeginCookie(serial);
    AppendAtom(cookie, FourCC("sCtH"), packets[0]);
    if (packets.size() > 1) AppendAtom(cookie, FourCC("sCt#"), packets[1]);
    return EndCookie(cookie);
}

std::vector<uint8_t> MakeFLACCookie(std::span<const uint8_t> header, uint32_t serial) {
    constexpr uint32_t kStreamInfo = 0, kApplication = 2, kComments = 4, kPicture = 6;
    constexpr int kMaxBlocks = 256;
    if (header.size() <= 41 || GetBE32(header.data()) != FourCC("fLaC") || GetBE32(header.data() + 4) != 34) {
        return {};
    }
    ByteWriter cookie = BeginCookie(serial);
    auto rest = header.subspan(4);
    for (int i = 0; i < kMaxBlocks && rest.size() >= 4; ++i) {
        const uint32_t type = rest[0] & 0x7F;
        const size_t size = 4 + GetBE24(rest.data() + 1);
        if (size > rest.size()) break;
        if (type == kStreamInfo) {
            AppendAtom(cookie, FourCC("fCtS"), rest.first(size));
        } else if (type == kApplication || type == kComments || type == kPicture) {
            AppendAtom(cookie, FourCC("fCtM"), rest.first(size));
        }
        if (rest[0] & 0x80) break;  // the last one
        rest = rest.subspan(size);
    }
    return EndCookie(cookie);
}
