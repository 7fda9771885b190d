/*
 * Reads VC-1 sequence, entry-point and frame headers into one stream record and derives frame
 * durations from them. The sequence header must come first: it sets the profile and the flags that
 * tell which fields later headers contain. Advanced-profile units are first copied without their
 * emulation-prevention bytes, while simple and main profile are read directly. A whole stream is
 * handled by sending each unit behind a start code to its parser, and the type of a single frame
 * can be asked for without changing the record.
 */
#include "media/bitstream/VC1Headers.h"

#include "core/ByteReader.h"
#include "core/MediaTime.h"
#include "media/bitstream/StartCodes.h"

#include <algorithm>

namespace {

enum Profile { kSimpleOrMain = 1, kAdvanced = 2 };
enum FrameType { kI, kP, kB, kBI, kSkipped };
enum FrameCodingMode { kProgressive, kInterlacedFrame, kFieldPair };
constexpr uint8_t kSequenceCode = 0x0F, kEntryPointCode = 0x0E, kFrameCode = 0x0D;

// Height divided by width, by ASPECT_RATIO
constexpr double kPixelRatios[] = {1,         1,         11.0 / 12, 11.0 / 10, 11.0 / 16,
                                   33.0 / 40, 11.0 / 24, 11.0 / 20, 11.0 / 32, 33.0 / 80,
                                   11.0 / 18, 11.0 / 15, 33.0 / 64, 99.0 / 160};

// Indexed by the code in the header; 0 is no valid code, and its entry is never used.
constexpr int32_t kFrameRates[] = {0, 24, 25, 30, 50, 60, 48, 72};

/// The start of a unit without its emulation-prevention bytes.
struct UnitStart {
    explicit UnitStart(std::span<const uint8_t> unit)
        : reader(bytes, RemoveEmulationPrevention(unit, bytes)) {}
    // The reader points into this object's own bytes, so a copy would read from the other one.
    UnitStart(const UnitStart&) = delete;

