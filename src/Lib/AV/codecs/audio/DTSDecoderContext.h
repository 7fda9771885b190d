// DTS and DTS Express, through the registered component.
#pragma once

#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "media/bitstream/DTSHeaders.h"

namespace av {

/// For one thread at a time.
class DTSDecoderContext {
public:
    DTSDecoderContext();
    /// Always answers the frame's samples; 512 for an unreadable header.
    DecodedFrame DecodeFrame(std::span<const uint8_t> frame);

private:
    std::unique_ptr<platform::AudioDecoder> decoder_;
    DTSSubstreamLBRInfo lbr_;
};

inline DecodedFrame DTSDecodeFrame(DTSDecoderContext& context, std::span<const uint8_t> frame) {
    return context.DecodeFrame(frame);
}

/// Makes a core frame's header deny its extensions (more channels, higher rates), which stereo doesn't need.
void StripDTSCoreExtensions(std::span<uint8_t> frame);

}  // namespace av
