#include "Lib/AV/codecs/library/VC1Decoders.h"

#include <algorithm>

namespace av {
namespace {

constexpr uint8_t kSequenceStart[] = {0, 0, 1, 0x0F}, kFrameStart[] = {0, 0, 1, 0x0D};
constexpr int32_t kSimpleOrMainProfile = 1;

bool BeginsWithSequenceHeader(std::span<const uint8_t> bytes) {
    return bytes.size() > 4 && std::ranges::equal(bytes.first(4), kSequenceStart);
}

/// Frames of the simple and main profile have a start code only in streams.
std::span<const uint8_t> SkipFrameStart(std::span<const uint8_t> bytes) {
    const auto code = std::ranges::search(bytes, kFrameStart);
    return code.empty() ? bytes : std::span(code.end(), bytes.end());
}

}  // namespace

OSStatus VC1Decoder::Start() {
    if (!Describes({kCodecVC1}, {kPicturePlanar420, kPicture2vuy, kPictureYuvs})) return kErrBadParameter;
    const std::span<const uint8_t> data(GetDescription().codecData);
    ReadHeaders(data.first(std::min(size_t(GetDescription().codecDataLength), data.size())));
    return noErr;
}

void VC1Decoder::ReadHeaders(std::span<const uint8_t> bytes) {
    if (!BeginsWithSequenceHeader(bytes) || ParseVC1Stream(bytes, stream_) != noErr) return;
    platform::CodecParameters wanted;
    wanted.width = stream_.width;
    wanted.height = stream_.height;
    if (stream_.profile == kSimpleOrMainProfile) {
        constexpr size_t kHeaderOffset = 8, kHeaderSize = 4;  // behind the start code and the size
        if (bytes.size() < kHeaderOffset + kHeaderSize) return;
        wanted.codec = "wmv3";
        wanted.extradata.assign(&bytes[kHeaderOffset], &bytes[kHeaderOffset] + kHeaderSize);
    } else {
        wanted.codec = "vc1";
        wanted.extradata = stream_.sequenceHeader;
        wanted.extradata.insert(wanted.extradata.end(), stream_.entryPoint.begin(), stream_.entryPoint.end());
    }
    if (decoder_ && wanted.codec == parameters_.codec && wanted.width == parameters_.width &&
        wanted.height == parameters_.height)
        return;
    parameters_ = wanted;
    decoder_.reset();
    if (auto decoder = OpenDecoder(parameters_)) decoder_.emplace(std::move(decoder));
}

std::optional<DecodedPicture> VC1Decoder::Decode(std::span<const uint8_t> input, void*) {
    ReadHeaders(input);
    if (!decoder_) return {};
    if (input.empty())
        decoder_->Drain();
    else
        decoder_->Send(stream_.profile == kSimpleOrMainProfile ? SkipFrameStart(input) : input,
                       GetInputNumber());
    return decoder_->TakePicture();
}

std::unique_ptr<platform::VideoDecoder> VC1Decoder::OpenDecoder(const platform::CodecParameters& parameters) {
    return platform::OpenVideoDecoder(parameters, {.threads = 1});
}

Component FindVC1Decompressor() {
    return FindNextComponent(nullptr, {FourCC("imdc"), FourCC("WVC1")});
}

std::unique_ptr<platform::VideoDecoder> CQTVC1Decoder::OpenDecoder(
    const platform::CodecParameters& parameters) {
    const platform::VideoDecoderOptions options = {.threads = 1, .codedOrder = true};
    const Component component = FindVC1Decompressor();
    if (component && component->openVideoDecoder) return component->openVideoDecoder(parameters, options);
    return platform::OpenVideoDecoder(parameters, options);
}

}  // namespace av
