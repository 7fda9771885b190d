/*
 * Creates frames by type and guards what may change in them afterwards. The factory picks the
 * class and reserves the payload; a producer then fills payload and times, and may raise write
 * protection, after which the payload calls do nothing. Clone gives an independent frame object
 * with the same payload, flags, times and protection.
 */
#include "Lib/AV/core/frames/AVFrame.h"

#include "Lib/AV/core/frames/AVCodedFrames.h"
#include "Lib/AV/core/frames/AVFrameAudio.h"
#include "Lib/AV/core/frames/AVFrameVBI.h"
#include "Lib/AV/core/frames/AVStreamFormatTable.h"

namespace av {
namespace {

// Audio types share one class, which has to be told the type, as has the plain AVFrame of a
// marker. A value outside the enumeration matches no case and gives null.
TCounted<AVFrame> MakeFrame(AVFrameType type) {
    switch (type) {
        case kFrameMPEG12:
            return MakeCounted<AVFrameVideoMPEG12>();
        case kFrameMPEG4:
            return MakeCounted<AVFrameVideoMPEG4>();
        case kFrameH263:
            return MakeCounted<AVFrameVideoH263>();
        case kFrameH264:
            return MakeCounted<AVFrameVideoH264>();
        case kFrameWMV:
            return MakeCounted<AVFrameVideoWMV>();
        case kFrameYUV:
            return MakeCounted<AVFrameVideoYUV>();
        case kFrameMPEGAudio:
        case kFrameAC3:
        case kFramePCM:
        case kFrameDTS:
        case kFrameMLP:
        case kFrameDRA:
        case kFrameAAC:
            return MakeCounted<AVFrameAudio>(type);
        case kFrameVBI:
            return MakeCounted<AVFrameVBI>();
        case kFrameUserData:
            return MakeCounted<AVUserData>();
        case kFrameMarker:
            return MakeCounted<AVFrame>(type);
    }
    return nullptr;
}

}  // namespace

// The copy begins with a reference count of its own, not the original's. The flags are atomic and
// can't be copied as a member, so they are read as a value. Write protection goes along: a clone
// of a protected frame is protected too.
AVFrame::AVFrame(const AVFrame& other)
    : CCountedObject(),
      type_(other.type_),
      flags_(other.GetFlags()),
      isWriteProtected_(other.isWriteProtected_),
      payload_(other.payload_),
      place_(other.place_) {}

int32_t AVFrame::GetCodecId() const {
    return AVStreamFormatTable::CodecIdOfFrameType(type_);
}

TCounted<AVFrame> AVFrame::Clone() const {
    // The copy constructor is protected, out of reach for MakeCounted; this local subclass opens
    // it. The result holds only what AVFrame holds, so a subclass with members of its own must
    // override Clone or lose them.
    struct Copy : AVFrame {
        explicit Copy(const AVFrame& frame) : AVFrame(frame) {}
    };
    return MakeCounted<Copy>(*this);
}

void AVFrame::ReservePayload(size_t capacity) {
    if (!isWriteProtected_) payload_.Reserve(capacity);
}

void AVFrame::SetPayload(std::span<const uint8_t> bytes) {
    if (!isWriteProtected_) payload_.Assign(bytes);
}

void AVFrame::PrependPayload(std::span<const uint8_t> bytes) {
    if (!isWriteProtected_) payload_.Prepend(bytes);
}

void AVFrame::AppendZeros(size_t count) {
    if (!isWriteProtected_) payload_.AppendZeros(count);
}

// Marks the times as valid as well; SetTimesValid can take that back without erasing them. Index
// time and the neighbours' times are left alone.
void AVFrame::SetTimes(int64_t pts, int64_t cts, int64_t duration) {
    place_.pts = pts;
    place_.cts = cts;
    place_.duration = duration;
    place_.hasTimes = true;
}

TCounted<AVFrame> AVFrameFactory::CreateFrame(AVFrameType type, size_t capacity) {
    TCounted<AVFrame> frame = MakeFrame(type);
    // An unknown type has given null by now, and the caller gets that null back.
    if (frame) frame->ReservePayload(capacity);
    return frame;
}

}  // namespace av
