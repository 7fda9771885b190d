/*
 * Brings one coded frame to stereo floats. OpenDefaultAudioDecoder finds a decoder, DecodePacket
 * gets one frame out of it for each packet, and StereoMixer fits that frame to the length its
 * header promised. Where nothing was decoded, WriteSilence or the mixer's zeroed buffer fills the
 * same length.
 */
#include "Lib/AV/codecs/audio/FrameDecoding.h"

#include "movies/decode/Components.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace av {

int32_t WriteSilence(int32_t samples, int32_t channels, bool floatOutput, void* output) {
    const int32_t size = GetPCMSize(samples, channels, floatOutput);
    std::memset(output, 0, size_t(size));
    return size;
}

platform::AudioFrame DecodePacket(platform::AudioDecoder& decoder, const platform::Packet& packet) {
    platform::AudioFrame frame, surplus;
    decoder.Send(packet);
    // Only the first frame of a packet counts. The loop below drains the rest, or the next packet
    // would be answered with a leftover.
    if (decoder.Receive(frame) != platform::DecodeResult::Done) return {};
    while (decoder.Receive(surplus) == platform::DecodeResult::Done) continue;
    return frame;
}

std::unique_ptr<platform::AudioDecoder> OpenDefaultAudioDecoder(std::initializer_list<OSType> subtypes,
                                                                int32_t sampleRate, int32_t channels) {
    for (const OSType subtype : subtypes) {
        for (Component next = nullptr; (next = FindNextComponent(next, {FourCC("adec"), subtype}));) {
            platform::CodecParameters parameters;
            parameters.kind = platform::StreamKind::Audio;
            parameters.codec = next->codec;
            parameters.sampleRate = sampleRate;
            parameters.channels = channels;
            // A component's own opener goes before the platform's. Null passes the turn to the
            // next component, then to the next subtype.
            if (auto decoder = next->openAudioDecoder ? next->openAudioDecoder(parameters)
                                                      : platform::OpenAudioDecoder(parameters))
                return decoder;
        }
    }
    return nullptr;
}

std::span<const float> StereoMixer::Mix(const DecodedFrame& frame) {
    constexpr int kChannels = 2;
    samples_.assign(size_t(frame.samples) * kChannels, 0);
    if (!frame.audio) return samples_;
    if (!resampler_ || std::exchange(sampleRate_, frame.sampleRate) != frame.sampleRate)
        resampler_.emplace(platform::AudioFormat{.sampleRate = frame.sampleRate, .channels = kChannels});
    if (const platform::AudioFrame mixed = resampler_->Convert(frame.audio)) {
        // A change of rate keeps the first samples inside: silence goes before the first frame.
        const size_t count = std::min(size_t(mixed.samples) * kChannels, samples_.size());
        // Aligned to the end: 1152 promised samples make 2304 floats, so 1136 mixed ones (2272
        // floats) start at index 32. Anything beyond the promised length is dropped.
        std::memcpy(samples_.data() + samples_.size() - count, mixed.Plane(), count * sizeof(float));
    }
    return samples_;
}

}  // namespace av
