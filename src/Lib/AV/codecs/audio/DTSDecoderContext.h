// DTS and DTS Express into stereo, through the registered component.
#pragma once

#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "media/bitstream/DTSHeaders.h"

namespace av {

/// Of any frame that the header parser admits.
inline constexpr int32_t kMaxDTSFrameSamples = 16384;

/// For one thread at a time.
class DTSDecoderContext {
public:
    DTSDecoderContext();
    /// Always answers the frame's samples of two channels; 512 for an unreadable header.
    int32_t DecodeFrame(std::span<const uint8_t> frame, bool floatOutput, void* output);

private:
    std::unique_ptr<platform::AudioDecoder> decoder_;
    DTSSubstreamLBRInfo lbr_;
    Interleaver interleaver_;
};

inline int32_t DTSDecodeFrame(DTSDecoderContext& context, std::span<const uint8_t> frame, bool floatOutput,
                              void* output) {
    return context.DecodeFrame(frame, floatOutput, output);
}

/// Makes a core frame's header deny its extensions (more channels, higher rates), which stereo doesn't need.
void StripDTSCoreExtensions(std::span<uint8_t> frame);

}  // namespace av
