// A video decoder of the platform as the back-ends want it: one access unit in, at most one picture out, and
// a drain after which decoding may go on.
#pragma once

#include "Lib/AV/codecs/VideoBackEnd.h"
#include "platform/codecs/Decoders.h"
#include "platform/codecs/Scaler.h"
#include "platform/codecs/VideoFilter.h"

#include <deque>

namespace av {

class PlanarConverter {
public:
    /// As planar 4:2:0, valid until another frame has been converted. The input's number is the frame's PTS.
    std::optional<DecodedPicture> Convert(platform::VideoFrame frame);

private:
    platform::Scaler scaler_{platform::ScaleQuality::Fast};
    platform::ToneMapper toneMapper_;
    platform::VideoFrame converted_;
};

class PlatformDecoder {
public:
    explicit PlatformDecoder(std::unique_ptr<platform::VideoDecoder> decoder)
        : decoder_(std::move(decoder)) {}

    /// False when the decoder refused the unit.
    bool Send(std::span<const uint8_t> accessUnit, int64_t number);
    /// Makes every picture that is still inside available.
    void Drain();
    /// For a stream that needs another decoder from here on. The pictures of the old one come first.
    void Replace(std::unique_ptr<platform::VideoDecoder> decoder);
    /// The next picture as planar 4:2:0, valid until another one is taken.
    std::optional<DecodedPicture> TakePicture();

private:
    bool SendPacket(const platform::Packet& packet);
    void Collect();
    void Resume();

    std::unique_ptr<platform::VideoDecoder> decoder_;
    PlanarConverter converter_;
    std::deque<platform::VideoFrame> frames_;
    std::deque<platform::Packet>
        history_;  // since the last key frame: a drained decoder forgets its references
    bool isDrained_ = false;
    int64_t lastInput_ = kUnknownInput, lastDrainedInput_ = kUnknownInput;
};

inline PicturePlanes GetPlanes420(const platform::VideoFrame& frame) {
    return {frame.planes[0],   frame.planes[1],   frame.planes[2],
            frame.rowBytes[0], frame.rowBytes[1], frame.rowBytes[2]};
}

/// Decodes single-sliced streams of great size on several threads, at the price of a few pictures' delay.
platform::VideoDecoderOptions ChooseDecoderOptions(const CodecDescription& description);

}  // namespace av
