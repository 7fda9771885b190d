#include "Lib/AV/codecs/audio/FrameDecoding.h"

#include "movies/decode/Components.h"
#include "platform/codecs/Speakers.h"

#include <algorithm>
#include <cstring>

namespace av {

int32_t WriteSilence(int32_t samples, int32_t channels, bool floatOutput, void* output) {
    const int32_t size = GetPCMSize(samples, channels, floatOutput);
    std::memset(output, 0, size_t(size));
    return size;
}

StereoDownmixMatrix MakeDownmixMatrix(uint64_t layout) {
    using enum platform::Speaker;
    // With speakers behind them, those at the sides count as front speakers.
    const uint64_t frontSides = layout & kSpeakerBackLeft ? kSpeakerSideLeft | kSpeakerSideRight : 0;
    const bool isMono = (layout & ~kSpeakerLFE) == kSpeakerCenter;
    StereoDownmixMatrix matrix = {};
    for (size_t at = 0; layout && at < matrix.size(); layout &= layout - 1, at += 2) {
        const uint64_t speaker = layout & -layout;
        const auto share = [&](uint64_t front, uint64_t surround) {
            if (speaker & (front | (surround & frontSides))) return 256;
            if (speaker & surround) return 160;
            if (speaker == kSpeakerCenter) return isMono ? 256 : 224;
            return speaker == kSpeakerBackCenter ? 128 : speaker == kSpeakerLFE ? 64 : 0;
        };
        matrix[at] = share(kSpeakerLeft | kSpeakerLeftOfCenter, kSpeakerSideLeft | kSpeakerBackLeft);
        matrix[at + 1] = share(kSpeakerRight | kSpeakerRightOfCenter, kSpeakerSideRight | kSpeakerBackRight);
    }
    return matrix;
}

platform::AudioFrame DecodePacket(platform::AudioDecoder& decoder, const platform::Packet& packet) {
    platform::AudioFrame frame, surplus;
    decoder.Send(packet);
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
            if (auto decoder = next->openAudioDecoder ? next->openAudioDecoder(parameters)
                                                      : platform::OpenAudioDecoder(parameters))
                return decoder;
        }
    }
    return nullptr;
}

std::span<const float> Interleaver::Convert(const platform::AudioFrame& frame, int32_t sampleRate,
                                            int32_t samples) {
    if (!resampler_ || format_.sampleRate != sampleRate || format_.channels != frame.channels ||
        format_.channelLayout != frame.channelLayout) {
        format_ = {platform::SampleFormat::F32, false, sampleRate, frame.channels, frame.channelLayout};
        resampler_.emplace(format_);
    }
    samples_.assign(size_t(samples * frame.channels), 0);
    if (const platform::AudioFrame converted = resampler_->Convert(frame)) {
        // A change of rate keeps the first samples inside: silence goes before the first frame.
        const size_t count = std::min(size_t(converted.samples * converted.channels), samples_.size());
        std::memcpy(samples_.data() + samples_.size() - count, converted.Plane(), count * sizeof(float));
    }
    return samples_;
}

}  // namespace av
