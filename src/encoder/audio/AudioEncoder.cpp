#include "encoder/audio/AudioEncoder.h"

#include "core/ByteWriter.h"
#include "core/Errors.h"
#include "media/mp4/SampleDescription.h"
#include "platform/base/Log.h"

extern "C" {
#include <libavutil/opt.h>
}

#include <algorithm>
#include <cstring>

namespace {

/// Players take these two; audio at other rates is converted to the one that loses nothing.
int ChooseSampleRate(int sourceRate) {
    return sourceRate > 0 && sourceRate <= 44100 && sourceRate != 32000 ? 44100 : 48000;
}

/// Of a channel. From here on there are bits for every sound, and noise substitution and intensity stereo,
/// which save them, only do harm.
constexpr int64_t kAmpleBitRate = 96'000;

}  // namespace

AudioEncoder::AudioEncoder(int sourceRate, int sourceChannels, int64_t bitRate, Output output)
    : output_(std::move(output)) {
    const AVCodec* encoder = avcodec_find_encoder(AV_CODEC_ID_AAC);
    if (!encoder) ThrowLException(kErrNoVideoDecoder);
    codec_.reset(CheckMemory(avcodec_alloc_context3(encoder)));
    codec_->sample_fmt = AV_SAMPLE_FMT_FLTP;
    codec_->sample_rate = ChooseSampleRate(sourceRate);
    av_channel_layout_default(&codec_->ch_layout, sourceChannels == 1 ? 1 : 2);
    codec_->bit_rate = bitRate;
    codec_->time_base = {1, codec_->sample_rate};
    codec_->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    if (bitRate >= kAmpleBitRate * codec_->ch_layout.nb_channels) {
        av_opt_set_int(codec_.get(), "aac_pns", 0, AV_OPT_SEARCH_CHILDREN);
        av_opt_set_int(codec_.get(), "aac_is", 0, AV_OPT_SEARCH_CHILDREN);
    }
    CheckFFmpeg(avcodec_open2(codec_.get(), encoder, nullptr));
    platform::Log("encodes audio of ", codec_->sample_rate, " Hz, ", codec_->ch_layout.nb_channels,
                  " channels, ", bitRate, " bits a second");
    resampler_.emplace(platform::AudioFormat{.format = platform::SampleFormat::F32,
                                             .planar = true,
                                             .sampleRate = codec_->sample_rate,
                                             .channels = codec_->ch_layout.nb_channels});
}

MP4TrackInfo AudioEncoder::GetTrack(uint32_t language) const {
    const std::span<const uint8_t> config(codec_->extradata, size_t(codec_->extradata_size));
    const auto descriptor = MakeElementaryStreamDescriptor(
        {.objectType = ElementaryStreamDescriptor::kAudio, .config = config}, 0);
    ByteWriter entry;
    entry.Zeros(6).BE16(1).Zeros(8).BE16(uint32_t(codec_->ch_layout.nb_channels)).BE16(16).Zeros(4);
    entry.BE32(uint32_t(codec_->sample_rate) << 16);
    return {.isAudio = true,
            .timeScale = codec_->sample_rate,
            .sampleEntry = MakeAtom(FourCC("mp4a"), {entry.Get(), MakeAtom(FourCC("esds"), {descriptor})}),
            .language = language};
}

void AudioEncoder::Encode(const platform::AudioFrame& audio) {
    Append(resampler_->Convert(audio));
}

void AudioEncoder::FillUpTo(int64_t sample) {
    Append(resampler_->Finish());
    resampler_->Flush();
    const int64_t missing = sample - sent_ - filled_;
    if (missing < codec_->frame_size) return;
    for (int64_t done = 0; done < missing;) {
        const int count = int(std::min<int64_t>(missing - done, codec_->frame_size));
        platform::AudioFrame silence = platform::AudioFrame::Allocate(
            platform::SampleFormat::F32, true, codec_->sample_rate, codec_->ch_layout.nb_channels, count);
        for (int i = 0; i < silence.channels; ++i)
            std::memset(silence.Plane(i), 0, size_t(count) * sizeof(float));
        Append(silence);
        done += count;
    }
}

void AudioEncoder::Append(const platform::AudioFrame& audio) {
    for (int used = 0; used < audio.samples;) {
        if (!frame_) {
            frame_ = platform::AudioFrame::Allocate(platform::SampleFormat::F32, true, codec_->sample_rate,
                                                    codec_->ch_layout.nb_channels, codec_->frame_size);
            if (!frame_) ThrowLException(kErrNoMemory);
        }
        const int count = std::min(audio.samples - used, codec_->frame_size - filled_);
        for (int i = 0; i < codec_->ch_layout.nb_channels; ++i) {
            std::memcpy(frame_.Plane(i) + size_t(filled_) * sizeof(float),
                        audio.Plane(i) + size_t(used) * sizeof(float), size_t(count) * sizeof(float));
        }
        used += count;
        filled_ += count;
        if (filled_ == codec_->frame_size) SendFrame();
    }
}

void AudioEncoder::SendFrame() {
    frame_.samples = filled_;
    frame_.pts = sent_;
    sent_ += filled_;
    filled_ = 0;
    if (const platform::AudioFrame ready = limiter_.Exchange(std::move(frame_))) {
        SendToCodec(ready);
        Receive();
    }
}

void AudioEncoder::SendToCodec(const platform::AudioFrame& frame) {
    AVFrame* const native = platform::GetAVFrame(frame);
    native->nb_samples = frame.samples;
    native->pts = frame.pts;
    CheckFFmpeg(avcodec_send_frame(codec_.get(), native));
}

void AudioEncoder::Finish() {
    Append(resampler_->Finish());
    if (filled_ > 0) SendFrame();
    if (const platform::AudioFrame last = limiter_.Exchange({})) SendToCodec(last);
    CheckFFmpeg(avcodec_send_frame(codec_.get(), nullptr));
    Receive();
}

void AudioEncoder::Receive() {
    PacketPtr packet(CheckMemory(av_packet_alloc()));
    for (;;) {
        const int result = avcodec_receive_packet(codec_.get(), packet.get());
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return;
        CheckFFmpeg(result);
        // The last frame is as long as the others, but only its audio is shown.
        const int64_t duration = std::min<int64_t>(codec_->frame_size, sent_ - packet->pts);
        output_({.bytes = {packet->data, packet->data + packet->size},
                 .decodeTime = packet->pts,
                 .displayTime = packet->pts,
                 .duration = duration});
        av_packet_unref(packet.get());
    }
}
