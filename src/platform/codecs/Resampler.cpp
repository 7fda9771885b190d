#include "platform/codecs/Resampler.h"

#include "platform/codecs/FFmpegFrame.h"

extern "C" {
#include <libswresample/swresample.h>
}

#include <cmath>

namespace platform {

namespace {

constexpr double kMonoToBoth[] = {1, 1};  // as loud as before: by itself the library takes off 3 dB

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
        AVChannelLayout in = ToAVChannelLayout(channelLayout, channels);
        AVChannelLayout out = ToAVChannelLayout(output.channelLayout, output.channels);
        if (swr_alloc_set_opts2(&context, &out, ToAVSampleFormat(output.format, output.planar),
                                output.sampleRate, &in, ToAVSampleFormat(format, planar), sampleRate, 0,
                                nullptr) < 0 ||
            (channels == 1 && output.channels == 2 && swr_set_matrix(context, kMonoToBoth, 1) < 0) ||
            swr_init(context) < 0) {
            swr_free(&context);
            return false;
        }
        return true;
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
Resampler::Resampler(Resampler&&) noexcept = default;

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