    // Longer units are cut off here, since only their headers are read.
    uint8_t bytes[256];
    CBitStream reader;
};

// Reaches to the end of the buffer, which may lie behind the end of the unit.
std::span<const uint8_t> BytesFrom(const CBitStream& in) {
    return {in.GetData() + in.GetBytePosition(), in.BytesLeft()};
}

double PlainFrameDuration(const VC1StreamInfo& info) {
    // Without a rate in the header 25 frames per second (90000 / 25 = 3600) or 29.97 (3003) are
    // assumed, by the height of the picture.
    return info.sequenceFrameDuration > 0 ? info.sequenceFrameDuration : IsVC1PALStream(info) ? 3600 : 3003;
}

void ReadPixelAspect(CBitStream& in, VC1StreamInfo& info) {
    const uint32_t aspect = in.GetBit() ? in.GetBits(4) : 0;
    if (aspect == 15) {
        // Width comes first in the stream, so it is read in a statement of its own. Stored values
        // are one less than meant: 15 and 10 give 11 / 16.
        const double width = in.GetByte() + 1;
        info.pixelRatio = (in.GetByte() + 1) / width;
    } else if (aspect > 0 && aspect < std::size(kPixelRatios)) {
        info.pixelRatio = kPixelRatios[aspect];
    } else {  // the coded picture fills the display size
        // Taken for the codes 0 and 14 and when no code is sent. A coded 720x576 shown at 1024x576
        // gives 720 * 576 / (576 * 1024) = 0.703. Both sizes must have been read before.
        info.pixelRatio =
            double(info.width) * info.disp_vert_size / (double(info.height) * info.disp_horiz_size);
    }
}

void ReadFrameRate(CBitStream& in, VC1StreamInfo& info) {
    if (!in.GetBit()) return;
    if (in.GetBit()) {
        // The rate comes in steps of 1/32 frame per second: a stored 799 means 800 / 32 = 25,
        // hence 3600 ticks.
        info.sequenceFrameDuration = double(kTicksPerSecond) * 32 / (in.GetWord16() + 1);
        return;
    }
    const uint32_t numerator = in.GetByte();
    const uint32_t denominator = in.GetBits(4);
    // An unknown code leaves the duration unset, and the assumed one applies.
    if (numerator == 0 || numerator >= std::size(kFrameRates) || denominator < 1 || denominator > 2) return;
    // The second denominator stands for rates divided by 1.001: 30 gives 3000 * 1.001 = 3003
    // ticks.
    info.sequenceFrameDuration =
        double(kTicksPerSecond) / kFrameRates[numerator] * (denominator == 2 ? 1.001 : 1);
}

// 6.1.14
void ReadDisplayExtension(CBitStream& in, VC1StreamInfo& info) {
    info.disp_horiz_size = int32_t(in.GetBits(14)) + 1;
    info.disp_vert_size = int32_t(in.GetBits(14)) + 1;
    ReadPixelAspect(in, info);
    ReadFrameRate(in, info);
    info.color_format_flag = in.GetBit();
    if (!info.color_format_flag) return;
    info.color_prim = uint8_t(in.GetByte());
    info.transfer_char = uint8_t(in.GetByte());
    info.matrix_coef = uint8_t(in.GetByte());
}

// 6.1
bool ReadAdvancedSequence(CBitStream& in, VC1StreamInfo& info) {
    in.SkipBits(2);  // PROFILE
    info.profile = kAdvanced;
    info.level = int32_t(in.GetBits(3));
    in.SkipBits(2 + 3 + 5 + 1);  // COLORDIFF_FORMAT, FRMRTQ_POSTPROC, BITRTQ_POSTPROC, POSTPROCFLAG
    // Stored in pairs of pixels less one: 959 means 1920.
    info.width = (int32_t(in.GetBits(12)) + 1) * 2;
    info.height = (int32_t(in.GetBits(12)) + 1) * 2;
    info.pulldown = in.GetBit();
    info.interlace = in.GetBit();
    info.tfcntrflag = in.GetBit();
    info.finterpflag = in.GetBit();
    in.SkipBits(1);
    info.psf = in.GetBit();
    info.display_ext = in.GetBit();
    if (info.display_ext) ReadDisplayExtension(in, info);
    // Kept because the entry-point header holds one byte for each bucket.
    if (in.GetBit()) info.hrd_num_leaky_buckets = int32_t(in.GetBits(5));
    // A header that used up all the bytes counts as cut off; behind a whole one there is at least
    // a stop bit.
    return in.BitsLeft() > 0;
}

// The private form of streams, and then STRUCT_C of Annex J.
bool ReadSimpleSequence(CBitStream& in, VC1StreamInfo& info) {
    // Two bytes each of width and height, then four of STRUCT_C.
    if (in.BytesLeft() < 8) return false;
    info.profile = kSimpleOrMain;
    info.width = int32_t(in.GetWord16());
    info.height = int32_t(in.GetWord16());
    const uint32_t profile = in.GetBits(4);
    in.SkipBits(3 + 5 + 6 + 2 + 4);  // FRMRTQ_POSTPROC to SYNCMARKER
    info.rangered = in.GetBit();
    info.maxbframes = int32_t(in.GetBits(3));
    in.SkipBits(2);  // QUANTIZER
    info.finterpflag = in.GetBit();
    in.SkipBits(1);
    // From 12 on the two top bits are set, which is the advanced profile and doesn't belong in
    // this form.
    return profile < 12 && info.width > 0 && info.height > 0;
}

// For a field pair the type of the first field stands for the whole frame.
int32_t ReadAdvancedType(CBitStream& in, int32_t fcm) {
    if (fcm == kFieldPair) {
        constexpr int32_t kFirstFields[] = {kI, kI, kP, kP, kB, kB, kBI, kBI};  // by FPTYPE
        return kFirstFields[in.GetBits(3)];
    }
    constexpr int32_t kTypes[] = {kP, kB, kI, kBI, kSkipped};  // by the number of 1 bits
    // A prefix code that ends with a 0 or after four 1 bits: 0 is P, 10 is B, 110 is I, 1110 is
    // BI, 1111 is skipped.
    int ones = 0;
    while (ones < 4 && in.GetBit()) ++ones;
    return kTypes[ones];
}

// 7.1.1 and 9.1.1, up to the repeats
void ReadAdvancedFrame(CBitStream& in, VC1StreamInfo& info) {
    info.fcm = kProgressive;
    // One 0 bit is progressive, 10 an interlaced frame, 11 a field pair; a progressive sequence
    // sends none of these bits.
    if (info.interlace && in.GetBit()) info.fcm = in.GetBit() ? kFieldPair : kInterlacedFrame;
    info.frameType = ReadAdvancedType(in, info.fcm);
    if (info.tfcntrflag) in.SkipBits(8);
    // Reset for each frame, or the repeats of the last one would go on when this one sends none.
    info.rptfrm = 0;
    info.tff = true;
    info.rff = false;
    if (!info.pulldown) return;
    // The same two bits are either a count of repeated frames or two flags about fields, depending
    // on the sequence header.
    if (!info.interlace || info.psf) {
        info.rptfrm = int32_t(in.GetBits(2));
    } else {
        info.tff = in.GetBit();
        info.rff = in.GetBit();
    }
}

// 7.1.1 for simple and main profile
int32_t ReadSimpleType(CBitStream& in, const VC1StreamInfo& info) {
    // A frame of at most one byte has no picture data and repeats the one before.
    if (in.GetSize() <= 1) return kSkipped;
    if (info.finterpflag) in.SkipBits(1);
    in.SkipBits(2);  // FRMCNT
    if (info.rangered) in.SkipBits(1);
    // Without B frames a single bit tells the type. Otherwise 1 is P, 01 is I, and 00 is B or BI.
    if (info.maxbframes == 0) return in.GetBit() ? kP : kI;
    if (in.GetBit()) return kP;
    if (in.GetBit()) return kI;
    return in.PeekBits(7) == 0x7F ? kBI : kB;  // BFRACTION
}

// Answers false, with the record unchanged, as long as no sequence header has set a profile.
bool ReadFrame(std::span<const uint8_t> bytes, VC1StreamInfo& info) {
    if (info.profile == kAdvanced) {
        if (bytes.empty()) return false;
        UnitStart unit(bytes);
        ReadAdvancedFrame(unit.reader, info);
        return true;
    }
    if (info.profile != kSimpleOrMain) return false;
    CBitStream in(bytes);
    info.frameType = ReadSimpleType(in, info);
    return true;
}

}  // namespace

