#include "media/mpeg/analysis/ContainerDetection.h"

#include "Lib/AV/ts/TSPacket.h"
#include "core/BitStream.h"
#include "core/ByteReader.h"
#include "core/Zeros.h"
#include "media/bitstream/H264Headers.h"
#include "media/bitstream/MPEG2VideoHeaders.h"
#include "media/bitstream/MPEG4VideoHeaders.h"
#include "media/bitstream/VC1Headers.h"

#include <algorithm>
#include <array>

static constexpr size_t kFirstBlock = 65536;

std::vector<uint8_t> ReadBeginning(CBigFile& file, size_t count) {
    std::vector<uint8_t> bytes(count);
    bytes.resize(file.ReadAtMost(bytes.data(), count, 0));
    return bytes;
}

ContainerKind DetectContainer(CBigFile& file) {
    std::vector<uint8_t> bytes = ReadBeginning(file, kFirstBlock);
    if (file.GetEmptyStart() > 0 || IsAllZero(bytes)) {
        // Some writers put a pack header only twice a second, and the next one may be far from here.
        bytes.resize(1 << 20);
        bytes.resize(file.ReadAtMost(bytes.data(), bytes.size(), FindContent(file)));
    }
    if (bytes.empty()) return ContainerKind::kNone;
    if (HasTransportPackets(bytes, 0, av::kTSPacketSize)) return ContainerKind::kTransportStream;
    return FindPack(bytes) < bytes.size() ? ContainerKind::kProgramStream : ContainerKind::kElementaryStream;
}

bool HasTransportPackets(std::span<const uint8_t> bytes, size_t first, size_t packetSize) {
    if (bytes.size() < first + av::kTSPacketSize) return false;
    const size_t end = std::min(bytes.size(), first + 5 * packetSize);
    for (size_t i = first; i < end; i += packetSize)
        if (bytes[i] != av::kTSSyncByte) return false;
    return true;
}

/// The length of a pack header; 0 when it isn't one.
static size_t GetPackHeaderLength(std::span<const uint8_t> bytes) {
    if (bytes.size() < 14) return 0;
    const bool markers = bytes[6] & 1 && bytes[8] & 1;  // where both forms have them
    if (bytes[4] >> 4 == 2) return markers && bytes[4] & 1 && bytes[11] & 1 ? 12 : 0;
    if ((bytes[4] & 0xC4) != 0x44 || !(bytes[6] & 4) || !(bytes[8] & 4) || (bytes[12] & 3) != 3) return 0;
    return 14 + (bytes[13] & 7);
}

bool BeginsWithTables(CBigFile& file) {
    constexpr int kLastTablePID = 0x1F;
    constexpr uint32_t kPackHeader = 0x1BA, kSystemHeader = 0x1BB;
    const std::vector<uint8_t> bytes = ReadBeginning(file, av::kTSPacketSize);
    if (HasTransportPackets(bytes, 0, av::kTSPacketSize))
        return av::TSPacketRef{bytes.data()}.GetPID() <= kLastTablePID;
    const size_t packHeaderLength = GetPackHeaderLength(bytes);
    ByteReader in(bytes);
    return packHeaderLength > 0 && in.BE32() == kPackHeader &&
           in.At(packHeaderLength).BE32() == kSystemHeader;
}

/// Packs and packets that follow each other without a gap, up to four of them or to the end.
static bool HasPackets(std::span<const uint8_t> bytes) {
    constexpr int kEnough = 4;
    size_t at = 0;
    int found = 0;
    for (; found < kEnough && at + 14 <= bytes.size(); ++found) {
        ByteReader in(bytes.subspan(at));
        if (in.BE24() != 1) return false;
        const uint8_t id = in.U8();
        if (id < 0xBA) return id == 0xB9 && found >= 2;
        const size_t length = id == 0xBA ? GetPackHeaderLength(bytes.subspan(at)) : 6u + in.BE16();
        if (length == 0) return false;
        at += length;
    }
    return found >= 2;
}

size_t FindPack(std::span<const uint8_t> bytes) {
    for (size_t at = FastFindStartCodePrefix(bytes); at < bytes.size();
         at = FastFindStartCodePrefix(bytes, at + 3))
        if (at + 4 <= bytes.size() && bytes[at + 3] == 0xBA && HasPackets(bytes.subspan(at))) return at;
    return bytes.size();
}

namespace {

/// What was seen of each codec, start code by start code.
class VideoDetector {
public:
    /// The unit from its start code's last byte up to the next start code.
    OSType Add(std::span<const uint8_t> unit) {
        if (unit.empty()) return 0;
        const uint8_t code = unit[0];
        unit = unit.subspan(1);
        if (AddMPEG2(code, unit)) return FourCC("mpv ");
        if (HasMPEG2Slices(code)) return 0;  // the sequence header is still to come
        if (AddMPEG4(code, unit)) return FourCC("mp4v");
        if (AddVC1(code, unit)) return FourCC("WVC1");
        if (AddH264(code, unit)) return FourCC("h264");
        return 0;
    }

private:
    bool AddMPEG2(uint8_t code, std::span<const uint8_t> unit) {
        CBitStream in(unit);
        if (code == 0xB3) {
            mpeg2Picture_ = false;
            mpeg2Sequence_ = ParseMPEG2SequenceHeader(in, mpeg2_);
        } else if (code == 0x00 && mpeg2Sequence_) {
            mpeg2Picture_ = ParseMPEG2PictureHeader(in, mpeg2_) && mpeg2_.picture_coding_type >= 1 &&
                            mpeg2_.picture_coding_type <= 4;
        }
        return code == 0x01 && mpeg2Picture_;  // its first slice
    }

