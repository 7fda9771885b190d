/*
 * Feeds coded frames to a platform decoder opened for a registered component and passes its
 * pictures on in one of three pixel formats. Open checks the limits and describes the stream,
 * DecodeInput sends packets, and DecodeHeldPictures flushes at the end; both of these collect
 * output through DeliverReadyPictures. The subclasses choose the component and adapt limits,
 * stream description or packet data to their codec.
 */
#include "Lib/AV/video/decoder/AVVideoDecoderQT.h"

#include "Lib/AV/codecs/DecompressorVersions.h"
#include "Lib/AV/codecs/library/VC1Decoders.h"
#include "Lib/AV/core/host/AVHostInterfaces.h"
#include "core/Errors.h"

namespace av {
namespace {

Component FindDecompressor(OSType codec) {
    return FindNextComponent(nullptr, {FourCC("imdc"), codec});
}

}  // namespace

// Reads component_ without a test, which relies on Open: a null component leaves isAvailable_
// false, and then this isn't called.
std::optional<platform::CodecParameters> AVVideoDecoderQT::MakeImageDescription(const AVFrameVideo& frame) {
    platform::CodecParameters parameters;
    parameters.kind = platform::StreamKind::Video;
    parameters.codec = component_->codec;
    parameters.width = frame.GetGeometry().width;
    parameters.height = frame.GetGeometry().height;
    return parameters;
}

bool AVVideoDecoderQT::Open(const AVFrameVideo& frame) {
    // Once false it stays false, so a single frame beyond the limits rules the adapter out.
    isAvailable_ = isAvailable_ && IsWithinLimits(frame);
    const auto parameters = isAvailable_ ? MakeImageDescription(frame) : std::nullopt;
    // Also reached when the description isn't complete yet. isAvailable_ is then still true, so a
    // later frame can succeed.
    if (!parameters) return false;
    // Not with low delay: MPEG-4 and VC-1 would then come in coded order.
    const platform::VideoDecoderOptions options = ChooseDecoderOptions(
        {.width = parameters->width, .height = parameters->height, .frameRate = float(frame.GetFrameRate())});
    // A component's own opener takes precedence over the platform's general one.
    decoder_ = component_->openVideoDecoder ? component_->openVideoDecoder(*parameters, options)
                                            : platform::OpenVideoDecoder(*parameters, options);
    if (!decoder_) ThrowLException(kErrNoVideoDecoder);
    return true;
}

void AVVideoDecoderQT::DecodeInput(const AVFrameVideo& frame, int64_t input, DecoderAdapterBuffer& buffer) {
    platform::Packet packet(ConvertData(frame.GetPayload()));
    // Carries the number of the input, not a time. The decoder returns it with the picture, which
    // ties the two together even when pictures come out in another order.
    packet.pts = input;
    // The decoder has not taken the packet as its output is full, so pictures are fetched and the
    // same packet is sent again.
    if (decoder_->Send(packet) == platform::DecodeResult::NeedsOutput) {
        DeliverReadyPictures(buffer);
        decoder_->Send(packet);
    }
    DeliverReadyPictures(buffer);
}

void AVVideoDecoderQT::DecodeHeldPictures(DecoderAdapterBuffer& buffer) {
    // Tells the decoder that no more input comes, which makes it give up the pictures it kept back
    // for reordering.
    decoder_->Finish();
    DeliverReadyPictures(buffer);
}

void AVVideoDecoderQT::DeliverReadyPictures(DecoderAdapterBuffer& buffer) {
    using platform::PixelFormat;
    for (platform::VideoFrame frame; decoder_->Receive(frame) == platform::DecodeResult::Done;) {
        // Planar 4:2:0 and YUYV pass as they are. Any other format is labelled 2vuy, and the step
        // below converts it unless it is UYVY already.
        const OSType format = frame.format == PixelFormat::YUV420P ? kPicturePlanar420
                              : frame.format == PixelFormat::YUYV  ? kPictureYuvs
                                                                   : kPicture2vuy;
        if (format == kPicture2vuy && frame.format != PixelFormat::UYVY)
            frame = scaler_.Convert(frame, PixelFormat::UYVY, frame.width, frame.height);
        // A failed conversion costs only this picture; the loop goes on to the next.
        if (!frame) continue;
        // A pts below kUnknownInput, as for a picture without one, is raised to that value.
        Deliver({GetPlanes420(frame), frame.width, frame.height, std::max(frame.pts, kUnknownInput), format},
                buffer);
    }
}

AVQuickTimeDecoderAdapter::AVQuickTimeDecoderAdapter(AVErrorInterface* errors)
    : AVVideoDecoderQT(FourCC("M4QT"), FindDivXDecompressor()) {
    // Reports only when no usable component was found: version 0 means missing, one below the
    // minimum means outdated, and a newer one gives no report.
    if (IsAvailable() || !errors) return;
    if (GetDivXDecoderVersion() == 0)
        errors->ReportDecoderMissing();
    else if (GetDivXDecoderVersion() < kMinDivXVersion)
        errors->ReportDecoderOutdated();
}

AVH264DecoderQT::AVH264DecoderQT() : AVVideoDecoderQT(FourCC("H2QT"), FindDecompressor(FourCC("avc1"))) {}

bool AVH264DecoderQT::IsWithinLimits(const AVFrameVideo& frame) const {
    // Either side is enough: 720 by 576 is not HD, 1280 by 720 is, and so is 640 by 580.
    const bool isHD = frame.GetGeometry().width > 720 || frame.GetGeometry().height > 576;
    return (!frame.GetCodingInfo().isHighProfile || IsQuickTimeH264HighProfileAllowed()) &&
           (!isHD || IsQuickTimeH264HDAllowed());
}

AVVC1DecoderQT::AVVC1DecoderQT() : AVVideoDecoderQT(FourCC("V1QT"), FindVC1Decompressor()) {}

std::optional<platform::CodecParameters> AVVC1DecoderQT::MakeImageDescription(const AVFrameVideo&) {
    // Open calls this before any packet is decoded, so stream_ has been through the header reader
    // when ConvertData uses it.
    return ReadVC1Headers(GetCodecData(), stream_);
}

std::span<const uint8_t> AVVC1DecoderQT::ConvertData(std::span<const uint8_t> data) const {
    return GetVC1Packet(data, stream_);
}

AVH263DecoderQT::AVH263DecoderQT() : AVVideoDecoderQT(FourCC("H3QT"), FindDecompressor(FourCC("h263"))) {}

}  // namespace av
