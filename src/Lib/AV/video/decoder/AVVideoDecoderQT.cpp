#include "Lib/AV/video/decoder/AVVideoDecoderQT.h"

#include "Lib/AV/codecs/DecompressorVersions.h"
#include "Lib/AV/core/host/AVHostInterfaces.h"

namespace av {
namespace {

Component FindDecompressor(OSType codec) {
    return FindNextComponent(nullptr, {FourCC("imdc"), codec});
}

}  // namespace

bool AVVideoDecoderQT::Open(const AVFrameVideo& frame) {
    isAvailable_ = isAvailable_ && IsWithinLimits(frame);
    if (!isAvailable_) return false;
    platform::CodecParameters parameters;
    parameters.kind = platform::StreamKind::Video;
    parameters.codec = component_->codec;
    parameters.width = frame.GetGeometry().width;
    parameters.height = frame.GetGeometry().height;
    parameters.extradata = GetCodecData();
    const platform::VideoDecoderOptions options = {.lowDelay = true};
    decoder_ = component_->openVideoDecoder ? component_->openVideoDecoder(parameters, options)
                                            : platform::OpenVideoDecoder(parameters, options);
    if (!decoder_) ThrowLException(kErrNoVideoDecoder);
    return true;
}

void AVVideoDecoderQT::DecodeInput(const AVFrameVideo& frame, int64_t input, DecoderAdapterBuffer& buffer) {
    platform::Packet packet(frame.GetPayload());
    packet.pts = input;
    if (decoder_->Send(packet) == platform::DecodeResult::NeedsOutput) {
        DeliverReadyPictures(buffer);
        decoder_->Send(packet);
    }
    DeliverReadyPictures(buffer);
}

void AVVideoDecoderQT::DecodeHeldPictures(DecoderAdapterBuffer& buffer) {
    decoder_->Finish();
    DeliverReadyPictures(buffer);
}

void AVVideoDecoderQT::DeliverReadyPictures(DecoderAdapterBuffer& buffer) {
    using platform::PixelFormat;
    for (platform::VideoFrame frame; decoder_->Receive(frame) == platform::DecodeResult::Done;) {
        if (frame.format != PixelFormat::YUV420P)
            frame = scaler_.Convert(frame, PixelFormat::YUV420P, frame.width, frame.height);
        if (!frame) continue;
        const ConstPicturePlanes planes = {frame.planes[0],   frame.planes[1],   frame.planes[2],
                                           frame.rowBytes[0], frame.rowBytes[1], frame.rowBytes[2]};
        Deliver({planes, frame.width, frame.height, std::max(frame.pts, kUnknownInput)}, buffer);
    }
}

AVQuickTimeDecoderAdapter::AVQuickTimeDecoderAdapter(AVErrorInterface* errors)
    : AVVideoDecoderQT(FourCC("M4QT"), FindDivXDecompressor()) {
    if (IsAvailable() || !errors) return;
    if (GetDivXDecoderVersion() == 0)
        errors->ReportDecoderMissing();
    else if (GetDivXDecoderVersion() < kMinDivXVersion)
        errors->ReportDecoderOutdated();
}

AVH264DecoderQT::AVH264DecoderQT() : AVVideoDecoderQT(FourCC("H2QT"), FindDecompressor(FourCC("avc1"))) {}

bool AVH264DecoderQT::IsWithinLimits(const AVFrameVideo& frame) const {
    const bool isHD = frame.GetGeometry().width > 720 || frame.GetGeometry().height > 576;
    return (!frame.GetCodingInfo().isHighProfile || IsQuickTimeH264HighProfileAllowed()) &&
           (!isHD || IsQuickTimeH264HDAllowed());
}

AVVC1DecoderQT::AVVC1DecoderQT() : AVVideoDecoderQT(FourCC("V1QT"), FindDecompressor(FourCC("WVC1"))) {}

AVH263DecoderQT::AVH263DecoderQT() : AVVideoDecoderQT(FourCC("H3QT"), FindDecompressor(FourCC("h263"))) {}

}  // namespace av
