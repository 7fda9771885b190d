// Decoded pictures and audio. Copies share the memory, which goes back to the decoder's pool with the last
// one.
#pragma once

#include "platform/codecs/CodecParameters.h"

#include <memory>

namespace platform {

struct NativeFrame;  // see FFmpegFrame.h, for platform/ and encoder/ only

/// Layouts that the program itself reads or writes. Decoders deliver others too; Scaler converts them all.
enum class PixelFormat {
    None,
    Other,
    YUV420P,  // three planes: Y, Cb, Cr
    YUV422P,
    YUV444P,
    NV12,
    UYVY,  // packed 4:2:2: Cb Y Cr Y, '2vuy'
    YUYV,
    XRGB,  // 32 bits in memory order; X is ignored
    ARGB,  // straight alpha
    BGRX,  // what platform/graphics draws on
    BGRA,
    RGB24,
    Gray8,
};

struct VideoFrame {
    PixelFormat format = PixelFormat::None;
    int width = 0, height = 0;
    uint8_t* planes[4] = {};  // only the one who made the frame writes
    int rowBytes[4] = {};     // may be negative
    int64_t pts = kNoTime;    // of its packet; when that had none, estimated
    int64_t duration = 0;
    int64_t position = -1;  // of its packet
    Rational pixelAspect;   // width over height of a pixel; 0 unknown
    ColorDescription color;
    bool key = false;
    char pictureType = 0;  // 'I', 'P', 'B'
    bool interlaced = false, topFieldFirst = false;
    int repeatFields = 0;  // half frames by which it is shown longer
    bool damaged = false;
    std::shared_ptr<NativeFrame> native;

    explicit operator bool() const { return native != nullptr; }
    /// Own memory for a picture; rows aligned for fast code. Empty when there is no memory.
    static VideoFrame Allocate(PixelFormat format, int width, int height);
    /// A frame of one plane over the caller's memory, which it holds.
    static VideoFrame Share(PixelFormat format, int width, int height, std::shared_ptr<uint8_t[]> pixels,
                            int rowBytes);
    /// The color description's; where that names none, BT.709 above 576 rows and else BT.601.
    int GetMatrix() const {
        return color.matrix != 2 && color.matrix != 0 ? color.matrix : height > 576 ? 1 : 5;
    }
};

enum class SampleFormat { None, U8, S16, S32, S64, F32, F64 };
int BytesPerSample(SampleFormat format);

struct AudioFrame {
    SampleFormat format = SampleFormat::None;
    bool planar = false;  // a plane for each channel, else one plane with the channels side by side
    int sampleRate = 0, channels = 0;
    uint64_t channelLayout = 0;  // bit mask in WAVE order; 0 unknown
    int samples = 0;             // of each channel
    int64_t pts = kNoTime;
    std::shared_ptr<NativeFrame> native;

    explicit operator bool() const { return native != nullptr; }
    uint8_t* Plane(int index = 0) const;
    static AudioFrame Allocate(SampleFormat format, bool planar, int sampleRate, int channels, int samples,
                               uint64_t channelLayout = 0);
};

}  // namespace platform
