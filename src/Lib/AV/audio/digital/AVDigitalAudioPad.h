// Makes the words of a digital output from coded frames: AC-3 (also from E-AC-3) and DTS become bursts of
// IEC 61937 for the receiver to decode, everything else becomes 16-bit stereo.
#pragma once

#include "Lib/AV/audio/decode/PCMDecoder.h"
#include "Lib/AV/audio/output/AVAudioProvider.h"
#include "core/Status.h"
#include "platform/codecs/AudioLimiter.h"

namespace av {

class AC3DecoderContext;

/// kCompressedAudioFormat or kLinearPCMFormat.
OSType PassThroughFormatForDecoderID(AVAudioIndex id);

/// What the hardware is set to.
struct PassThroughFormat {
    int32_t sampleRate = 0;
    OSType id = 0;
    bool operator==(const PassThroughFormat&) const = default;
};
/// For frames of this coding and rate.
PassThroughFormat GetPassThroughFormat(AVAudioIndex id, int32_t sampleRate);

/// Its frames carry one block of the hardware as their payload, and the times of that block's beginning. For
/// one thread at a time.
class AVDigitalAudioPad : public AVAudioProvider {
public:
    explicit AVDigitalAudioPad(AVAudioProvider& provider);
    ~AVDigitalAudioPad() override;

    /// That of the next frame, if there is one. No frame has words of two formats.
    std::optional<PassThroughFormat> GetNextFormat();
    TCounted<AVFrameAudio> PullFrame() override;
    int64_t GetBufferedDuration() const override { return provider_.GetBufferedDuration(); }
    bool HasFrameBefore(int64_t pts) const override { return provider_.HasFrameBefore(pts); }

private:
    enum DataType : uint16_t { kPCM = 0, kAC3 = 1, kDTS512 = 11, kDTS1024 = 12, kDTS2048 = 13 };

    bool Fill();
    void Append(const AVFrameAudio& frame);
    void AppendAC3(const AVFrameAudio& frame);
    bool AppendDTSBurst(const AVFrameAudio& frame);
    void AppendBurst(DataType type, std::span<const uint8_t> payload, size_t periodFrames);
    void AppendPCM(const AVFrameAudio& frame);
    void AppendLimited(const platform::AudioFrame& frame);
    std::span<int16_t> Extend(DataType type, size_t words);
    int64_t ToTicks(size_t words) const;

    AVAudioProvider& provider_;
    PassThroughFormat format_;      // of the words that wait
    TCounted<AVFrameAudio> other_;  // the next frame, which has another one
    PCMDecoder decoder_;
    platform::AudioLimiter limiter_;
    std::unique_ptr<AC3DecoderContext> converter_;
    std::vector<int16_t> words_;
    DataType dataType_ = kPCM;
    int64_t endPTS_ = 0, endCTS_ = 0;  // of the words that wait
};

}  // namespace av
