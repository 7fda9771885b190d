/*
 * Translates the header records of the audio parsers into one common format description, and
 * stores decoded samples in the frame. The MPEG audio header record already carries a duration and
 * goes through its own path with a codec lookup; AAC, DTS, MLP and DRA share a template that
 * derives the duration. Each Set function replaces the whole description, so nothing of an earlier
 * format survives.
 */
#include "Lib/AV/core/frames/AVFrameAudio.h"

#include "core/Errors.h"
#include "core/MediaTime.h"
#include "media/bitstream/AACHeaders.h"
#include "media/bitstream/DRAHeaders.h"
#include "media/bitstream/DTSHeaders.h"
#include "media/bitstream/MLPHeaders.h"
#include "media/bitstream/MPEGAudioHeaders.h"

#include <algorithm>

namespace av {
namespace {

AVAudioCodec CodecOf(const MPEGAudioHeaderInfo& header) {
    // For LPCM the code names only the family, so the kind decides which variant it is.
    switch (header.codec == FourCC("lpcm") ? header.lpcmKind : header.codec) {
        case FourCC("m1a "):
            return kAudioCodecMPEG1;
        case FourCC("m2a "):
            return kAudioCodecMPEG2;
        case FourCC("ac-3"):
            return kAudioCodecAC3;
        case FourCC("ec-3"):
            return kAudioCodecEAC3;
        case FourCC("mlp "):
            return kAudioCodecMLP;
        case FourCC("dra1"):
            return kAudioCodecDRA;
        case FourCC("dts "):
            return kAudioCodecDTS;
        case FourCC("pcms"):
            return kAudioCodecS302M;
        case FourCC("pcmv"):
            return kAudioCodecBluRayLPCM;
        case FourCC("pcmd"):
            return kAudioCodecDVDLPCM;
        case FourCC("pcmh"):
            return kAudioCodecHDDVDLPCM;
    }
    // Code 0 means no codec and passes as kAudioCodecNone, for which AVFrameAudio::GetCodecId
    // falls back on the frame type. Any other unmatched code throws, and so does LPCM of an
    // unknown kind.
    if (header.codec != 0) ThrowLException(kErrBadParameter);
    return kAudioCodecNone;
}

// The frame size is a separate argument because the records name that field differently: frameSize
// for DTS, frameLength for the others.
template <class Info>
AVAudioFormatInfo FormatOf(const Info& info, AVAudioCodec codec, int32_t frameSize, int32_t offset) {
    // Whole ticks, rounded down: with 90 kHz ticks, 1024 samples at 48000 Hz give 1920, and at
    // 44100 Hz 2089 instead of 2089.8. Adding up these durations therefore drifts at such rates. A
    // sample rate of 0 gives 0 rather than a division by zero.
    const int64_t duration =
        info.sampleRate > 0 ? info.samplesPerFrame * kTicksPerSecond / info.sampleRate : 0;
    return {.headerOffset = offset,
            .frameSize = frameSize,
            .frameDuration = int32_t(duration),
            .outputChannels = info.channels,
            .sourceChannels = info.channels,
            .sampleRate = info.sampleRate,
            .bitRate = info.bitRate / 1000,
            .samplesPerFrame = info.samplesPerFrame,
            .subFormat = -1,
            .codec = codec};
}

}  // namespace

// The new value is complete before it is assigned, so when CodecOf throws, the old format stays
// intact. The bit rate is taken over as it is, whereas FormatOf divides its own by 1000.
void AVAudioFormatInfo::SetFromHeader(const MPEGAudioHeaderInfo& header) {
    *this = {.headerOffset = header.headerOffset,
             .frameSize = header.frameLength,
             .frameDuration = header.duration,
             .outputChannels = header.channels,
             .sourceChannels = header.codedChannels,
             .sampleRate = header.sampleRate,
             .bitRate = header.bitRate,
             .lpcmHeaderLength = header.lpcmHeaderLength,
             .samplesPerFrame = header.samplesPerFrame,
             .subFormat = header.layer,
             .codec = CodecOf(header)};
}

void AVAudioFormatInfo::SetFromAAC(const AACFrameInfo& info, int32_t offset) {
    // LOAS framing means LATM; whatever else the parser reports is taken for ADTS.
    const bool isLATM = info.format == FourCC("loas");
    *this = FormatOf(info, isLATM ? kAudioCodecLATM : kAudioCodecADTS, info.frameLength, offset);
}

void AVAudioFormatInfo::SetFromDTS(const DTSFrameInfo& info, int32_t offset) {
    *this = FormatOf(info, kAudioCodecDTS, info.frameSize, offset);
}

void AVAudioFormatInfo::SetFromMLPHeader(const MLPFrameInfo& info, int32_t offset) {
    *this = FormatOf(info, kAudioCodecMLP, info.frameLength, offset);
}

void AVAudioFormatInfo::SetFromDRAHeader(const DRAFrameInfo& info, int32_t offset) {
    *this = FormatOf(info, kAudioCodecDRA, info.frameLength, offset);
}

// The discard mark is atomic, so it is read as a value. The decoded samples are copied too, which
// makes cloning a decoded frame costlier than cloning a coded one.
AVFrameAudio::AVFrameAudio(const AVFrameAudio& other)
    : AVFrame(other),
      format_(other.format_),
      pcm_(other.pcm_),
      isMultichannel_(other.isMultichannel_),
      hostTime_(other.hostTime_),
      isDiscarded_(other.IsDiscarded()) {}

// SetPCM alone leaves the layout as it was, at first the default of the frame type. A decoder
// whose output differs from that must come through here.
void AVFrameAudio::SetPCMWithLayout(std::span<const float> samples, bool isMultichannel) {
    SetPCM(samples);
    isMultichannel_ = isMultichannel;
}

void AVFrameAudio::SetPCMFromInt16(std::span<const int16_t> samples) {
    pcm_.resize(samples.size());
    // Scales to -1 up to just below 1: -32768 becomes -1, 16384 becomes 0.5 and 32767 about
    // 0.99997.
    std::ranges::transform(samples, pcm_.begin(), [](int16_t sample) { return sample / 32768.0f; });
}

}  // namespace av
