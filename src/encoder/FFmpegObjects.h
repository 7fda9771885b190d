// FFmpeg's objects with owners.
#pragma once

#include "core/Errors.h"
#include "platform/codecs/FFmpegFrame.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/frame.h>
}

#include <memory>

template <auto Free>
struct FFmpegDeleter {
    template <class T>
    void operator()(T* object) const {
        Free(&object);
    }
};

using FramePtr = std::unique_ptr<AVFrame, FFmpegDeleter<av_frame_free>>;
using PacketPtr = std::unique_ptr<AVPacket, FFmpegDeleter<av_packet_free>>;
using CodecPtr = std::unique_ptr<AVCodecContext, FFmpegDeleter<avcodec_free_context>>;

/// Throws for a negative answer.
inline int CheckFFmpeg(int result) {
    if (result >= 0) return result;
    // x264 has no other word for a lack of memory, and EAGAIN is one of threads.
    const bool lacksMemory =
        result == AVERROR(ENOMEM) || result == AVERROR(EAGAIN) || result == AVERROR_EXTERNAL;
    ThrowLException(lacksMemory ? kErrNoMemory : kErrBadParameter);
}

template <class T>
T CheckMemory(T object) {
    if (!object) ThrowLException(kErrNoMemory);
    return object;
}

/// Our record over a frame; both share the picture's memory.
inline platform::VideoFrame ShareFrame(const AVFrame& frame) {
    auto native = std::make_shared<platform::NativeFrame>();
    CheckFFmpeg(av_frame_ref(CheckMemory(native->frame), &frame));
    return platform::MakeVideoFrame(std::move(native));
}
