// Audio becomes AAC: mixed down to two channels, at a rate that every player takes.
#pragma once

#include "encoder/FFmpegObjects.h"
#include "encoder/mp4/MP4Writer.h"
#include "platform/codecs/AudioLimiter.h"
#include "platform/codecs/Resampler.h"

#include <functional>

class AudioEncoder {
public:
    using Output = std::function<void(MP4Sample)>;

    AudioEncoder(int sourceRate, int sourceChannels, int64_t bitRateOfTwoChannels, Output output);

    MP4TrackInfo GetTrack(uint32_t language) const;
    int GetSampleRate() const { return codec_->sample_rate; }

    /// Audio follows without gaps.
    void Encode(const platform::AudioFrame& audio);
    /// Silence up to this sample, so that the next source begins in step. Nothing when there's more audio
    /// already, or less than a frame is missing: files of one recording end with whole frames, and a gap is
    /// heard.
    void FillUpTo(int64_t sample);
    void Finish();

private:
    void Append(const platform::AudioFrame& audio);
    void SendFrame();
    void SendToCodec(const platform::AudioFrame& frame);
    void Receive();

    const Output output_;
    CodecPtr codec_;
    std::optional<platform::Resampler> resampler_;
    platform::AudioFrame frame_;  // being filled
    platform::AudioLimiter limiter_;
    int filled_ = 0;    // samples in it
    int64_t sent_ = 0;  // samples before it
};
