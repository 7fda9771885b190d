// MPEG-4 Part 2, H.263 and VC-1.
#include "Lib/AV/core/parsers/AVVideoParsers.h"

namespace av {

void AVParserVideoMPEG4::ResetState() {
    AVParserVideoBase::ResetState();
    // The frame rate is measured on, but not across the gap.
    info_.measure = {.time = info_.measure.time, .pictures = info_.measure.pictures};
}

void AVParserVideoMPEG4::HandleUnit(const Unit& unit) {
    enum : uint8_t {
        kFirstLayer = 0x20,
        kLastLayer = 0x2F,
        kSequence = 0xB0,
        kGroup = 0xB3,
        kObject = 0xB5,
        kVOP = 0xB6
    };
    CBitStream in(unit.body);
    switch (unit.code) {
        case kSequence:
            info_.profile_and_level_indication = int32_t(in.GetByte());
            info_.flags |= MPEG4StreamInfo::kVisualObjectSequence;
            return NoteHeader(unit.offset);
        case kObject:
            ParseMPEG4VisualObject(in, info_);
            return NoteHeader(unit.offset);
        case kGroup:
            ParseMPEG4GOVHeader(in, info_);
            return NoteHeader(unit.offset);
        case kVOP:
            return HandleVOP(unit);
    }
    // Codes up to 0x1F are video objects and those from 0x20 to 0x2F their layers. Both belong to
    // the coming picture, but decoding can start only with a layer header that could be parsed.
    if (unit.code > kLastLayer) return;
    NoteHeader(unit.offset);
    if (unit.code >= kFirstLayer && ParseMPEG4VOL(in, info_)) NoteSequenceStart(unit.offset);
}

void AVParserVideoMPEG4::HandleVOP(const Unit& unit) {
    CBitStream in(unit.body);
    // A VOP header can't be read without the layer header that gives the sizes of its fields, so
    // pictures before the first one are skipped.
    if (!(info_.flags & MPEG4StreamInfo::kVideoObjectLayer) || !ParseMPEG4VOPHeader(in, info_)) {
        return BeginPicture(unit.offset, nullptr, {}, 0);
    }
    ComputeMPEG4VOPTiming(info_);
    if (info_.vop_coding_type == 0) NoteKeyPicture(unit.offset);
    const auto frame = MakeCounted<AVFrameVideoMPEG4>();
    frame->SetStreamInfo(info_);
    const int32_t matrix = info_.colour_description ? info_.matrix_coefficients : 0;
    frame->SetColorSpace(ColorSpaceOf(matrix, info_.video_full_range_flag, info_.height));
    // vopTime is already a time in ticks, so a count lasts exactly one, and the timer has nothing
    // to measure.
    BeginPicture(unit.offset, frame, {info_.vopTime, 1}, info_.frameDuration);
}

size_t AVParserVideoH263::FindUnit(std::span<const uint8_t> bytes, size_t start) const {
    // The picture start code has 22 bits, 16 zeros and then 100000, so the third byte may be 0x80
    // to 0x83; its two low bits already belong to the picture header. A code cut off by the end of
    // the bytes isn't reported.
    for (size_t i = start; i + 2 < bytes.size(); ++i) {
        if (bytes[i] == 0 && bytes[i + 1] == 0 && (bytes[i + 2] & 0xFC) == 0x80) return i;
    }
    return bytes.size();
}

void AVParserVideoH263::HandleUnit(const Unit& unit) {
    const auto frame = MakeCounted<AVFrameVideoH263>();
    const double duration = frame->GetStreamInfo().frameDuration;
    // H.263 has no sequence header, so each picture is noted as a place to start, and no header is
    // parsed. The duration is the default of a new frame's stream info; as the order is nominal,
    // stamps can correct the length of a count.
    NoteSequenceStart(unit.offset);
    BeginPicture(unit.offset, frame, {count_++, duration, true}, duration);
}

void AVParserVideoWMV::HandleUnit(const Unit& unit) {
    enum : uint8_t { kFrame = 0x0D, kEntryPoint = 0x0E, kSequenceHeader = 0x0F };
    CBitStream in(unit.body);
    // Other codes, such as those of slices and second fields, start no picture and are passed
    // over.
    switch (unit.code) {
        case kSequenceHeader:
            return ParseVC1SequenceHeader(in, info_) ? NoteSequenceStart(unit.offset)
                                                     : NoteHeader(unit.offset);
        case kEntryPoint:
            return ParseVC1EntryPoint(in, info_) ? NoteKeyPicture(unit.offset) : NoteHeader(unit.offset);
        case kFrame:
            return HandleFrame(unit);
    }
}

void AVParserVideoWMV::HandleFrame(const Unit& unit) {
    CBitStream in(unit.body);
    if (!(info_.flags & VC1StreamInfo::kSequenceHeader) || !ParseVC1FrameHeader(in, info_)) {
        return BeginPicture(unit.offset, nullptr, {}, 0);
    }
    // Must run before the frame takes its copy of info_, which would otherwise carry the timing of
    // the picture before.
    UpdateVC1FrameTiming(info_);
    const auto frame = MakeCounted<AVFrameVideoWMV>();
    frame->SetStreamInfo(info_);
    frame->SetColorSpace(ColorSpaceOf(info_.color_format_flag ? info_.matrix_coef : 0, false, info_.height));
    // Skipped pictures return earlier and use up no count.
    BeginPicture(unit.offset, frame, {count_++, info_.frameDuration, true}, info_.frameDuration);
}

}  // namespace av