    /// Their codes are those of the others' headers, too; only the first one behind a picture header is not.
    bool HasMPEG2Slices(uint8_t code) {
        constexpr uint8_t kUserData = 0xB2, kExtension = 0xB5;
        hasMPEG2Slices_ |= code == 0x01 && isBehindPictureHeader_;
        if (code != kUserData && code != kExtension) isBehindPictureHeader_ = code == 0x00;
        return hasMPEG2Slices_;
    }

    bool AddMPEG4(uint8_t code, std::span<const uint8_t> unit) {
        CBitStream in(unit);
        if (code >= 0x20 && code <= 0x2F && !mpeg2Sequence_) return void(ParseMPEG4VOL(in, mpeg4_)), false;
        return code == 0xB6 && mpeg4_.flags & MPEG4StreamInfo::kVideoObjectLayer &&
               ParseMPEG4VOPHeader(in, mpeg4_);
    }

    bool AddVC1(uint8_t code, std::span<const uint8_t> unit) {
        CBitStream in(unit);
        if (code == 0x0F && !mpeg2Sequence_) return void(ParseVC1SequenceHeader(in, vc1_)), false;
        if (code == 0x0E && vc1_.flags) return void(ParseVC1EntryPoint(in, vc1_)), false;
        return code == 0x0D && vc1_.flags & VC1StreamInfo::kSequenceHeader && vc1_.width > 0 &&
               ParseVC1FrameHeader(in, vc1_);
    }

    bool AddH264(uint8_t code, std::span<const uint8_t> unit) {
        const int type = code & 0x1F;
        const bool isReference = code & 0x60;
        if (code & 0x80 || mpeg2Sequence_) return false;
        if (type == 7 && isReference) return void(ParseH264SPS(unit, h264_)), false;
        if (type == 8 && isReference) return void(ParseH264PPS(unit, h264_)), false;
        return (type == 1 || type == 5) && h264_.flags & H264StreamInfo::kPictureParameterSet &&
               h264_.width > 0 && ParseH264SliceHeader(unit, code, h264_);
    }

    MPEG2SequenceInfo mpeg2_;
    MPEG4StreamInfo mpeg4_;
    VC1StreamInfo vc1_;
    H264StreamInfo h264_;
    bool mpeg2Sequence_ = false, mpeg2Picture_ = false;
    bool isBehindPictureHeader_ = false, hasMPEG2Slices_ = false;
};

}  // namespace

OSType DetectVideoCodec(std::span<const uint8_t> bytes) {
    VideoDetector detector;
    for (size_t at = FastFindStartCodePrefix(bytes); at + 4 <= bytes.size();) {
        const size_t next = FastFindStartCodePrefix(bytes, at + 3);
        if (const OSType codec = detector.Add(bytes.subspan(at + 3, next - at - 3))) return codec;
        at = next;
    }
    return 0;
}

OSType GetPictureCodec(std::span<const uint8_t> bytes) {
    constexpr uint8_t kMPEG2Picture = 0x00, kMPEG2Extension = 0xB5, kH264Delimiter = 0x09;
    const size_t header = FastFindStartCodePrefix(bytes.first(std::min<size_t>(bytes.size(), 5)));
    if (header > 1 || header + 4 > bytes.size()) return 0;
    const size_t next = FastFindStartCodePrefix(bytes, header + 4);
    if (next + 4 > bytes.size()) return 0;
    const uint8_t code = bytes[header + 3];
    if (code == kMPEG2Picture && bytes[next + 3] == kMPEG2Extension) return FourCC("mpv ");
    const bool isDelimiter = code == kH264Delimiter && next <= header + 6;  // no slice is so short
    return isDelimiter ? FourCC("h264") : 0;
}

/// Slices of MPEG-2 have the codes of H.264's parameter sets, too, but not that of the delimiter before them.
OSType GetSequenceCodec(std::span<const uint8_t> bytes) {
    constexpr size_t kStartCodeSize = 4;
    const size_t first = FastFindStartCodePrefix(bytes.first(std::min(bytes.size(), kStartCodeSize + 1)));
    if (first > 1 || first + kStartCodeSize > bytes.size()) return 0;
    if (bytes[first + 3] == 0xB3) {
        CBitStream in(bytes.subspan(first + kStartCodeSize));
        MPEG2SequenceInfo info;
        return ParseMPEG2SequenceHeader(in, info) ? FourCC("mpv ") : 0;
    }
    std::array<uint8_t, 3> codes{};
    size_t at = first;
    for (uint8_t& code : codes) {
        if (at + kStartCodeSize > bytes.size()) break;
        code = bytes[at + 3];
        at = FastFindStartCodePrefix(bytes, at + kStartCodeSize);
    }
    const auto [delimiter, sequence, picture] = codes;
    if (delimiter == 0xB0 && sequence == 0xB5) return FourCC("mp4v");  // visual object sequence and object
    if (delimiter == 0x09 && (sequence & 0x9F) == 7 && (picture & 0x9F) == 8) return FourCC("h264");
    constexpr uint8_t kDelimiter = 35 << 1, kVideoSet = 32 << 1, kSequenceSet = 33 << 1;
    const bool hasDelimiter = codes[0] == kDelimiter;
    return codes[hasDelimiter] == kVideoSet && codes[hasDelimiter + 1u] == kSequenceSet ? FourCC("hevc") : 0;
}
