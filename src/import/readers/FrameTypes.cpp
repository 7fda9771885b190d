/*
 * Finds the type of a compressed picture from its first bytes, without decoding it. AVC frames are
 * walked unit by unit along their length fields, while MPEG-2 and VC-1 frames are searched for
 * start codes. VC-1 also needs the stream's parameters, so ParseVC1BitmapFormat has to succeed
 * before ClassifyVC1Frame can be used. No state is kept between calls.
 */
#include "import/readers/FrameTypes.h"

#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "media/bitstream/CodecCodes.h"

#include <algorithm>

namespace {

// SI slices (4) count as I, and SP slices (3) as P.
FrameType TypeOfSlice(int sliceType) {
    switch (sliceType) {
        case 1:
            return FrameType::kB;
        case 2:
        case 4:
            return FrameType::kI;
        case 0:
        case 3:
            return FrameType::kP;
        default:
            return FrameType::kUnknown;
    }
}

bool BeginsWithStartCode(std::span<const uint8_t> bytes, uint8_t code) {
    return ByteReader(bytes).BE32() == (0x100u | code);
}

}  // namespace

FrameType ClassifyAVCFrame(std::span<const uint8_t> bytes, int lengthSize, const H264StreamInfo& info) {
    const size_t prefix = lengthSize < 1 || lengthSize > 4 ? 4 : size_t(lengthSize);
    // More than the prefix must be left, so that the unit has at least the byte read as its header
    // below.
    for (ByteReader in(bytes); in.GetLeft() > prefix;) {
        uint32_t length = 0;
        for (size_t i = 0; i < prefix; ++i) length = length << 8 | in.U8();
        // The window often ends inside the unit.
        const auto unit = in.Bytes(length < 1 ? in.GetLeft() : std::min<size_t>(length, in.GetLeft()));

        const int header = unit[0];
        // The mask drops the two bits of nal_ref_idc and keeps the unit type: 0x65 gives 5, 0x67
        // gives 7. The top bit stays, so a unit that has this forbidden bit set matches no case.
        switch (header & 0x9F) {
            case 7:
                return FrameType::kHeaders;
            case 1:
            case 2:
            case 5: {
                const H264SliceType slice = GetH264SliceType(unit.subspan(1), info);
                // This leaves the switch, not the loop: the next unit gets its turn.
                if (slice.type < 0 || slice.first_mb_in_slice != 0 || slice.isBottomField) break;
                return TypeOfSlice(slice.type);
            }
            default:
                break;
        }
    }
    return FrameType::kUnknown;
}

std::optional<VC1StreamInfo> ParseVC1BitmapFormat(OSType codec, std::span<const uint8_t> format, int width,
                                                  int height) {
    constexpr size_t kBitmapHeader = 40;
    if (!IsVC1FourCC(codec) || format.size() < kBitmapHeader + 4) return std::nullopt;
    auto headers = format.subspan(kBitmapHeader);
    ByteWriter stream;
    if (codec == FourCC("WMV3")) {
        // WMV3 has a bare sequence header, so a start code and the size go in front of it. 720 by
        // 480 gives 00 00 01 0F 02 D0 01 E0.
        stream.BE32(0x10F).BE16(uint32_t(width)).BE16(uint32_t(height));
    } else if (headers[0] != 0) {
        headers = headers.subspan(1);  // a byte of the container's own stands in front
    }
    stream.Bytes(headers);
    VC1StreamInfo info;
    if (ParseVC1Stream(stream.Get(), info) != noErr) return std::nullopt;
    return info;
}

FrameType ClassifyMPEG2Frame(std::span<const uint8_t> bytes) {
    if (BeginsWithStartCode(bytes, 0xB3)) return FrameType::kHeaders;
    while (!bytes.empty() && !BeginsWithStartCode(bytes, 0)) bytes = bytes.subspan(1);
    if (bytes.size() < 6) return FrameType::kUnknown;
    switch (bytes[5] >> 3 & 7) {  // picture_coding_type
        case 1:
            return FrameType::kI;
        case 3:
            return FrameType::kB;
        default:
            return FrameType::kP;
    }
}

FrameType ClassifyVC1Frame(std::span<const uint8_t> bytes, const VC1StreamInfo& info) {
    if (BeginsWithStartCode(bytes, 0x0F)) return FrameType::kHeaders;
    if (bytes.size() >= 3 && bytes[0] == 0 && bytes[1] == 0 && bytes[2] == 1) {
        while (!bytes.empty() && !BeginsWithStartCode(bytes, 0x0D)) bytes = bytes.subspan(1);
        // The frame header begins behind its start code. Frames without start codes begin with
        // that header at once and skip this block.
        if (!bytes.empty()) bytes = bytes.subspan(4);
    }
    if (bytes.empty()) return FrameType::kUnknown;
    switch (GetVC1FrameType(bytes, info)) {
        case 0:
            return FrameType::kI;
        case 2:
        case 3:
            return FrameType::kB;
        default:
            return FrameType::kP;
    }
}
