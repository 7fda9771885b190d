// What the audio decoders share. Each turns one whole frame into samples; a frame that can't be decoded is
// silence of its length.
#pragma once

#include "core/Status.h"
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

/// Empty when the decoder gives nothing for this packet.
platform::AudioFrame DecodePacket(platform::AudioDecoder& decoder, const platform::Packet& packet);

/// The first 'adec' component of one of these subtypes that opens; null without one.
std::unique_ptr<platform::AudioDecoder> OpenDefaultAudioDecoder(std::initializer_list<OSType> subtypes,
                                                                int32_t sampleRate = 0, int32_t channels = 0);

/// What became of one coded frame: audio in the stream's own layout, or silence.
struct DecodedFrame {
    platform::AudioFrame audio = {};
    int32_t sampleRate = 0, samples = 0;  // that the stream's header promises

    static DecodedFrame Silence(int32_t samples) { return {.samples = samples}; }
};

/// Mixes frames down to stereo, as the conversion mixes them.
class StereoMixer {
public:
    /// Interleaved, of the promised rate and length; valid until the next call.
    std::span<const float> Mix(const DecodedFrame& frame);

private:
    int32_t sampleRate_ = 0;
    std::optional<platform::Resampler> resampler_;
    std::vector<float> samples_;
};

}  // namespace av
