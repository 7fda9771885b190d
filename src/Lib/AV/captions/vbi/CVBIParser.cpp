/*
 * Gathers pieces until a unit is whole, then hands it to the client through Deliver. AddData
 * resets at a unit start, notes the times and picks one of two paths. Data fields are collected up
 * to their expected length and then split by ProcessVBIData, into data units or sliced lines,
 * whose services are brought to common layouts. Subtitle streams are measured by their own length
 * fields in MeasureUnits, and what follows the last whole segment waits in collected_ for the next
 * piece. The wide-screen count is the state that outlives a unit.
 */
#include "Lib/AV/captions/vbi/CVBIParser.h"

#include "Lib/AV/captions/eia608/CaptionPairParser.h"
#include "Lib/AV/captions/vbi/AVVBISlicer.h"
#include "Lib/AV/ts/ARIBCaptionData.h"
#include "core/ByteReader.h"
#include "core/ReverseBits.h"

#include <algorithm>
#include <array>
#include <optional>

namespace av {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t kMaxDataField = 1 << 16, kMaxSubtitleUnit = 2 << 20;
constexpr size_t kTeletextSize = 45, kVPSSize = 13;

std::array<uint8_t, 2> ToBytes(uint32_t word) {
    return {uint8_t(word >> 8), uint8_t(word)};
}

std::array<uint8_t, 2> CheckPair(Bytes pair) {
    return {CheckCaptionParity(pair[0]), CheckCaptionParity(pair[1])};
}

/// The bytes that make whole units; 0 while the first one goes on.
size_t MeasureUnits(CVBIParser::Input input, Bytes bytes) {
    ByteReader in(bytes);
    if (input == CVBIParser::Input::kDVDSubpicture) {
        const uint32_t size = in.BE16();
        // A 16-bit size of 0 means that a 32-bit size follows: 00 00 00 01 20 00 stands for 73728
        // bytes. Asking for at least 6 makes sure that either header has come whole.
        return bytes.size() >= std::max<size_t>(size ? size : in.BE32(), 6) ? bytes.size() : 0;
    }
    if (input == CVBIParser::Input::kARIBCaption) {
        in.Skip(3);
        in.Skip(in.BE16() + 2u);  // data group and CRC
        return in.IsGood() ? bytes.size() : 0;
    }
    // Stops at the first segment that isn't complete. Of 30 bytes with segments of 22 and 13, the
    // answer is 22, and the other 8 wait.
    for (size_t whole = 0;; whole = in.GetPosition()) {
        in.Skip(1);  // segment type
        in.Skip(in.BE16());
        if (!in.IsGood()) return whole;
    }
}

/// Each bit is a pair of unequal elements; the elements lie in their bytes from the lowest bit on.
std::optional<std::array<uint8_t, kVPSSize>> DecodeBiphase(Bytes elements) {
    std::array<uint8_t, kVPSSize> bytes = {};
    if (elements.size() < 2 * kVPSSize) return std::nullopt;
    for (size_t bit = 0; bit < 8 * kVPSSize; ++bit) {
        // The low bit of a pair is its first element and gives the value: 01 is 1, 10 is 0, so
        // 0x99 yields 1010. Equal elements can't be a bit and reject the whole line.
        const int pair = elements[bit / 4] >> bit % 4 * 2 & 3;
        if (pair == 0 || pair == 3) return std::nullopt;
        bytes[bit / 8] = uint8_t(bytes[bit / 8] << 1 | (pair & 1));
    }
    return bytes;
}

}  // namespace

void CVBIParser::AddData(Input input, const Piece& piece) {
    if (piece.isUnitStart) Reset();
    times_.referenceTime = piece.referenceTime;
    times_.pts = piece.pts;
    // Keeps the first positive time since the last Reset, so later pieces of a unit don't move it.
    // Reset has to run before this.
    if (piece.pts > 0 && times_.unitPTS < 0) times_.unitPTS = piece.pts;
    if (input == Input::kDataField)
        AddDataField(piece);
    else
        AddSubtitleData(input, piece);
}

// Leaves the wide-screen word and its count alone. Each data field ends in a Reset, so eight
// repeats could otherwise not add up over several packets.
void CVBIParser::Reset() {
    collected_.clear();
    expectedLength_ = 0;
    times_.unitPTS = -1;
}

