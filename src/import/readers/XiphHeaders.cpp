/*
 * Splits packed codec headers and wraps them in atoms for sample descriptions. Each cookie begins
 * with an atom for the stream's serial number, followed by the headers that were recognized. Those
 * of Vorbis, Speex and FLAC close with an empty atom, which Theora's goes without.
 */
#include "import/readers/XiphHeaders.h"

#include "core/ByteReader.h"
#include "media/mp4/SampleDescription.h"

#include <algorithm>

namespace {

ByteWriter BeginCookie(uint32_t serial) {
    ByteWriter cookie;
    cookie.BE32(12).BE32(FourCC("oCtN")).BE32(serial);
    return cookie;
}

// The closing atom is 8 bytes long, just its size and a type of 0.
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

// Packets are told apart by their first byte, and empty or unknown ones are skipped. The count
// lets callers give up a cookie that would hold no header.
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

}  // namespace

PacketList SplitXiphPackets(std::span<const uint8_t> bytes) {
    ByteReader in(bytes);
    std::vector<uint64_t> sizes(in.U8());
    for (uint64_t& size : sizes) {
        uint8_t part = 255;  // the last one is below
        // A size is the sum of its bytes up to the first one below 255: 255, 255, 10 gives 520. A
        // size of exactly 255 therefore needs a 0 behind it.
        while (part == 255) {
            part = in.U8();
            size += part;
        }
    }
    PacketList packets;
    for (const uint64_t size : sizes) packets.push_back(in.Bytes(size));
    // The last packet has no size of its own and takes what is left. The bytes 02 1E 2D announce
    // packets of 30 and 45 bytes and a third with the rest.
    packets.push_back(in.Rest());
    return in.IsGood() ? packets : PacketList();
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

// The packets go by their place, not by their first byte: the header, then the comments.
std::vector<uint8_t> MakeSpeexCookie(const PacketList& packets, uint32_t serial) {
    if (packets.empty()) return {};
    ByteWriter cookie = BeginCookie(serial);
    AppendAtom(cookie, FourCC("sCtH"), packets[0]);
    if (packets.size() > 1) AppendAtom(cookie, FourCC("sCt#"), packets[1]);
    return EndCookie(cookie);
}

std::vector<uint8_t> MakeFLACCookie(std::span<const uint8_t> header, uint32_t serial) {
    constexpr uint8_t kStreamInfo = 0, kApplication = 2, kComments = 4, kPicture = 6;
    constexpr int kMaxBlocks = 256;
    ByteReader in(header);
    // The marker, a block head of 4 bytes and the 34 bytes of STREAMINFO make 42. The second word
    // holds the block's type, 0, and its length.
    if (header.size() <= 41 || in.BE32() != FourCC("fLaC") || in.At(4).BE32() != 34) return {};
    ByteWriter cookie = BeginCookie(serial);
    for (int i = 0; i < kMaxBlocks && in.GetLeft() >= 4; ++i) {
        // A copy stays at the block's start while `in` moves past it, so the atom gets the block's
        // head along with its content.
        ByteReader block = in;
        const uint8_t head = in.U8(), type = head & 0x7F;
        in.Skip(in.BE24());
        if (!in.IsGood()) break;
        const auto bytes = block.Bytes(in.GetPosition() - block.GetPosition());
        if (type == kStreamInfo) {
            AppendAtom(cookie, FourCC("fCtS"), bytes);
        } else if (type == kApplication || type == kComments || type == kPicture) {
            AppendAtom(cookie, FourCC("fCtM"), bytes);
        }
        if (head & 0x80) break;  // the last one
    }
    return EndCookie(cookie);
}
