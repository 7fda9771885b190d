// A stand-in for the vendor's H.264 encoder library, which really encodes.
#include "Lib/AV/codecs/encoders/VendorEncoderInterface.h"
#include "media/PictureConversion.h"
#include "platform/codecs/Encoders.h"

#include <algorithm>

using namespace av;

struct av::VendorEncoder {
    VendorEncoderSettings settings;
    std::unique_ptr<platform::Encoder> encoder;
    VendorStream* stream = nullptr;
    int64_t frames = 0;

    std::unique_ptr<platform::Encoder> Open() const {
        return platform::OpenH264Encoder({
            .width = settings.width,
            .height = settings.height,
            .frameRate = {settings.frameRateNumerator, settings.frameRateDenominator},
            .pixelAspect = {settings.sarWidth, settings.sarHeight},
            .bitRate = settings.bitRate,
            .peakBitRate = settings.peakBitRate,
            .bufferBits = settings.bufferSize * 8,
            .profile = settings.isMainProfile ? platform::H264Profile::Main : platform::H264Profile::Baseline,
            .level = settings.level,
            .keyFrameInterval = settings.keyFrameInterval,
            .bFrames = settings.bFrames,
            .isOpenGOP = settings.idrInterval > settings.keyFrameInterval,
            .fieldCoding = settings.interlacing ? platform::FieldCoding::TopFieldFirst
                                                : platform::FieldCoding::Progressive,
            .color = {},
        });
    }

    /// In halves, by both ways that the stream offers; they pass for two fields where those are wanted.
    void Write(const std::vector<platform::Packet>& packets) const {
        constexpr int64_t kFirstTime = 1'000'000;
        for (const platform::Packet& packet : packets) {
            const auto ticks = [&](int64_t frame) {
                return kFirstTime + int64_t(double(frame) * 90000 / settings.frameRate + 0.5);
            };
            VendorUnitInfo info = {packet.key ? 1 : 2, ticks(packet.pts), ticks(packet.dts)};
            const auto half = uint32_t(packet.Size() / 2), rest = uint32_t(packet.Size()) - half;
            std::ranges::copy(packet.Data().first(half), stream->request(stream, half));
            stream->confirm(stream, half);
            if (settings.interlacing == VendorEncoderSettings::kFieldPictures)
                stream->information(stream, 0, kVendorUnitTypeAndTimes, &info, sizeof info);
            stream->feed(stream, &packet.Data()[half], rest);
            stream->information(stream, 0, kVendorUnitType, &info, sizeof info);
            stream->information(stream, 0, kVendorUnitTimes, &info, sizeof info);
        }
    }
};

extern "C" {

void h264OutVideoDefaults(VendorEncoderSettings* settings, int32_t, int32_t) {
    settings->countsBufferInBytes = 1;
}
int32_t h264OutVideoChkSettings(VendorLookup, VendorEncoderSettings*, uint32_t, void*) {
    return 0;
}
VendorEncoder* h264OutVideoNew(VendorLookup, const VendorEncoderSettings* settings, int32_t, int32_t, int32_t,
                               int32_t) {
    if (settings->bitRate <= 0) return reinterpret_cast<VendorEncoder*>(-1);
    return std::make_unique<VendorEncoder>(*settings).release();
}
int32_t h264OutVideoInit(VendorEncoder* encoder, VendorStream* stream, uint32_t, const uint8_t*) {
    encoder->stream = stream;
    encoder->encoder = encoder->Open();
    return encoder->encoder ? 0 : 1;
}
int32_t h264OutVideoGetParSets(VendorEncoder* encoder, uint8_t* bytes, int32_t* length) {
    // What stands before the SEI of a first frame.
    const auto other = encoder->Open();
    platform::VideoFrame frame = platform::VideoFrame::Allocate(
        platform::PixelFormat::YUV420P, encoder->settings.width, encoder->settings.height);
    frame.pts = 0;
    std::vector<platform::Packet> packets = other->Encode(frame);
    if (packets.empty()) packets = other->Finish();
    constexpr uint8_t kSEI[] = {0, 0, 1, 6};
    const std::span<const uint8_t> first = packets.at(0).Data();
    *length = int32_t(std::copy(first.begin(), std::ranges::search(first, kSEI).begin(), bytes) - bytes);
    return 0;
}
int32_t h264OutVideoPutFrameV(VendorEncoder* encoder, const uint8_t* const planes[3],
                              const int32_t rowBytes[3], OSType layout) {
    platform::VideoFrame frame = platform::VideoFrame::Allocate(
        platform::PixelFormat::YUV420P, encoder->settings.width, encoder->settings.height);
    const PicturePlanes to = {frame.planes[0],   frame.planes[1],   frame.planes[2],
                              frame.rowBytes[0], frame.rowBytes[1], frame.rowBytes[2]};
    if (layout == FourCC("UYVY"))
        Convert2vuyToPlanar420(planes[0], to, frame.width, frame.height, rowBytes[0]);
    else
        CopyPlanar420({planes[0], planes[1], planes[2], rowBytes[0], rowBytes[1], rowBytes[2]}, to,
                      frame.width, frame.height);
    frame.pts = encoder->frames++;
    encoder->Write(encoder->encoder->Encode(frame));
    return 0;
}
int32_t h264OutVideoFlush(VendorEncoder* encoder) {
    encoder->Write(encoder->encoder->Finish());
    return 0;
}
int32_t h264OutVideoDone(VendorEncoder* encoder, int32_t) {
    encoder->encoder.reset();
    return 0;
}
void h264OutVideoFree(VendorEncoder* encoder) {
    const std::unique_ptr<VendorEncoder> freed(encoder);
}

// Only looked up.
void h264OutVideoPerformance() {}
void h264OutVideoPutFrame() {}
void h264OutVideoGetMaxBitrate() {}
void h264OutVideoUpdateSettings() {}
void h264OutVideoGetVBVState() {}
}