void CVBIParser::AddDataField(const Piece& piece) {
    if (piece.expectedLength) expectedLength_ = piece.expectedLength;
    if (collected_.size() + piece.bytes.size() <= kMaxDataField) {
        collected_.insert(collected_.end(), piece.bytes.begin(), piece.bytes.end());
        // With an unknown length of 0, each piece is processed at once as a whole field.
        if (collected_.size() < expectedLength_) return;
        ProcessVBIData(ByteReader(collected_));
    }
    Reset();
}

void CVBIParser::AddSubtitleData(Input input, const Piece& piece) {
    ByteReader in(piece.bytes);
    // A piece that continues nothing is dropped, such as one after a start that was refused or
    // after a finished DVD unit.
    if (!piece.isUnitStart && collected_.empty() && expectedLength_ == 0) return Reset();
    // Reading the three bytes also takes them off, so the collected bytes begin with the data
    // group that MeasureUnits expects.
    if (piece.isUnitStart && input == Input::kARIBCaption && in.BE24() != kARIBCaptionPacket) return Reset();
    if (collected_.size() + in.GetLeft() > kMaxSubtitleUnit) return Reset();
    const Bytes bytes = in.Rest();
    collected_.insert(collected_.end(), bytes.begin(), bytes.end());

    const bool hasSegments = input == Input::kBluRayGraphics || input == Input::kBluRayText;
    if (hasSegments) {
        // A packet may hold several segments, and a piece may end exactly between two of them.
        if (piece.isUnitStart) expectedLength_ = piece.expectedLength;
        // Here the length counts down what is left of the packet. If 40 of 100 bytes make one
        // whole segment, collected_ becomes empty, but the remaining 60 still let the next piece
        // in.
        expectedLength_ -= std::min(expectedLength_, bytes.size());
    }
    const size_t size = MeasureUnits(input, collected_);
    if (size == 0) return;
    Deliver({},
            input == Input::kDVDSubpicture    ? VBIUnit::kDVDSubpicture
            : input == Input::kBluRayGraphics ? VBIUnit::kBluRayGraphics
            : input == Input::kBluRayText     ? VBIUnit::kBluRayText
                                              : VBIUnit::kARIBCaption,
            Bytes(collected_).first(size));
    // Must follow Deliver, whose bytes point into collected_.
    collected_.erase(collected_.begin(), collected_.begin() + ptrdiff_t(size));
}

void CVBIParser::ProcessVBIData(ByteReader in) {
    const uint8_t identifier = in.U8();
    // Has to be tested before the range from 0x01 to 0x7F, which contains it.
    if (identifier == 0x20) {
        in.Skip(1);  // subtitle_stream_id
        if (in.GetLeft() > 0) Deliver({}, VBIUnit::kDVBSubtitle, in.Rest());
    } else if (identifier == 0x80 || identifier == 0x81) {
        const uint16_t marker = in.BE16();
        const uint32_t name = in.BE32();
        if (name == FourCC("Gorv") || (name == 0 && marker == 0xFFFF))
            ReadSlicedLines(in, identifier == 0x80 ? 0x00FFFF : 0);
    } else if ((identifier >= 0x01 && identifier <= 0x7F) || (identifier >= 0x99 && identifier <= 0x9B)) {
        while (in.GetLeft() >= 2) {
            const uint8_t id = in.U8();
            // Each unit gets a reader of its own length, so an unknown id is simply stepped over.
            ReadDataUnit(id, in.Take(in.U8()));
        }
    }
}

void CVBIParser::ReadDataUnit(uint8_t id, ByteReader in) {
    const uint8_t place = in.U8();
    const VBIUnit unit = {.bytes = {}, .field = place >> 5 & 1, .line = place & 0x1F, .id = id};
    const Bytes data = in.Rest();
    if (!in.IsGood()) return;
    if (id == 0x02 || id == 0x03 || id == 0xC0 || id == 0xC1) {
        std::array<uint8_t, kTeletextSize> line = {};
        // These bytes carry the first bit sent on top, while the teletext layout wants it lowest:
        // a framing code of 0xE4 becomes 0x27. The two run-in bytes before it stay zero.
        std::ranges::transform(data.first(std::min(data.size(), line.size() - 2)), &line[2], ReverseBits);
        Deliver(unit, VBIUnit::kTeletext, line);
    } else if (id == 0xC3 && data.size() >= kVPSSize) {
        std::array<uint8_t, 20> line = {};
        std::ranges::copy(data.first(std::min(data.size(), kVPSSize + 1)), &line[2]);
        Deliver(unit, VBIUnit::kVPS, line);
    } else if (id == 0xC4 && data.size() >= 2) {
        // After the reversal the first bit sent is the lowest: 80 00 gives the word 1. The mask
        // drops the two bits beyond the fourteen.
        Deliver(unit, VBIUnit::kWideScreen,
                ToBytes((ReverseBits(data[1]) << 8 | ReverseBits(data[0])) & 0x3FFF));
    } else if (id == 0xC5 && data.size() >= 2) {
        Deliver(unit, VBIUnit::kCaptionPair, CheckPair(data));
    }
}

