#include "Lib/AV/audio/decode/PCMTarget.h"

#include "import/AudioConversion.h"
#include "platform/codecs/Frames.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace av {
namespace {

struct Gains {
    int32_t left, right;  // in 256ths
};
// By the speaker's bit in a WAVE channel mask.
constexpr Gains kSpeakerGains[] = {
    {256, 0},   {0, 256}, {224, 224}, {64, 64},  // front left, right and center; LFE
    {160, 0},   {0, 160}, {256, 0},   {0, 256},  // back; front, beside the center
    {128, 128}, {160, 0}, {0, 160},              // back center; sides
};
constexpr int kBackLeft = 4, kFrontLeftOfCenter = 6, kSideLeft = 9;

// For streams that name no speakers, by their number.
constexpr uint64_t kUsualMasks[] = {0, 0x4, 0x3, 0x7, 0x33, 0x37, 0x3F, 0x637, 0x63F};

StereoDownmixMatrix MakeDownmixMatrix(uint64_t mask, int channels) {
    if (std::popcount(mask) != channels)
        mask = kUsualMasks[std::min(size_t(channels), std::size(kUsualMasks) - 1)];
    // With speakers behind them, those at the sides count as front speakers.
    const bool hasBack = mask >> kBackLeft & 1;
    StereoDownmixMatrix matrix = {};
    for (size_t place = 0; mask && place < matrix.size(); mask &= mask - 1, place += 2) {
        int speaker = std::countr_zero(mask);
        if (speaker >= int(std::size(kSpeakerGains))) break;
        if (speaker >= kSideLeft && hasBack) speaker += kFrontLeftOfCenter - kSideLeft;
        matrix[place] = kSpeakerGains[speaker].left;
        matrix[place + 1] = kSpeakerGains[speaker].right;
    }
    return matrix;
}

template <class Sample>
void Interleave(const platform::AudioFrame& frame, size_t frames, float scale, std::vector<float>& out) {
    const auto channels = size_t(frame.channels), stride = frame.planar ? 1 : channels;
    out.resize(frames * channels);
    for (size_t channel = 0; channel < channels; ++channel) {
        const Sample* in = reinterpret_cast<const Sample*>(frame.Plane(frame.planar ? int(channel) : 0));
        if (!frame.planar) in += channel;
        for (size_t i = 0; i < frames; ++i) out[i * channels + channel] = float(in[i * stride]) * scale;
    }
}

}  // namespace

int32_t PCMTarget::WriteSilence(size_t pairs) const {
    const size_t size = std::min(pairs, GetCapacity()) * GetPairSize();
    std::ranges::fill(bytes.first(size), 0);
    return int32_t(size);
}

int32_t PCMTarget::WriteDownmix(const platform::AudioFrame& frame) const {
    const size_t pairs = std::min(size_t(frame.samples), GetCapacity());
    thread_local std::vector<float> samples;
    if (frame.format == platform::SampleFormat::F32) {
        Interleave<float>(frame, pairs, 1, samples);
    } else if (frame.format == platform::SampleFormat::S16) {
        Interleave<int16_t>(frame, pairs, 0x1p-15f, samples);
    } else if (frame.format == platform::SampleFormat::S32) {
        Interleave<int32_t>(frame, pairs, 0x1p-31f, samples);
    } else {
        return 0;
    }
    const StereoDownmixMatrix matrix = MakeDownmixMatrix(frame.channelLayout, frame.channels);
    if (isFloat) {
        DownmixFloatToFloatStereo(samples.data(), reinterpret_cast<float*>(bytes.data()), pairs,
                                  frame.channels, &matrix);
    } else {
        DownmixFloatToInt16Stereo(samples.data(), reinterpret_cast<int16_t*>(bytes.data()), pairs,
                                  frame.channels, &matrix);
    }
    return int32_t(pairs * GetPairSize());
}

}  // namespace av
