// One coded audio frame, its format, and later its decoded samples.
#pragma once

#include "Lib/AV/core/frames/AVFrame.h"

struct AACFrameInfo;
struct DRAFrameInfo;
struct DTSFrameInfo;
struct MLPFrameInfo;
struct MPEGAudioHeaderInfo;

namespace av {

enum AVAudioCodec : int32_t {
    kAudioCodecNone = 0,
    kAudioCodecMPEG1 = 1,
    kAudioCodecMPEG2 = 2,
    kAudioCodecAC3 = 5,
    kAudioCodecEAC3,
    kAudioCodecMLP,
    kAudioCodecDRA,
    kAudioCodecS302M,
    kAudioCodecBluRayLPCM,
    kAudioCodecDVDLPCM,
    kAudioCodecHDDVDLPCM,
    kAudioCodecADTS,
    kAudioCodecLATM,
    kAudioCodecDTS,
};

struct AVAudioFormatInfo {
    int32_t headerOffset = 0;   // bytes before the header, where one was searched
    int32_t frameSize = 0;      // bytes
    int32_t frameDuration = 0;  // ticks, rounded down
    int32_t outputChannels = 0;
    int32_t sourceChannels = 0;
    int32_t sampleRate = 0;
    int32_t bitRate = 0;  // kbit/s
    int32_t lpcmHeaderLength = 0;
    int32_t samplesPerFrame = 0;
    int32_t subFormat = 0;  // the layer of MPEG audio; -1 for AAC, DTS, MLP and DRA
    AVAudioCodec codec = kAudioCodecNone;

    /// Throws kErrBadParameter for a codec that it doesn't know.
    void SetFromHeader(const MPEGAudioHeaderInfo& header);
    void SetFromAAC(const AACFrameInfo& info, int32_t offset = 0);
    void SetFromDTS(const DTSFrameInfo& info, int32_t offset = 0);
    void SetFromMLPHeader(const MLPFrameInfo& info, int32_t offset = 0);
    void SetFromDRAHeader(const DRAFrameInfo& info, int32_t offset = 0);

    bool IsMultichannel() const { return outputChannels > 2; }
    static bool SameFormat(const AVAudioFormatInfo& a, const AVAudioFormatInfo& b) {
        return a.codec == b.codec && a.subFormat == b.subFormat;
    }
};

/// What leaves the decoder.
struct AVAudioLayout {
    bool isMultichannel = false;
    int32_t sampleRate = 0;
    bool operator==(const AVAudioLayout&) const = default;
};

constexpr bool IsMultichannelByDefault(AVFrameType type) {
    return type == kFrameAC3 || type == kFrameDTS;
}

class AVFrameAudio : public AVFrame {
public:
    explicit AVFrameAudio(AVFrameType type) : AVFrame(type) {}
    AVFrameAudio(const AVFrameAudio& other);

    int32_t GetCodecId() const override { return format_.codec ? format_.codec : AVFrame::GetCodecId(); }
    TCounted<AVFrame> Clone() const override { return MakeCounted<AVFrameAudio>(*this); }

    const AVAudioFormatInfo& GetFormat() const { return format_; }
    void SetFormat(const AVAudioFormatInfo& format) { format_ = format; }

    // Interleaved samples.
    void SetPCM(std::span<const float> samples) { pcm_.assign(samples.begin(), samples.end()); }
    void SetPCMWithLayout(std::span<const float> samples, bool isMultichannel);
    void SetPCMFromInt16(std::span<const int16_t> samples);
    std::span<float> GetPCM() { return pcm_; }
    std::span<const float> GetPCM() const { return pcm_; }
    int32_t GetPCMSize() const { return int32_t(pcm_.size() * sizeof(float)); }  // bytes
    AVAudioLayout GetOutputInfo() const { return {isMultichannel_, format_.sampleRate}; }

    /// When the samples are to be heard, in AVMicroseconds; valid with kHasHostTime.
    int64_t GetHostTime() const { return hostTime_; }
    void SetHostTime(int64_t time) { hostTime_ = time; }
    bool IsDiscarded() const { return isDiscarded_; }
    void SetDiscarded(bool discarded) { isDiscarded_ = discarded; }

private:
    AVAudioFormatInfo format_;
    std::vector<float> pcm_;
    bool isMultichannel_ = IsMultichannelByDefault(GetType());
    int64_t hostTime_ = 0;
    std::atomic<bool> isDiscarded_ = false;
};

}  // namespace av