void CVBIParser::ReadSlicedLines(ByteReader in, uint32_t prefix) {
    while (in.BE24() == prefix && (in.U8() >> 3 & 7) == 2) {
        in.Skip(1);
        const size_t words = in.U8() & 0x3F;
        const uint8_t high = in.U8(), low = in.U8();
        // Fewer than two words would make the unsigned length wrap around. Twelve words leave 42
        // bytes, a teletext line without its run-in and framing code.
        const Bytes area = in.Bytes(words < 2 ? 0 : 4 * words - 6);
        const size_t size = std::min<size_t>(in.BE16() & 0x3F, area.size());
        in.Skip(4);
        if (in.IsGood() && size > 0)
            HandleSlicedLine(
                low & 0x0F, area.first(size),
                {.bytes = {}, .field = high >> 6 & 1, .line = (high & 0x3F) * 8 + (low >> 4 & 7)});
    }
}

void CVBIParser::HandleSlicedLine(uint8_t service, Bytes data, VBIUnit unit) {
    if (service == kVBITeletext) {
        // Sliced teletext starts after the framing code, so run-in and code are put back. Its
        // bytes already have the first bit lowest and need no reversal.
        std::array<uint8_t, kTeletextSize> line = {0x55, 0x55, 0x27};
        std::ranges::copy(data.first(std::min(data.size(), line.size() - 3)), &line[3]);
        Deliver(unit, VBIUnit::kTeletext, line);
    } else if (service == kVBIClosedCaptions && data.size() >= 2) {
        Deliver(unit, VBIUnit::kCaptionPair, CheckPair(data));
    } else if (service == kVBIWideScreen) {
        HandleSlicedWideScreen(data, unit);
    } else if (service == kVBIBiphaseVPS) {
        // Decoded elements take the same path as plain VPS, which finds exactly the 13 bytes it
        // asks for.
        if (const auto decoded = DecodeBiphase(data)) HandleSlicedLine(kVBIVPS, *decoded, unit);
    } else if (service == kVBIVPS && data.size() >= kVPSSize) {
        std::array<uint8_t, 2 + kVPSSize> line = {};
        std::ranges::copy(data.first(kVPSSize), &line[2]);
        Deliver(unit, VBIUnit::kVPS, line);
    }
}

/// Sliced words may be noise, so only one that has come eight times in a row counts.
void CVBIParser::HandleSlicedWideScreen(Bytes data, VBIUnit unit) {
    constexpr int kRepeats = 8;
    constexpr uint8_t kZero = 0b000111, kOne = 0b111000;
    uint16_t word = 0;
    if (data.size() == 2) {
        // The slicer puts fourteen bits at the top of two bytes, the first one sent at 0x0004; the
        // shift brings it to the lowest place.
        word = ByteReader(data).BE16() >> 2;
    } else if (data.size() == 14 && std::ranges::count(data, kZero) + std::ranges::count(data, kOne) == 14) {
        // The longer form has one byte for each bit, holding its six elements. A single broken
        // group rejects the line and leaves the count as it was.
        for (size_t bit = 0; bit < data.size(); ++bit) word |= uint16_t((data[bit] == kOne) << bit);
    } else {
        return;
    }
    // The count stays at eight while the word holds, so from the eighth on each repeat is
    // delivered. Another word starts again at 1.
    wideScreenRepeats_ =
        std::exchange(wideScreenWord_, word) == word ? std::min(wideScreenRepeats_ + 1, kRepeats) : 1;
    if (wideScreenRepeats_ == kRepeats) Deliver(unit, VBIUnit::kWideScreen, ToBytes(word));
}

void CVBIParser::Deliver(VBIUnit unit, VBIUnit::Type type, Bytes bytes) {
    unit.type = type;
    unit.bytes = bytes;
    client_.OnUnit(times_, unit);
}

}  // namespace av