bool ParseVC1SequenceHeader(CBitStream& in, VC1StreamInfo& info) {
    constexpr size_t kSimpleLength = 4 + 8;
    if (in.BytesLeft() < 5) return false;
    // Filled apart from the caller's record, which therefore keeps its old contents when the
    // header turns out to be unusable.
    VC1StreamInfo sequence;
    sequence.sequenceHeader = CopyHeaderWithStartCode(in, kSequenceCode);
    // The advanced form begins with its profile, 3. The other begins with a 16-bit width, whose
    // top two bits are set only from 49152 on.
    const bool isAdvanced = in.PeekBits(2) == 3;
    size_t length = 8;
    if (isAdvanced) {
        UnitStart unit(BytesFrom(in));
        if (!ReadAdvancedSequence(unit.reader, sequence)) return false;
        length = unit.reader.GetBytePosition();
    } else {
        CBitStream copy = in;
        if (!ReadSimpleSequence(copy, sequence)) return false;
        // No start code needs to follow this form, so the copy may have run on into other data.
        sequence.sequenceHeader.resize(kSimpleLength);
    }
    in.SkipBytes(int64_t(length));

    // Flags, frame type and entry point outlive a new sequence header; the other fields start
    // afresh.
    sequence.flags = info.flags | VC1StreamInfo::kSequenceHeader;
    sequence.frameType = info.frameType;
    sequence.entryPoint = std::move(info.entryPoint);
    sequence.frameDuration = PlainFrameDuration(sequence);
    info = std::move(sequence);
    return true;
}

