// The way from our frames and packets to FFmpeg's. Only platform/ and encoder/ include this.
#pragma once

#include "platform/codecs/Frames.h"
#include "platform/codecs/Packet.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/frame.h>
}

namespace platform {

struct NativeFrame {
    AVFrame* frame;
    NativeFrame() : frame(av_frame_alloc()) {}
    ~NativeFrame() { av_frame_free(&frame); }
    NativeFrame(const NativeFrame&) = delete;
};

/// The frame itself, never null for a frame that holds something. It is shared: take an av_frame_ref before
/// changing a field.
inline AVFrame* GetAVFrame(const VideoFrame& frame) {
    return frame.native ? frame.native->frame : nullptr;
}
inline AVFrame* GetAVFrame(const AudioFrame& frame) {
    return frame.native ? frame.native->frame : nullptr;
}
/// Our record over a frame, which it takes over by reference.
VideoFrame MakeVideoFrame(const AVFrame* frame);
AudioFrame MakeAudioFrame(const AVFrame* frame);

AVPixelFormat ToAVPixelFormat(PixelFormat format);
PixelFormat FromAVPixelFormat(int format);
AVSampleFormat ToAVSampleFormat(SampleFormat format, bool planar);

}  // namespace platform
