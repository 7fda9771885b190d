/*
 * Runs frames through a codec instance, using the back-end asked for or the library's own in its
 * place. The base class calls Open with the first frame, then passes payloads, and later asks for
 * the held pictures; the last two share Process, which hands on at most one picture per call.
 * Opening and delivery are virtual, so a subclass can switch decoders or renumber pictures.
 */
#include "Lib/AV/video/decoder/AVFFMPEGDecoderAdapter.h"

#include "core/Errors.h"

#include <algorithm>

namespace av {
namespace {

CodecBackEndID GetEffectiveID(CodecBackEndID id) {
    // Keeps the first two characters, which name the coding, and replaces the last two: 'M2DX'
    // becomes 'M2FF'.
    return IsCodecBackEndAvailable(id) ? id : (id & 0xFFFF0000) | (FourCC("  FF") & 0xFFFF);
}

OSType GetCodecKind(AVFrameType type) {
    switch (type) {
        case kFrameMPEG12:
            return kCodecMPEG2Video;
        case kFrameH264:
            return kCodecH264;
        case kFrameH263:
            return kCodecH263;
        case kFrameWMV:
            return kCodecVC1;
        default:
            return kCodecMPEG4Video;
    }
}

}  // namespace

AVFFMPEGDecoderAdapter::AVFFMPEGDecoderAdapter(CodecBackEndID id)
    : AV3rdPartyDecoderAdapter(GetEffectiveID(id)), isAvailable_(IsCodecBackEndAvailable(GetBackEndID())) {}

void AVFFMPEGDecoderAdapter::SetDecodeMode(int32_t mode) {
    // Modes 1 to 3 pass unchanged, 4 counts as 3, and everything else becomes 0.
    CodecInstanceSetMode(codec_, mode >= 1 && mode <= 4 ? std::min(mode, 3) : 0);
}

bool AVFFMPEGDecoderAdapter::Open(const AVFrameVideo& frame) {
    if (!isAvailable_) return false;
    const AVVideoGeometry geometry = frame.GetGeometry();
    // rowBytes is rounded up to a multiple of 32, so a width of 720 gives 736.
    CodecDescription description = {
        .codecKind = GetCodecKind(frame.GetType()),
        .codecDataLength = int32_t(GetCodecData().size()),
        .pictureFormat = kPicturePlanar420,
        .width = geometry.width,
        .height = geometry.height,
        .rowBytes = (geometry.width + 31) & ~31,
        .inversePixelRatio = geometry.pixelRatio > 0 ? float(1 / geometry.pixelRatio) : 0,
        .frameRate = float(frame.GetFrameRate()),
    };
    std::ranges::copy(GetCodecData(), description.codecData.begin());
    if (const OSStatus status = OpenCodec(codec_, description)) ThrowLException(status);
    return true;
}

void AVFFMPEGDecoderAdapter::DecodeInput(const AVFrameVideo& frame, int64_t, DecoderAdapterBuffer& buffer) {
    Process(frame.GetPayload(), buffer);
}

void AVFFMPEGDecoderAdapter::DecodeHeldPictures(DecoderAdapterBuffer& buffer) {
    constexpr int kMaxHeldPictures = 64;  // a back-end that repeats pictures would never end
    // Empty input asks for a held picture; the first call that yields none ends the loop.
    for (int count = 0; count < kMaxHeldPictures && Process({}, buffer);) ++count;
}

bool AVFFMPEGDecoderAdapter::Process(std::span<const uint8_t> input, DecoderAdapterBuffer& buffer) {
    Picture picture;
    // Zero and negative results are treated alike: there is no picture to deliver.
    if (CodecInstanceProcessFrame(codec_, input, &picture.planes) <= 0) return false;
    const CodecDescription& context = *CodecInstanceGetContext(codec_);
    // The size is read from the codec after decoding, as it may differ from what Open was told.
    picture.width = context.width;
    picture.height = context.height;
    picture.input = CodecInstanceGetPictureInput(codec_);
    // Goes before the flush, while the picture's planes are still valid.
    DeliverPicture(picture, buffer);
    CodecInstanceFlush(codec_);
    return true;
}

}  // namespace av
