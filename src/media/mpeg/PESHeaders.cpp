/*
 * Reads timestamps, payload offsets, stream ids and clocks from the headers of PES packets and
 * program streams, keeping no state between calls. ParsePESHeaderBytes checks the start code and
 * hands over to ParsePESHeaderBits, which tells the MPEG-2 form from the MPEG-1 form by two bits.
 * The pack functions work on bytes that begin at a pack header, and RepeatsTimestamp joins both
 * sides by comparing the pack's clock with the first packet behind it.
 */
#include "media/mpeg/PESHeaders.h"

#include "core/ByteReader.h"

#include <algorithm>

namespace {

constexpr size_t kPacketStart = 6;  // start code, stream id and length

// 33 bits with a marker bit behind each part, at the low end of 5 bytes.
bool ReadTimeStamp(CBitStream& in, int64_t& timestamp) {
    // The upper 4 bits are a prefix that the callers have already judged by flags or by peeking.
    in.SkipBits(4);
    const int64_t high = in.GetBits(3);
    bool markers = in.GetBit();
    const int64_t middle = in.GetBits(15);
    markers &= in.GetBit() != 0;
    const int64_t low = in.GetBits(15);
    markers &= in.GetBit() != 0;
    // The parts are 3, 15 and 15 bits wide: 0, 2 and 24,464 give 2 << 15 | 24,464 = 90,000, one
    // second. A real timestamp of 0 is raised to 1, a tick that nobody notices.
    timestamp = markers ? std::max<int64_t>(high << 30 | middle << 15 | low, 1) : 0;  // 0 would mean none
    return markers;
}

// ISO/IEC 13818-1, 2.4.3.6: the fields behind PES_packet_length.
PESHeader ReadMPEG2Header(CBitStream& in, size_t start) {
    in.SkipByte();
    const uint32_t flags = in.GetByte();
    const size_t length = in.GetByte();
    const size_t payload = in.GetBytePosition() + length;
    // The header claims more bytes than there are; the default result keeps the offset at -1.
    if (payload > in.GetSize()) return {};

    PESHeader header;
    // A bad marker only costs the timestamp, which stays 0. The payload is still found, because
    // its place comes from the length and not from the fields read here.
    if (flags & 0x80 && length >= 5) ReadTimeStamp(in, header.pts);
    if ((flags & 0xC0) == 0xC0 && length >= 10) ReadTimeStamp(in, header.dts);
    // Skips stuffing and the optional fields that weren't read.
    in.SetBytePosition(int64_t(payload));
    header.payloadOffset = int32_t(payload - start + kPacketStart);
    return header;
}

// ISO/IEC 11172-1, 2.4.3.3: stuffing, buffer size, then the timestamps or a single byte 0x0F.
PESHeader ReadMPEG1Header(CBitStream& in, size_t start) {
    // At most 16 stuffing bytes are accepted; a 17th byte of 0xFF makes the header invalid.
    for (int stuffing = 0; in.PeekBits(8) == 0xFF; ++stuffing) {
        if (stuffing == 16 || in.BitsLeft() < 8) return {};
        in.SkipByte();
    }
    // The bits 01 introduce the two bytes of the buffer size.
    if (in.PeekBits(2) == 1) in.SkipBytes(2);

    PESHeader header;
    // 2 stands for a PTS alone, 3 for PTS and DTS. This form states no header length, so a bad
    // marker rejects the whole header here.
    const uint32_t kind = in.PeekBits(4);
    const size_t length = kind == 2 ? 5 : kind == 3 ? 10 : 1;
    if (in.BytesLeft() < length) return {};
    if (kind == 2 || kind == 3) {
        if (!ReadTimeStamp(in, header.pts)) return {};
        if (kind == 3 && !ReadTimeStamp(in, header.dts)) return {};
    } else if (in.GetByte() != 0x0F) {
        return {};
    }
    // start lies 6 bytes behind the start code's beginning, which is added again: a header with
    // just a PTS takes 5 bytes and gives offset 11.
    header.payloadOffset = int32_t(in.GetBytePosition() - start + kPacketStart);
    return header;
}

int32_t StreamFormatKey(uint8_t streamType) {
    switch (streamType) {
        case 0x01:
        case 0x02:
            return 0;  // MPEG-1/2
        case 0x10:
            return 10;  // MPEG-4 Part 2
        case 0x1B:
            return 13;  // H.264
        case 0xEA:
            return 17;  // VC-1
        default:
            return -1;
    }
}

}  // namespace

PESHeader ParsePESHeaderBits(CBitStream& in) {
    if (in.BytesLeft() < 1) return {};
    const size_t start = in.GetBytePosition();
    // MPEG-2 headers begin with the bits 10. Those of MPEG-1 begin with 11 (stuffing), 01 (buffer
    // size) or 00, so two bits suffice.
    if (in.PeekBits(2) != 2) return ReadMPEG1Header(in, start);
    return in.BytesLeft() < 3 ? PESHeader{} : ReadMPEG2Header(in, start);
}

PESHeader ParsePESHeaderBytes(std::span<const uint8_t> packet) {
    if (packet.size() <= kPacketStart || ByteReader(packet).BE24() != 1 || !HasPESHeader(packet[3]))
        return {};
    CBitStream in(packet);
    in.SetBytePosition(kPacketStart);
    return ParsePESHeaderBits(in);
}

