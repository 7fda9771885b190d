/*
 * Encodes pictures with the platform's H.264 encoder. Start translates the plan into the encoder's
 * settings, Encode copies each picture into a planar 4:2:0 frame of its own, and Collect passes on
 * whatever packets come back. Packets may come later than their pictures, so Finish has to fetch
 * the rest.
 */
#include "Lib/AV/codecs/encoders/CICMH264Encoder.h"

#include "Lib/AV/codecs/library/PlatformDecoder.h"
#include "core/Errors.h"
#include "core/MediaTime.h"

#include <cmath>

namespace av {
namespace {

/// video_format of the VUI: PAL, NTSC or unspecified.
int GetVideoFormat(double frameRate) {
    // Rounding puts NTSC's fractional rates with the whole ones: 23.976 counts as 24 and 29.97 as
    // 30, while 15 stays unspecified.
    const long rate = std::lround(frameRate);
    return rate == 25 || rate == 50 ? 1 : rate == 24 || rate == 30 || rate == 60 ? 2 : 5;
}

}  // namespace

OSStatus CICMH264Encoder::Start(const CodecDescription& description, const EncoderPlan& plan) {
    const int32_t bitRate = description.encoder.averageBitRate;
    const uint8_t colorSystem =
        description.width <= 720 && description.height <= 576 ? 6 : 1;  // BT.601, BT.709
    encoder_ = platform::OpenH264Encoder({
        .width = description.width,
        .height = description.height,
        .frameRate = {plan.frameRateFraction.numerator, plan.frameRateFraction.denominator},
        .pixelAspect = {plan.aspect.sar_width, plan.aspect.sar_height},
        .bitRate = bitRate,
        .profile = plan.isSmall ? platform::H264Profile::Baseline : platform::H264Profile::Main,
        .level = !plan.isSmall        ? 31
                 : bitRate <= 1500000 ? 22
                                      : 30,
        .keyFrameInterval = plan.keyFrameInterval,
        .bFrames = plan.bFrames,
        .isOpenGOP = plan.hasSingleIDR,
        .videoFormat = GetVideoFormat(plan.frameRate),
        .color = {.primaries = colorSystem, .transfer = 1, .matrix = colorSystem},
    });
    // Stays fractional, since not every rate gives whole ticks: 29.97 has 3003 per frame, but
    // 23.976 has 3753.75.
    ticksPerFrame_ = kTicksPerSecond / plan.frameRate;
    return encoder_ ? noErr : kErrBadParameter;
}

// Does nothing when Start found no encoder.
void CICMH264Encoder::Encode(const CodecPicturePlanes& picture) {
    if (!encoder_) return;
    const int32_t width = context_.description.width, height = context_.description.height;
    platform::VideoFrame frame =
        platform::VideoFrame::Allocate(platform::PixelFormat::YUV420P, width, height);
    if (!frame) ThrowLException(kErrNoMemory);
    const PicturePlanes planes = GetPlanes420(frame);
    if (IsInputPacked())
        Convert2vuyToPlanar420(picture.y, planes, width, height, picture.yRowBytes);
    else
        CopyPlanar420(picture, planes, width, height);
    // Counts frames, not ticks; Collect does the conversion.
    frame.pts = frameCount_++;
    Collect(encoder_->Encode(frame));
}

void CICMH264Encoder::Finish() {
    if (encoder_) Collect(encoder_->Finish());
}

void CICMH264Encoder::Collect(const std::vector<platform::Packet>& packets) {
    for (const platform::Packet& packet : packets) {
        // The product is rounded, not the frame's length, so errors don't add up: at 23.976, frame
        // 4 lands on 15015 exactly.
        AddOutput({{packet.Data().begin(), packet.Data().end()},
                   packet.key,
                   std::llround(double(packet.pts) * ticksPerFrame_),
                   std::llround(double(packet.dts) * ticksPerFrame_)});
    }
}

}  // namespace av
