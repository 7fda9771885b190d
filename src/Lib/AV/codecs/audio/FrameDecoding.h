// What the audio decoders share. Each turns one whole frame into interleaved 16-bit or float samples and
// answers their bytes; a frame that can't be decoded is silence of its length.
#pragma once

#include "core/Status.h"
#include "import/AudioConversion.h"
#include "platform/codecs/Decoders.h"
#include "platform/codecs/Resampler.h"

#include <optional>
#include <span>
#include <vector>

namespace av {

constexpr int32_t GetPCMSize(int32_t samples, int32_t channels, bool floatOutput) {
    return samples * channels * (floatOutput ? 4 : 2);
}
int32_t WriteSilence(int32_t samples, int32_t channels, bool floatOutput, void* output);

/// By where each channel's speaker stands.
StereoDownmixMatrix MakeDownmixMatrix(uint64_t layout);

/// Empty when the decoder gives nothing for this packet.
platform::AudioFrame DecodePacket(platform::AudioDecoder& decoder, const platform::Packet& packet);

/// The first 'adec' component of one of these subtypes that opens; null without one.
std::unique_ptr<platform::AudioDecoder> OpenDefaultAudioDecoder(std::initializer_list<OSType> subtypes,
                                                                int32_t sampleRate = 0, int32_t channels = 0);

/// Brings a decoder's frames to the rate and the length that the stream's header promised.
class Interleaver {
public:
    /// Floats of the frame's own channels; valid until the next call.
    std::span<const float> Convert(const platform::AudioFrame& frame, int32_t sampleRate, int32_t samples);

private:
    platform::AudioFormat format_;
    std::optional<platform::Resampler> resampler_;
    std::vector<float> samples_;
};

}  // namespace av
