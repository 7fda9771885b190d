// Pictures of MPEG-1 and MPEG-2 streams; AVVideoParsers.h has the class.
#include "Lib/AV/core/parsers/AVVideoParsers.h"

#include <cmath>

namespace av {
namespace {

enum StartCode : uint8_t {
    kPicture = 0x00,
    kLastSlice = 0xAF,
    kUserData = 0xB2,
    kSequenceHeader = 0xB3,
    kExtension = 0xB5,
    kGroup = 0xB8,
};
constexpr int32_t kFramePicture = 3;

}  // namespace

void AVParserVideoMPEG12::ResetState() {
    AVParserVideoBase::ResetState();
    continuity_ = {};
    state_ = {};
}

void AVParserVideoMPEG12::HandleUnit(const Unit& unit) {
    CBitStream in(unit.body);
    switch (unit.code) {
        case kSequenceHeader:
            return ParseMPEG2SequenceHeader(in, info_) ? NoteSequenceStart(unit.offset)
                                                       : NoteHeader(unit.offset);
        case kGroup:
            return HandleGroup(unit);
        case kPicture:
            // BeginPicture waits for the first slice, since the extensions in between still change
            // info_, picture_structure and repeat_first_field among them. Until then state_ keeps
            // the offset of the picture's own start code.
            NoteHeader(unit.offset);
            ParseMPEG2PictureHeader(in, info_);
            continuity_.BeginPicture();
            state_.pictureOffset = unit.offset;
            return;
        case kExtension:
            ParseMPEG2Extension(in, info_);
            return;
        case kUserData:
            return AddUserData(unit.body);
    }
    if (unit.code > kLastSlice) return;
    if (state_.pictureOffset) HandleFirstSlice(*std::exchange(state_.pictureOffset, std::nullopt));
    continuity_.AddSlice(info_, unit.code);
}

void AVParserVideoMPEG12::HandleGroup(const Unit& unit) {
    CBitStream in(unit.body);
    if (ParseMPEG2GOPHeader(in, info_)) continuity_.AddTimeCode(info_);
    NoteKeyPicture(unit.offset);
    // temporal_reference counts frames and restarts with each group, so lastNumber must not carry
    // over. The field counts of the group that ends are kept for one more, for the ratio in
    // CountPicture.
    state_.counter.BeginGroup(1);
    state_.lastNumber.reset();
    state_.previousGroup = std::exchange(state_.group, {});
}

void AVParserVideoMPEG12::HandleFirstSlice(int64_t pictureOffset) {
    const bool isField = info_.picture_structure != kFramePicture;
    // The exchange uses up the pending field, so no more than two can pair: structures 1, 2, 1
    // give a pair and the start of another picture. Of two equal ones the second begins a picture
    // and waits in its turn.
    const int32_t firstField = std::exchange(state_.pendingField, 0);
    if (isField && firstField != 0 && firstField != info_.picture_structure && !HasSequenceStart()) {
        auto* frame = static_cast<AVFrameVideoMPEG12*>(GetCurrentFrame());
        if (frame && info_.picture_coding_type == kPictureI) {
            MPEG2SequenceInfo pair = frame->GetStreamInfo();
            pair.picture_coding_type = kPictureI;
            frame->SetStreamInfo(pair);
        }
        return ContinuePicture(pictureOffset);
    }
    if (info_.picture_coding_type == kPictureI) NoteKeyPicture(pictureOffset);
    // Set before the frame period is checked, so that the second field of a skipped picture
    // continues that picture too.
    if (isField) state_.pendingField = info_.picture_structure;
    if (info_.framePeriod27MHz <= 0) return BeginPicture(pictureOffset, nullptr, {}, 0);

    const auto frame = MakeCounted<AVFrameVideoMPEG12>();
    frame->SetStreamInfo(info_);
    frame->SetCodingInfo({.videoIndex = kVideoMPEG12, .hasFieldPictures = isField});
    frame->SetColorSpace(
        ColorSpaceOf(info_.colour_description ? info_.matrix_coefficients : 0, false, info_.height));
    // Dividing 27 MHz units by 300 gives 90 kHz ticks. A period of 900900 makes 3003 ticks for two
    // fields and 4504.5 for three.
    const double duration = info_.framePeriod27MHz / 300. * CountDisplayedFields() / 2;
    BeginPicture(pictureOffset, frame, CountPicture(), duration, continuity_.AddFrame(info_, duration));
}

// An interlaced sequence repeats a single field, but a progressive one repeats the whole frame,
// which is then shown twice (4 fields) or three times (6).
int32_t AVParserVideoMPEG12::CountDisplayedFields() const {
    if (info_.picture_structure != kFramePicture || !info_.repeat_first_field) return 2;
    if (!info_.progressive_sequence) return 3;
    return info_.top_field_first ? 6 : 4;
}

AVPictureOrder AVParserVideoMPEG12::CountPicture() {
    int64_t number = info_.temporal_reference;
    // Undoes the wrap of the 10-bit number by taking the step from the last one that lies within
    // -512 to 511. After 1022, a 1 gives (1 - 1022 + 512) & 1023 = 515, a step of 3 and the number
    // 1025.
    if (state_.lastNumber) number = *state_.lastNumber + ((number - *state_.lastNumber + 512) & 1023) - 512;
    state_.lastNumber = number;

    // Repeated fields stretch the time between two numbers: by 3:2 pulldown, or from 24 to 25 frames.
    state_.group.coded += 2;
    state_.group.displayed += CountDisplayedFields();
    // 3:2 pulldown shows 5 fields for 4 coded ones, 1.25, and two repeated fields in 24 frames
    // give 50 / 48, about 1.04; the thresholds below lie between such values. Progressive frames
    // shown two and three times in turn give 10 / 4 = 2.5. The divisor is at least 2, as this
    // picture is already counted.
    const double ratio = double(state_.group.displayed + state_.previousGroup.displayed) /
                         double(state_.group.coded + state_.previousGroup.coded);
    const bool repeatsFrames = info_.progressive_sequence && ratio >= 1.25;  // from 1 to 3 for each
    const double stretch = repeatsFrames   ? std::round(ratio * 2) / 2
                           : ratio >= 1.15 ? 5. / 4
                           : ratio >= 1.02 ? 25. / 24
                                           : 1;
    // isNominal stays false, so the timer uses this length as it is and measures none from the
    // stamps.
    return {state_.counter.Count(number), info_.framePeriod27MHz / 300. * stretch};
}

}  // namespace av
