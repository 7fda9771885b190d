// The way from our packets and frames to FFmpeg's. Only platform/ and encoder/ include this.
#pragma once

#include "platform/codecs/FFmpegVersions.h"
#include "platform/codecs/Frames.h"
#include "platform/codecs/Packet.h"

#include <cstring>
#include <type_traits>

namespace platform {

struct NativeFrame {
    AVFrame* frame;
    NativeFrame() : frame(av_frame_alloc()) {}
    ~NativeFrame() { av_frame_free(&frame); }
    NativeFrame(const NativeFrame&) = delete;
};

struct NativePacket {
    AVPacket* packet;
    NativePacket() : packet(av_packet_alloc()) {}
    ~NativePacket() { av_packet_free(&packet); }
    NativePacket(const NativePacket&) = delete;

    static Packet Share(std::shared_ptr<NativePacket> packet);
    /// Fills an empty AVPacket with a reference to the same bytes; false without memory.
    static bool Reference(const Packet& packet, AVPacket* out);
};

/// The frame itself; null for an empty one. It is shared: take an av_frame_ref before changing a field.
inline AVFrame* GetAVFrame(const VideoFrame& frame) {
    return frame.native ? frame.native->frame : nullptr;
}
inline AVFrame* GetAVFrame(const AudioFrame& frame) {
    return frame.native ? frame.native->frame : nullptr;
}
/// Our records over a frame that is no longer changed.
VideoFrame MakeVideoFrame(std::shared_ptr<NativeFrame> frame);
AudioFrame MakeAudioFrame(std::shared_ptr<NativeFrame> frame);

AVPixelFormat ToAVPixelFormat(PixelFormat format);
PixelFormat FromAVPixelFormat(int format);
AVSampleFormat ToAVSampleFormat(SampleFormat format, bool planar);
AVChannelLayout ToAVChannelLayout(uint64_t mask, int channels);

/// A header of a few bytes can ask for gigabytes.
inline constexpr int64_t kMaxPicturePixels = 8192 * 8192;

/// Our parameters in FFmpeg's record, which the caller frees; null for an unknown coding.
AVCodecParameters* ToAVCodecParameters(const CodecParameters& parameters);
/// For a decoder of that kind, which is still to be opened; null and a status when there is none.
AVCodecContext* AllocateDecoder(const CodecParameters& parameters, AVMediaType type, int32_t& status);
CodecParameters FromAVCodecParameters(const AVCodecParameters& parameters);

inline AVRational ToAVRational(Rational value) {
    return {value.numerator, value.denominator};
}
inline Rational FromAVRational(AVRational value) {
    return {value.num, value.den};
}
static_assert(AV_NOPTS_VALUE == kNoTime);  // so times pass through as they are

/// Decoders store the stream's code as it is, also one that the enumeration can't hold; that is
/// "unspecified".
template <class Enum>
uint8_t ReadColorCode(const Enum& field, Enum count) {
    std::underlying_type_t<Enum> code;
    std::memcpy(&code, &field, sizeof code);
    return code < count ? uint8_t(code) : 2;
}

}  // namespace platform
