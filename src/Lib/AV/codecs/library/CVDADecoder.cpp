#include "Lib/AV/codecs/library/CVDADecoder.h"

#include "media/bitstream/H264AnnexB.h"

#include <cstdio>

namespace av {

OSStatus CheckHardwareDecodeSupport() {
    return platform::HasVideoDecodingHardware() ? noErr : kErrCodecOpen;
}

bool IsVDAAvailable(bool isHardwareRequired) {
    return platform::HasDecoder("h264") && (!isHardwareRequired || CheckHardwareDecodeSupport() == noErr);
}

OSStatus CVDADecoder::Start() {
    constexpr int32_t kMaxSize = 16384;
    if (!IsVDAAvailable(false)) return kErrCodecOpen;
    const int32_t width = GetDescription().width, height = GetDescription().height;
    if (!Describes({kCodecH264}, {kPicturePlanar420, kPicture2vuy}) || std::min(width, height) < 0 ||
        std::max(width, height) > kMaxSize)
        return kErrBadParameter;

    const ptrdiff_t rowBytes = (width + 15) & ~15, lumaSize = rowBytes * ((height + 15) & ~15);
    black_.resize(size_t(lumaSize * 3 / 2));
    FillBlackPixels(black_, kPicturePlanar420);
    const uint8_t* luma = black_.data();
    last_.planes = {luma, luma + lumaSize, luma + lumaSize * 5 / 4, rowBytes, rowBytes / 2, rowBytes / 2};
    last_.width = width;
    last_.height = height;
    return noErr;
}

void CVDADecoder::CreateDecoder(std::span<const uint8_t> input) {
    platform::CodecParameters parameters;
    parameters.codec = "h264";
    parameters.extradata = BuildAVCCFromAnnexB(input);
    if (parameters.extradata.empty()) return;

    platform::VideoDecoderOptions options = ChooseDecoderOptions(GetDescription());
    options.hardware = CheckHardwareDecodeSupport() == noErr;
    std::fprintf(stderr, "*** using VDA decoder %s hardware acceleration\n",
                 options.hardware ? "WITH" : "WITHOUT");
    int32_t status = noErr;
    if (auto decoder = platform::OpenVideoDecoder(parameters, options, &status))
        decoder_.emplace(std::move(decoder));
    else
        std::fprintf(stderr, "*** VDADecoderCreate failed with %d\n", status);
}

std::optional<DecodedPicture> CVDADecoder::Decode(std::span<const uint8_t> input, void*) {
    bool isLost = false;
    if (input.empty()) {
        if (decoder_) decoder_->Drain();
    } else {
        if (!decoder_) CreateDecoder(input);
        const std::vector<uint8_t> units = ConvertAnnexBToLengthPrefixed(input);
        if (decoder_ && units.empty()) return {};
        isLost = !decoder_ || !decoder_->Send(units, GetInputNumber());
    }
    if (std::optional<DecodedPicture> picture = decoder_ ? decoder_->TakePicture() : std::nullopt) {
        last_ = *picture;
        last_.input = kUnknownInput;
        return picture;
    }
    return isLost && last_.width > 0 && last_.height > 0 ? std::optional(last_) : std::nullopt;
}

}  // namespace av
