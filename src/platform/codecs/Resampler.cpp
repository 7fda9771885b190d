#include "platform/codecs/Resampler.h"

#include "platform/codecs/FFmpegFrame.h"

extern "C" {
#include <libswresample/swresample.h>
}

#include <cmath>
#include <numbers>
#include <vector>

namespace platform {

namespace {

/// The share of each channel in the left one, then in the right one. Mono is heard in both, as loud as
/// before: by itself the library takes off 3 dB. Of other channels each pair has a left and a right one.
std::vector<double> MakeStereoMatrix(int channels) {
    if (channels == 1) return {1, 1};
    std::vector<double> matrix(2 * size_t(channels));
    for (int i = 0; i < channels; ++i)
        matrix[size_t(i % 2 * channels + i)] = i < 2 ? 1 : std::numbers::sqrt2 / 2;
    return matrix;
}

}  // namespace

struct Resampler::Implementation {
    AudioFormat output;
    SwrContext* context = nullptr;
    // The form of the audio that the context was made for.
    SampleFormat format = SampleFormat::None;
    bool planar = false;
    int sampleRate = 0, channels = 0;
    uint64_t channelLayout = 0;

    ~Implementation() { swr_free(&context); }

    bool Prepare(const AudioFrame& frame) {
        if (context && frame.format == format && frame.planar == planar && frame.sampleRate == sampleRate &&
            frame.channels == channels && frame.channelLayout == channelLayout) {
            return true;
        }
        swr_free(&context);
        format = frame.format;
        planar = frame.planar;
        sampleRate = frame.sampleRate;
        channels = frame.channels;
        channelLayout = frame.channelLayout;
        constexpr int kLargestMatrix = 64, kMostUsual = 8;
        const bool isStereo = output.channels == 2;
        // More channels rarely tell their layout, and the library guesses by its version.
        const bool isGuess = channels == 1 || (channels > kMostUsual && !channelLayout);
        if (!(isStereo && isGuess) && Open({})) return true;
        // Nor can it mix every layout.
        return isStereo && channels <= kLargestMatrix && Open(MakeStereoMatrix(channels));
    }

    /// Without a matrix the library mixes by the layouts.
    bool Open(const std::vector<double>& matrix) {
        AVChannelLayout in = ToAVChannelLayout(channelLayout, channels);
        AVChannelLayout out = ToAVChannelLayout(output.channelLayout, output.channels);
        if (swr_alloc_set_opts2(&context, &out, ToAVSampleFormat(output.format, output.planar),
                                output.sampleRate, &in, ToAVSampleFormat(format, planar), sampleRate, 0,
                                nullptr) < 0 ||
            (!matrix.empty() && swr_set_matrix(context, matrix.data(), channels) < 0) ||
            swr_init(context) < 0)
            swr_free(&context);
        return context;
    }

    AudioFrame Convert(const uint8_t** planes, int samples) {
        int room = swr_get_out_samples(context, samples);
        if (room <= 0) return {};
        AudioFrame result = AudioFrame::Allocate(output.format, output.planar, output.sampleRate,
                                                 output.channels, room, output.channelLayout);
        if (!result) return {};
        AVFrame* native = GetAVFrame(result);
        int count = swr_convert(context, native->extended_data, room, planes, samples);
        if (count <= 0) return {};
        native->nb_samples = result.samples = count;
        return result;
    }
};

Resampler::Resampler(const AudioFormat& output) : implementation_(std::make_unique<Implementation>()) {
    implementation_->output = output;
}
Resampler::~Resampler() = default;

AudioFrame Resampler::Convert(const AudioFrame& frame) {
    const AVFrame* native = GetAVFrame(frame);
    if (!native || !implementation_->Prepare(frame)) return {};
    return implementation_->Convert(const_cast<const uint8_t**>(native->extended_data), frame.samples);
}

AudioFrame Resampler::Stretch(const AudioFrame& frame, double part) {
    constexpr int kDistance = 1 << 28;  // samples; each frame sets it anew
    if (!GetAVFrame(frame) || !implementation_->Prepare(frame) ||
        swr_set_compensation(implementation_->context, int(std::lround(part * kDistance)), kDistance) < 0)
        return {};
    return Convert(frame);
}

AudioFrame Resampler::Finish() {
    return implementation_->context ? implementation_->Convert(nullptr, 0) : AudioFrame();
}

void Resampler::Flush() {
    swr_free(&implementation_->context);
}

}  // namespace platform
