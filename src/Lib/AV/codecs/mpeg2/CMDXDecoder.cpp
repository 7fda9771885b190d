#include "Lib/AV/codecs/mpeg2/CMDXDecoder.h"

namespace av {
namespace {

CodecFieldOrder GetFieldOrder(const MDPictureInfo& info, bool isProgressiveSequence) {
    const int32_t repeats =
        isProgressiveSequence ? GetRepeatedFrameFields(info.topFieldFirst) : info.progressiveFrame;
    return {!isProgressiveSequence, info.topFieldFirst, info.repeatFirstField ? repeats : 0};
}

}  // namespace

MDPixelFormat GetEngineFormat(OSType pictureFormat) {
    if (pictureFormat == kPicture2vuy) return kMDFormatPacked422;
    return pictureFormat == kPictureRGB565 ? kMDFormatRGB565 : kMDFormatNone;
}

std::optional<DecodedPicture> DescribeEnginePicture(const CMDDecoder::Picture& picture) {
    const MDPlaneLayout& layout = picture.layout;
    if (layout.format == kMDFormatPlanar444) return {};
    const int32_t chromaStep = layout.format == kMDFormatPlanar422 ? 2 : 1;
    const auto* number = dynamic_cast<const MDUserData*>(picture.userData.get());
    return DecodedPicture{
        .format = layout.format == kMDFormatPacked422 ? kPicture2vuy
                  : layout.format == kMDFormatRGB565  ? kPictureRGB565
                                                      : kPicturePlanar420,
        .planes = {layout.planes[0], layout.planes[1], layout.planes[2], layout.GetPlaneRowBytes(0),
                   layout.GetPlaneRowBytes(1) * chromaStep, layout.GetPlaneRowBytes(2) * chromaStep},
        .width = layout.width,
        .height = layout.height,
        .fields = GetFieldOrder(picture.info, picture.isProgressiveSequence),
        .input = number ? number->value : kUnknownInput,
    };
}

OSStatus CMDXDecoder::Start() {
    if (!DescribesMPEGVideo()) return kErrBadParameter;
    decoder_.emplace(MDOutputMode(), false, GetEngineFormat(GetDescription().pictureFormat));
    return noErr;
}

std::optional<DecodedPicture> CMDXDecoder::Decode(std::span<const uint8_t> input, void*) {
    const CMDDecoder::Picture* picture = decoder_->Decode(input, new MDUserData(GetInputNumber()));
    return picture ? DescribeEnginePicture(*picture) : std::nullopt;
}

}  // namespace av
