// The video frames of each coding. They answer from a copy of their parser's record.
#pragma once

#include "Lib/AV/core/frames/AVFrameVideo.h"
#include "media/bitstream/H264Headers.h"
#include "media/bitstream/MPEG2VideoHeaders.h"
#include "media/bitstream/MPEG4VideoHeaders.h"
#include "media/bitstream/VC1Headers.h"

namespace av {

// Base for the coded video frames: it pairs a payload with a record of what the parser read, and
// subclasses answer questions about type, size and field order from that record, not from the
// payload. Frame must be the very class that derives from this one, since Clone casts itself to
// Frame and copies it whole, record included. Until SetStreamInfo is called, the answers come from
// a default-constructed record.
template <class Frame, class Info, AVFrameType kType, AVVideoIndex kIndex>
class TCodedFrame : public AVFrameVideo {
public:
    TCodedFrame() : AVFrameVideo(kType, kIndex) {}
    TCounted<AVFrame> Clone() const override { return MakeCounted<Frame>(static_cast<const Frame&>(*this)); }

    const Info& GetStreamInfo() const { return info_; }
    // Taken by value, so the parser can go on changing its own record for the next picture without
    // altering this frame.
    void SetStreamInfo(Info info) { info_ = std::move(info); }

protected:
    Info info_;
};

class AVFrameVideoMPEG12
    : public TCodedFrame<AVFrameVideoMPEG12, MPEG2SequenceInfo, kFrameMPEG12, kVideoMPEG12> {
public:
    // Both codings share one frame type, so the type alone can't tell the version; the record has
    // to.
    int32_t GetCodecId() const override { return info_.isMPEG2 ? 2 : 1; }
    AVPictureType GetPictureType() const override;
    AVVideoGeometry GetGeometry() const override;
    double GetFrameRate() const override;
    bool IsTopFieldFirst() const override;
    // The version is tested first because MPEG-1 has no progressive_frame flag: an unset one would
    // otherwise make every MPEG-1 picture look interlaced.
    bool IsInterlaced() const override { return info_.isMPEG2 && !info_.progressive_frame; }
    bool IsDisposable() const override;
    int32_t GetTemporalReference() const override { return info_.temporal_reference; }
    // Structure 3 is a whole frame. A single field has no second field to follow, so the repeat
    // flag counts only here.
    bool RepeatsFirstField() const { return info_.picture_structure == 3 && info_.repeat_first_field; }
};

class AVFrameVideoMPEG4 : public TCodedFrame<AVFrameVideoMPEG4, MPEG4StreamInfo, kFrameMPEG4, kVideoMPEG4> {
public:
    AVPictureType GetPictureType() const override;
    AVVideoGeometry GetGeometry() const override { return {info_.width, info_.height, info_.pixelRatio}; }
    double GetFrameRate() const override;
    bool IsTopFieldFirst() const override { return info_.top_field_first; }
    bool IsInterlaced() const override { return info_.interlaced; }
    int32_t GetTemporalReference() const override;
};

/// Not read from the stream: the decoder finds the real size.
struct H263PictureInfo {
    AVVideoGeometry geometry{160, 120, 1};
    int32_t frameDuration = 7200;
};

class AVFrameVideoH263 : public TCodedFrame<AVFrameVideoH263, H263PictureInfo, kFrameH263, kVideoH263> {
public:
    AVPictureType GetPictureType() const override { return kPictureI; }
    AVVideoGeometry GetGeometry() const override { return info_.geometry; }
    double GetFrameRate() const override;
    bool IsTopFieldFirst() const override { return false; }
    bool IsDroppable() const override { return false; }
};

class AVFrameVideoH264 : public TCodedFrame<AVFrameVideoH264, H264StreamInfo, kFrameH264, kVideoH264> {
public:
    /// A B picture that others refer to counts as a P picture.
    AVPictureType GetPictureType() const override;
    AVVideoGeometry GetGeometry() const override { return {info_.width, info_.height, info_.pixelRatio}; }
    double GetFrameRate() const override;
    bool ForbidsOverscan() const override;
    bool IsTopFieldFirst() const override;
    bool IsInterlaced() const override;
    bool IsDisposable() const override;
};

class AVFrameVideoWMV : public TCodedFrame<AVFrameVideoWMV, VC1StreamInfo, kFrameWMV, kVideoVC1> {
public:
    AVPictureType GetPictureType() const override;
    AVVideoGeometry GetGeometry() const override { return {info_.width, info_.height, info_.pixelRatio}; }
    double GetFrameRate() const override;
    // The tff and interlace fields count only when IsAdvanced holds. With any other profile, stale
    // or unset values are ignored and the picture answers as progressive, top field first.
    bool IsTopFieldFirst() const override { return !IsAdvanced() || info_.tff; }
    bool IsInterlaced() const override { return IsAdvanced() && info_.interlace; }
    // No other picture is predicted from a B picture here, so leaving one out doesn't damage its
    // neighbours.
    bool IsDroppable() const override { return GetPictureType() == kPictureB; }

private:
    bool IsAdvanced() const { return info_.profile == 2; }
};

}  // namespace av