int32_t GetPESExtendedStreamId(std::span<const uint8_t> packet) {
    if (packet.size() < 9) return -2;
    if (packet[3] != 0xFD || packet[6] >> 6 != 2) return -1;
    const uint8_t flags = packet[7];
    if (!(flags & 1)) return -1;

    // PES_extension comes last; the optional fields before it have fixed sizes.
    size_t place = 9;
    // The fields must be passed in this order. With flags 0x81 a PTS of 5 bytes precedes the
    // extension, which then lies at byte 14.
    if (flags & 0x80) place += flags & 0x40 ? 10 : 5;
    if (flags & 0x20) place += 6;  // ESCR
    if (flags & 0x10) place += 3;  // ES_rate
    if (flags & 0x08) place += 1;  // DSM_trick_mode
    if (flags & 0x04) place += 1;  // additional_copy_info
    if (flags & 0x02) place += 2;  // PES_CRC
    if (place >= packet.size()) return -2;
    const uint8_t extension = packet[place++];
    if (!(extension & 1)) return -1;
    if (extension & 0x80) place += 16;  // PES_private_data
    if (extension & 0x40) {
        if (place >= packet.size()) return -2;
        // One byte of length, then as many bytes as it says.
        place += 1 + packet[place];  // pack_header
    }
    if (extension & 0x20) place += 2;  // program_packet_sequence_counter
    if (extension & 0x10) place += 2;  // P-STD_buffer
    if (place + 2 > packet.size()) return -2;
    // The upper bit of the second byte is 0 when a stream id follows in the other seven.
    if ((packet[place] & 0x7F) == 0 || packet[place + 1] & 0x80)
        return -1;  // no length, or no stream id in it
    return packet[place + 1] & 0x7F;
}

OSStatus ParseProgramStreamMap(std::span<const uint8_t> bytes, ProgramStreamMap& map) {
    // The least length is 2 bytes of version, two length fields of 2 bytes each and the CRC.
    constexpr size_t kLeast = 10, kCRC = 4;
    if (bytes.size() < kPacketStart + kLeast) return kErrNeedMoreBytes;
    ByteReader in(bytes);
    if (in.BE32() != 0x1BC) return kErrNoUsableStream;
    const size_t length = in.BE16();
    if (length > in.GetLeft()) return kErrNeedMoreBytes;
    if (length < kLeast) return kErrNoUsableStream;
    // Without the CRC, so that no entry can be read from it.
    ByteReader section = in.Take(length - kCRC);
    section.Skip(2);  // version
    section.Skip(section.BE16());
    ByteReader entries = section.Take(section.BE16());
    if (!entries.IsGood()) return kErrNoUsableStream;

    // Filled apart from map, which stays untouched on errors.
    ProgramStreamMap result;
    while (entries.GetLeft() >= 4) {
        const uint8_t type = entries.U8();
        result.streams.push_back({type, entries.U8()});
        entries.Skip(entries.BE16());
        // The first stream of a known video type decides; other types give -1 and leave the search
        // open.
        if (result.videoKey < 0) result.videoKey = StreamFormatKey(type);
    }
    map = std::move(result);
    return noErr;
}

int64_t ReadPackClock(std::span<const uint8_t> bytes) {
    if (bytes.size() < 12) return -1;
    const bool isMPEG2 = bytes[4] >> 6 == 1;
    // Marker bits lie at the places of each form.
    CBitStream reader(bytes.subspan(4, 8));
    // The prefix is 01 in MPEG-2 and 0010 in MPEG-1. Behind it both have the same 3, 15 and 15
    // bits.
    reader.SkipBits(isMPEG2 ? 2 : 4);
    int64_t clock = reader.GetBits(3);
    reader.SkipBits(1);
    clock = clock << 15 | reader.GetBits(15);
    reader.SkipBits(1);
    return clock << 15 | reader.GetBits(15);
}

bool RepeatsTimestamp(std::span<const uint8_t> pack) {
    constexpr uint32_t kSystemHeader = 0x1BB;
    ByteReader in(pack);
    const bool isMPEG2 = in.At(4).U8() >> 6 == 1;
    // An MPEG-2 pack header has 14 bytes, and the low 3 bits of the last one count the stuffing:
    // 0xFA there means 2 more, 16 in all. MPEG-1 has 12 bytes.
    in.Skip(isMPEG2 ? 14 + (in.At(13).U8() & 7) : 12);
    if (in.At(in.GetPosition()).BE32() == kSystemHeader) in.Skip(6u + in.At(in.GetPosition() + 4).BE16());
    const std::span<const uint8_t> packet = in.Rest();
    if (packet.size() < 4 || !HasPESHeader(packet[3])) return false;
    const PESHeader header = ParsePESHeaderBytes(packet);
    const int64_t timestamp = header.dts != 0 ? header.dts : header.pts;
    // Too few bytes for a clock give -1, which no timestamp equals.
    return timestamp != 0 && timestamp == ReadPackClock(pack);
}

int32_t DetectProgramStreamPackSize(std::span<const uint8_t> bytes) {
    constexpr uint32_t kPackHeader = 0x1BA;
    const ByteReader in(bytes);
    if (in.At(0).BE32() != kPackHeader) return 0;
    // The smallest distance wins: 4,096 is reported only when there is no pack header at 2,048.
    for (size_t size : {2048, 2324, 2352, 4096}) {
        if (in.At(size).BE32() == kPackHeader) return int32_t(size);
    }
    return 0;
}

uint8_t FindStartOfPES(const av::TSPacketRef& packet) {
    const std::span<const uint8_t> payload = av::TSPacketGetPayload(packet);
    // The fourth byte must be there, as it is the stream id that gets returned.
    const bool startsPES = packet.StartsUnit() && payload.size() >= 4 && ByteReader(payload).BE24() == 1;
    return startsPES && HasPESHeader(payload[3]) ? payload[3] : 0;
}
