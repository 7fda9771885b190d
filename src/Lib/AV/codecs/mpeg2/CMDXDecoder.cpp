/*
 * Adapts the call-and-return MPEG engine to the back-end interface. Start checks the description
 * and picks the engine's output format; Decode passes one input through and describes the picture
 * that comes out. The planes aren't copied, so a result holds only until the next Decode. Start
 * has to succeed first, because Decode uses the optional engine unchecked.
 */
#include "Lib/AV/codecs/mpeg2/CMDXDecoder.h"

namespace av {

bool IsMDXDescription(const CodecDescription& description) {
    const OSType kind = description.codecKind, format = description.pictureFormat;
    return (kind == kCodecMPEG1Video || kind == kCodecMPEG2Video) &&
           (format == kPicturePlanar420 || format == kPicture2vuy || format == kPictureRGB565);
}

CodecFieldOrder GetMPEGFieldOrder(const MDPictureInfo& info, bool isProgressiveSequence) {
    // In a progressive sequence a repeat stands for whole frames; otherwise it is one field, and
    // only in a progressive frame.
    const int32_t repeats =
        isProgressiveSequence ? GetRepeatedFrameFields(info.topFieldFirst) : info.progressiveFrame;
    return {!isProgressiveSequence, info.topFieldFirst, info.repeatFirstField ? repeats : 0};
}

OSStatus CMDXDecoder::Start() {
    if (!IsMDXDescription(GetDescription())) return kErrBadParameter;
    const OSType format = GetDescription().pictureFormat;
    decoder_.emplace(MDOutputMode(), false,
                     format == kPicture2vuy     ? kMDFormatPacked422
                     : format == kPictureRGB565 ? kMDFormatRGB565
                                                : kMDFormatNone);
    return noErr;
}

std::optional<DecodedPicture> CMDXDecoder::Decode(std::span<const uint8_t> input, void*) {
    const CMDDecoder::Picture* picture = decoder_->Decode(input, new MDUserData(GetInputNumber()));
    if (!picture || picture->layout.format == kMDFormatPlanar444) return {};
    const MDPlaneLayout& layout = picture->layout;
    // Doubled row bytes step over every other chroma row: 360 becomes 720, so 4:2:2 chroma reads
    // as 4:2:0.
    const int32_t chromaStep = layout.format == kMDFormatPlanar422 ? 2 : 1;
    return DecodedPicture{
        .format = GetDescription().pictureFormat,
        .planes = {layout.planes[0], layout.planes[1], layout.planes[2], layout.GetPlaneRowBytes(0),
                   layout.GetPlaneRowBytes(1) * chromaStep, layout.GetPlaneRowBytes(2) * chromaStep},
        .width = layout.width,
        .height = layout.height,
        .fields = GetMPEGFieldOrder(picture->info, picture->isProgressiveSequence),
        .input = picture->GetInputNumber(),
    };
}

}  // namespace av
