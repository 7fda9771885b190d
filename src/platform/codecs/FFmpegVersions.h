// What FFmpeg's versions call differently: the program is built with 5.1 and with later ones. Only platform/
// and encoder/ include this.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/frame.h>
}

#include <cstdint>
#include <span>

namespace platform {

#if LIBAVUTIL_VERSION_INT < AV_VERSION_INT(57, 30, 100)
inline int64_t GetDuration(const AVFrame& frame) {
    return frame.pkt_duration;
}
inline void SetDuration(AVFrame& frame, int64_t duration) {
    frame.pkt_duration = duration;
}
#else
inline int64_t GetDuration(const AVFrame& frame) {
    return frame.duration;
}
inline void SetDuration(AVFrame& frame, int64_t duration) {
    frame.duration = duration;
}
#endif

#if LIBAVUTIL_VERSION_INT < AV_VERSION_INT(58, 7, 100)
inline bool IsKeyFrame(const AVFrame& frame) {
    return frame.key_frame;
}
inline bool IsInterlaced(const AVFrame& frame) {
    return frame.interlaced_frame;
}
inline bool IsTopFieldFirst(const AVFrame& frame) {
    return frame.top_field_first;
}
inline void SetFields(AVFrame& frame, bool interlaced, bool topFieldFirst) {
    frame.interlaced_frame = interlaced;
    frame.top_field_first = topFieldFirst;
}
#else
inline bool IsKeyFrame(const AVFrame& frame) {
    return frame.flags & AV_FRAME_FLAG_KEY;
}
inline bool IsInterlaced(const AVFrame& frame) {
    return frame.flags & AV_FRAME_FLAG_INTERLACED;
}
inline bool IsTopFieldFirst(const AVFrame& frame) {
    return frame.flags & AV_FRAME_FLAG_TOP_FIELD_FIRST;
}
inline void SetFields(AVFrame& frame, bool interlaced, bool topFieldFirst) {
    frame.flags &= ~(AV_FRAME_FLAG_INTERLACED | AV_FRAME_FLAG_TOP_FIELD_FIRST);
    if (interlaced) frame.flags |= AV_FRAME_FLAG_INTERLACED;
    if (topFieldFirst) frame.flags |= AV_FRAME_FLAG_TOP_FIELD_FIRST;
}
#endif

/// Called before a packet is sent: the frame that is decoded from it comes out with its number.
#if LIBAVCODEC_VERSION_INT < AV_VERSION_INT(59, 63, 100)
inline void NumberPacket(AVCodecContext& decoder, AVPacket&, int64_t number) {
    decoder.reordered_opaque = number;
}
inline int64_t GetPacketNumber(const AVFrame& frame) {
    return frame.reordered_opaque;
}
#else
inline void NumberPacket(AVCodecContext& decoder, AVPacket& packet, int64_t number) {
    decoder.flags |= AV_CODEC_FLAG_COPY_OPAQUE;
    packet.opaque = reinterpret_cast<void*>(intptr_t(number));
}
inline int64_t GetPacketNumber(const AVFrame& frame) {
    return reinterpret_cast<intptr_t>(frame.opaque);
}
#endif

/// What a container says of a stream; empty when it doesn't.
inline std::span<const uint8_t> GetSideData(const AVStream& stream, AVPacketSideDataType type) {
#if LIBAVCODEC_VERSION_INT < AV_VERSION_INT(60, 30, 100)
    size_t size = 0;
    const uint8_t* const data = av_stream_get_side_data(&stream, type, &size);
    return {data, data ? size : 0};
#else
    const AVCodecParameters& codec = *stream.codecpar;
    const AVPacketSideData* const found =
        av_packet_side_data_get(codec.coded_side_data, codec.nb_coded_side_data, type);
    return found ? std::span<const uint8_t>(found->data, found->size) : std::span<const uint8_t>();
#endif
}

/// Asked for units behind their lengths, x264's headers come either as such units or, as newer versions have
/// it, as the record that an MP4 file holds.
inline bool IsMP4Configuration(std::span<const uint8_t> h264Headers) {
    return !h264Headers.empty() && h264Headers[0] == 1;  // no unit has a length that begins so
}

}  // namespace platform
