// VC-1 and WMV 9 behind start codes. Their decoders open only when the stream has told its headers.
#pragma once

#include "Lib/AV/codecs/library/PlatformDecoder.h"
#include "media/bitstream/VC1Headers.h"
#include "movies/decode/Components.h"

namespace av {

/// What a decoder is opened with; nothing unless the bytes begin with a sequence header.
std::optional<platform::CodecParameters> ReadVC1Headers(std::span<const uint8_t> bytes,
                                                        VC1StreamInfo& stream);
/// What that decoder takes: frames of the simple and main profile have a start code only in streams.
std::span<const uint8_t> GetVC1Packet(std::span<const uint8_t> accessUnit, const VC1StreamInfo& stream);

class VC1Decoder : public VideoBackEnd {
protected:
    OSStatus Start() override;
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) override;
    virtual std::unique_ptr<platform::VideoDecoder> OpenDecoder(const platform::CodecParameters& parameters);

private:
    void ReadHeaders(std::span<const uint8_t> bytes);

    VC1StreamInfo stream_;
    platform::CodecParameters parameters_;
    std::optional<PlatformDecoder> decoder_;
};

/// Null when no component decodes VC-1.
Component FindVC1Decompressor();

/// 'V1QT': through that component. Each call draws the picture of its own input, so nothing is left to drain
/// and B pictures come in the order of the stream.
class CQTVC1Decoder : public VC1Decoder {
    std::unique_ptr<platform::VideoDecoder> OpenDecoder(const platform::CodecParameters& parameters) override;
};

}  // namespace av
