/*
 * Answers what a player asks of a coded frame (picture type, rate, field order, whether it can be
 * dropped) from headers already parsed into info_. Each codec's numbering is mapped to the common
 * picture types through LookUp, and frame durations in ticks become rates through RateOf. Only the
 * IsDisposable methods walk the payload itself, looking for headers that later pictures may need.
 */
#include "Lib/AV/core/frames/AVCodedFrames.h"

#include "core/MediaTime.h"
#include "media/bitstream/StartCodes.h"

namespace av {
namespace {

double RateOf(double frameDuration) {
    return frameDuration > 0 ? kTicksPerSecond / frameDuration : 0;
}

// The code is the index into the list. A negative one becomes huge as size_t, so the one
// comparison covers both ends.
AVPictureType LookUp(int32_t code, std::initializer_list<AVPictureType> types) {
    return size_t(code) < types.size() ? types.begin()[code] : kPictureUnknown;
}

bool HasUnit(const AVFrame& frame, bool (*matches)(std::span<const uint8_t> unit)) {
    NALUnitWalker units(frame.GetPayload());
    while (const auto unit = units.Next())
        if (matches(*unit)) return true;
    return false;
}

}  // namespace

/// Quantiser matrices stay in force beyond the picture that brings them.
bool AVFrameVideoMPEG12::IsDisposable() const {
    constexpr int kSequenceHeader = 0xB3, kExtension = 0xB5, kQuantMatrixID = 3;
    // The type is tested first, so only B pictures have their units walked.
    return GetPictureType() == kPictureB && !HasUnit(*this, [](auto unit) {
               return unit[0] == kSequenceHeader ||
                      (unit[0] == kExtension && unit.size() > 1 && unit[1] >> 4 == kQuantMatrixID);
           });
}

AVPictureType AVFrameVideoMPEG12::GetPictureType() const {
    return LookUp(info_.picture_coding_type, {kPictureUnknown, kPictureI, kPictureP, kPictureB});
}

AVVideoGeometry AVFrameVideoMPEG12::GetGeometry() const {
    return {info_.width, info_.height, GetMPEG2PixelAspect(info_)};
}

double AVFrameVideoMPEG12::GetFrameRate() const {
    const double rate = GetMPEG2FrameRate(info_);
    // A missing rate falls back to about 29.97 frames a second.
    return rate > 0 ? rate : 30000. / 1001;
}

bool AVFrameVideoMPEG12::IsTopFieldFirst() const {
    // Structure 3 is a whole frame, where the flag decides; otherwise the picture is a single
    // field, and 1 is the top one.
    return info_.picture_structure == 3 ? info_.top_field_first : info_.picture_structure == 1;
}

AVPictureType AVFrameVideoMPEG4::GetPictureType() const {
    if (!info_.vop_coded) return kPictureNotCoded;
    return LookUp(info_.vop_coding_type, {kPictureI, kPictureP, kPictureB, kPictureP});
}

double AVFrameVideoMPEG4::GetFrameRate() const {
    return RateOf(info_.frameDuration);
}

int32_t AVFrameVideoMPEG4::GetTemporalReference() const {
    // Whole seconds are turned into the increment's units: 2 seconds at a resolution of 30 plus 5
    // make 65.
    return int32_t(info_.modulo_time_base * info_.vop_time_increment_resolution + info_.vop_time_increment);
}

double AVFrameVideoH263::GetFrameRate() const {
    return RateOf(info_.frameDuration);
}

bool AVFrameVideoH264::IsDisposable() const {
    constexpr int kSPS = 7, kPPS = 8;
    // Parameter sets stay in force for later pictures, so even an unreferenced picture that brings
    // them must be kept.
    return !info_.slice.IsReference() &&
           !HasUnit(*this, [](auto unit) { return (unit[0] & 0x1F) == kSPS || (unit[0] & 0x1F) == kPPS; });
}

AVPictureType AVFrameVideoH264::GetPictureType() const {
    // A B picture that others refer to is given as P, so that its type doesn't suggest it can be
    // left out.
    const AVPictureType bidirectional = info_.slice.IsReference() ? kPictureP : kPictureB;
    return LookUp(info_.slice.slice_type, {kPictureP, bidirectional, kPictureI, kPictureP, kPictureI});
}

double AVFrameVideoH264::GetFrameRate() const {
    return RateOf(info_.frameDuration);
}

bool AVFrameVideoH264::ForbidsOverscan() const {
    // A stream that says nothing about overscan doesn't forbid it.
    return info_.sps.overscan_info_present_flag && !info_.sps.overscan_appropriate_flag;
}

bool AVFrameVideoH264::IsTopFieldFirst() const {
    return IsH264TopFieldFirst(info_);
}

bool AVFrameVideoH264::IsInterlaced() const {
    // Without picture timing only the sequence is known: if it allows field coding, the picture
    // counts as interlaced.
    if (!(info_.flags & H264StreamInfo::kPictureTiming)) return !info_.sps.frame_mbs_only_flag;
    // 1 to 4 are single fields and field pairs; 0 is a progressive frame.
    return info_.pic_struct >= 1 && info_.pic_struct <= 4;
}

AVPictureType AVFrameVideoWMV::GetPictureType() const {
    return LookUp(info_.frameType, {kPictureI, kPictureP, kPictureB, kPictureB, kPictureP});
}

double AVFrameVideoWMV::GetFrameRate() const {
    return RateOf(info_.frameDuration);
}

}  // namespace av