bool ParseVC1EntryPoint(CBitStream& in, VC1StreamInfo& info) {
    if (info.profile != kAdvanced || in.BytesLeft() < 2) return false;
    UnitStart unit(BytesFrom(in));
    CBitStream& reader = unit.reader;
    const bool broken_link = reader.GetBit();
    const bool closed_entry = reader.GetBit();
    reader.SkipBits(11);  // PANSCAN_FLAG to QUANTIZER
    // The count comes from the sequence header; with a wrong one, all bits behind it would be
    // misread.
    reader.SkipBits(size_t(info.hrd_num_leaky_buckets) * 8);
    int32_t width = 0, height = 0;
    if (reader.GetBit()) {  // CODED_SIZE_FLAG
        width = (int32_t(reader.GetBits(12)) + 1) * 2;
        height = (int32_t(reader.GetBits(12)) + 1) * 2;
    }
    if (reader.BitsLeft() == 0) return false;

    // Copied before the reader moves, as the copy starts at its place.
    info.entryPoint = CopyHeaderWithStartCode(in, kEntryPointCode);
    info.broken_link = broken_link;
    info.closed_entry = closed_entry;
    // 0 means that no size was sent, since a coded one is at least 2.
    if (width > 0) {
        info.width = width;
        info.height = height;
    }
    info.flags |= VC1StreamInfo::kEntryPoint;
    in.SkipBytes(int64_t(reader.GetBytePosition()));
    return true;
}

bool ParseVC1FrameHeader(CBitStream& in, VC1StreamInfo& info) {
    if (!ReadFrame(BytesFrom(in), info)) return false;
    info.flags |= VC1StreamInfo::kFrame;
    // Moves on by a single byte, not to the end of the header.
    in.SkipByte();
    return true;
}

void UpdateVC1FrameTiming(VC1StreamInfo& info) {
    double repeats = 1;
    // A repeated field makes three fields out of two, hence 1.5; a repeat count of 2 shows the
    // frame three times. At most one of the two is set.
    if (info.profile == kAdvanced && info.pulldown) repeats = info.rff ? 1.5 : info.rptfrm + 1;
    info.frameDuration = PlainFrameDuration(info) * repeats;
}

OSStatus ParseVC1Stream(std::span<const uint8_t> bytes, VC1StreamInfo& info) {
    bytes = TrimFill(bytes);
    bool hasSequence = false;
    for (size_t start = FastFindStartCodePrefix(bytes); start + 4 <= bytes.size();
         start = FastFindStartCodePrefix(bytes, start + 3)) {
        // A new reader for each unit, so how far the parser got has no effect on the search for
        // the next one.
        CBitStream in(bytes);
        in.SetBytePosition(int64_t(start) + 4);
        switch (bytes[start + 3]) {
            case kSequenceCode:
                // One good sequence header is enough; a bad one later doesn't undo it.
                hasSequence |= ParseVC1SequenceHeader(in, info);
                break;
            case kEntryPointCode:
                ParseVC1EntryPoint(in, info);
                break;
            case kFrameCode:
                if (ParseVC1FrameHeader(in, info)) UpdateVC1FrameTiming(info);
                break;
            default:
                break;
        }
    }
    return hasSequence ? noErr : kErrNoUsableStream;
}

int32_t GetVC1FrameType(std::span<const uint8_t> bytes, const VC1StreamInfo& info) {
    // The start code in front of the frame is optional.
    if (ByteReader(bytes).BE32() == (0x100 | kFrameCode)) bytes = bytes.subspan(4);
    // A scratch record with just the fields that the type depends on. What the frame reader takes
    // in behind the type may be wrong here, and is thrown away.
    VC1StreamInfo frame;
    frame.profile = info.profile;
    frame.interlace = info.interlace;
    frame.finterpflag = info.finterpflag;
    frame.rangered = info.rangered;
    frame.maxbframes = info.maxbframes;
    return ReadFrame(bytes, frame) ? frame.frameType : -1;
}

bool IsVC1PALStream(const VC1StreamInfo& info) {
    return info.height == 576 || info.height == 288;
}
