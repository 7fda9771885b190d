// Decoded pictures and audio as plain bytes, as `ffmpeg -f rawvideo` and `-f f32le` write them.
#pragma once

#include "platform/codecs/Decoders.h"
#include "support/Tools.h"

#include <algorithm>

/// The bytes of a picture without the rows' padding. Layouts that ffmpeg names yuv420p, yuv422p, yuv444p,
/// nv12 or of one plane.
inline void AppendPicture(std::vector<uint8_t>& out, const platform::VideoFrame& frame) {
    using enum platform::PixelFormat;
    struct Plane {
        int bytesPerRow, rows;
    };
    const int w = frame.width, h = frame.height, halfW = (w + 1) / 2, halfH = (h + 1) / 2;
    std::vector<Plane> planes;
    switch (frame.format) {
        case YUV420P:
            planes = {{w, h}, {halfW, halfH}, {halfW, halfH}};
            break;
        case YUV422P:
            planes = {{w, h}, {halfW, h}, {halfW, h}};
            break;
        case YUV444P:
            planes = {{w, h}, {w, h}, {w, h}};
            break;
        case NV12:
            planes = {{w, h}, {halfW * 2, halfH}};
            break;
        case UYVY:
        case YUYV:
            planes = {{halfW * 4, h}};
            break;
        case RGB24:
            planes = {{w * 3, h}};
            break;
        case Gray8:
            planes = {{w, h}};
            break;
        case None:
        case Other:
            ADD_FAILURE() << "no plain layout";
            return;
        default:
            planes = {{w * 4, h}};
            break;
    }
    for (size_t plane = 0; plane < planes.size(); plane++) {
        for (int y = 0; y < planes[plane].rows; y++) {
            const uint8_t* row = frame.planes[plane] + ptrdiff_t(y) * frame.rowBytes[plane];
            out.insert(out.end(), row, row + planes[plane].bytesPerRow);
        }
    }
}

/// Samples side by side for all channels.
inline void AppendAudio(std::vector<uint8_t>& out, const platform::AudioFrame& frame) {
    const size_t size = size_t(platform::BytesPerSample(frame.format));
    if (!frame.planar) {
        out.insert(out.end(), frame.Plane(), frame.Plane() + size * size_t(frame.samples * frame.channels));
        return;
    }
    for (int sample = 0; sample < frame.samples; sample++) {
        for (int channel = 0; channel < frame.channels; channel++) {
            const uint8_t* bytes = frame.Plane(channel) + size * size_t(sample);
            out.insert(out.end(), bytes, bytes + size);
        }
    }
}

/// What ffmpeg writes to its standard output.
inline std::vector<uint8_t> FFmpegBytes(const std::string& arguments) {
    const std::string output = RunCommand("ffmpeg -v error -nostdin " + arguments + " -");
    return {output.begin(), output.end()};
}

/// The difference of two byte rows in a form that a failed test can print.
inline ::testing::AssertionResult SameBytes(const std::vector<uint8_t>& ours,
                                            const std::vector<uint8_t>& theirs) {
    if (ours == theirs) return ::testing::AssertionSuccess();
    size_t at = size_t(std::ranges::mismatch(ours, theirs).in1 - ours.begin());
    return ::testing::AssertionFailure()
           << ours.size() << " bytes against " << theirs.size() << ", different from " << at << " on";
}
