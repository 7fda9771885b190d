/*
 * Turns VC-1 and WMV 9 sequence headers into decoder parameters and runs access units through the
 * decoder opened with them. Headers are looked for in the codec data at the start and again in
 * every input, so a stream may change its size midway. Decode gives nothing until a decoder could
 * be opened. CQTVC1Decoder replaces just the opening step.
 */
#include "Lib/AV/codecs/library/VC1Decoders.h"

#include <algorithm>

namespace av {
namespace {

constexpr uint8_t kSequenceStart[] = {0, 0, 1, 0x0F}, kFrameStart[] = {0, 0, 1, 0x0D};
constexpr int32_t kSimpleOrMainProfile = 1;

bool BeginsWithSequenceHeader(std::span<const uint8_t> bytes) {
    return bytes.size() > 4 && std::ranges::equal(bytes.first(4), kSequenceStart);
}

}  // namespace

std::optional<platform::CodecParameters> ReadVC1Headers(std::span<const uint8_t> bytes,
                                                        VC1StreamInfo& stream) {
    if (!BeginsWithSequenceHeader(bytes) || ParseVC1Stream(bytes, stream) != noErr) return {};
    platform::CodecParameters parameters;
    parameters.kind = platform::StreamKind::Video;
    parameters.width = stream.width;
    parameters.height = stream.height;
    if (stream.profile == kSimpleOrMainProfile) {
        // Bytes 0 to 3 are the start code, 4 to 7 the size and 8 to 11 the header that becomes the
        // extradata, so at least 12 bytes are needed.
        constexpr size_t kHeaderOffset = 8, kHeaderSize = 4;  // behind the start code and the size
        if (bytes.size() < kHeaderOffset + kHeaderSize) return {};
        parameters.codec = "wmv3";
        parameters.extradata.assign(&bytes[kHeaderOffset], &bytes[kHeaderOffset] + kHeaderSize);
    } else {
        parameters.codec = "vc1";
        parameters.extradata = stream.sequenceHeader;
        // The decoder expects the sequence header first and the entry point behind it.
        parameters.extradata.insert(parameters.extradata.end(), stream.entryPoint.begin(),
                                    stream.entryPoint.end());
    }
    return parameters;
}

std::span<const uint8_t> GetVC1Packet(std::span<const uint8_t> accessUnit, const VC1StreamInfo& stream) {
    if (stream.profile != kSimpleOrMainProfile) return accessUnit;
    // 00 00 01 0D AA BB becomes AA BB, and whatever stands before the start code, such as a
    // repeated sequence header, goes too. A unit without the code is passed on whole.
    const auto code = std::ranges::search(accessUnit, kFrameStart);
    return code.empty() ? accessUnit : std::span(code.end(), accessUnit.end());
}

OSStatus VC1Decoder::Start() {
    if (!Describes({kCodecVC1}, {kPicturePlanar420, kPicture2vuy, kPictureYuvs})) return kErrBadParameter;
    const std::span<const uint8_t> data(GetDescription().codecData);
    // The stated length is limited to the bytes that exist, since first() must not be asked for
    // more. Finding no headers here isn't an error: the first input may bring them.
    ReadHeaders(data.first(std::min(size_t(GetDescription().codecDataLength), data.size())));
    return noErr;
}

void VC1Decoder::ReadHeaders(std::span<const uint8_t> bytes) {
    const std::optional<platform::CodecParameters> wanted = ReadVC1Headers(bytes, stream_);
    // Streams repeat their headers, and reopening at each would lose the references. A new decoder
    // is opened only for another codec or size, or when there is none, as after a failed attempt.
    if (!wanted || (decoder_ && wanted->codec == parameters_.codec && wanted->width == parameters_.width &&
                    wanted->height == parameters_.height))
        return;
    parameters_ = *wanted;
    auto decoder = OpenDecoder(parameters_);
    // The old decoder goes as well, with the pictures still waiting in it, because it can't decode
    // what follows.
    if (!decoder)
        decoder_.reset();
    else if (decoder_)
        decoder_->Replace(std::move(decoder));
    else
        decoder_.emplace(std::move(decoder));
}

std::optional<DecodedPicture> VC1Decoder::Decode(std::span<const uint8_t> input, void*) {
    // Comes before sending, so that a unit which brings a new header already goes to the new
    // decoder. An empty input changes nothing here.
    ReadHeaders(input);
    if (!decoder_) return {};
    if (input.empty())
        decoder_->Drain();
    else
        decoder_->Send(GetVC1Packet(input, stream_), GetInputNumber());
    // One picture a call: after a drain, further empty inputs fetch the rest.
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
    // A component without an opener of its own falls back to the platform's decoder, with the same
    // options.
    if (component && component->openVideoDecoder) return component->openVideoDecoder(parameters, options);
    return platform::OpenVideoDecoder(parameters, options);
}

}  // namespace av
