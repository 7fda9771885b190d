// One face for the decoders of all audio codings.
#pragma once

#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "Lib/AV/core/frames/AVFrameAudio.h"
#include "Lib/AV/core/frames/AVStreamFormatTable.h"

#include <memory>

namespace av {

/// The coding that the frame says it has.
AVAudioIndex GetAudioIndex(const AVFrameAudio& frame);
/// Of AAC that may hide band replication, rate and samples are doubled; other formats stay.
AVAudioFormatInfo WithImplicitSBR(AVAudioFormatInfo format);

/// Makes each coding's decoder when it is first needed, and keeps it. For one thread at a time.
class PCMDecoder {
public:
    PCMDecoder();
    ~PCMDecoder();

    void SetImplicitSBR(bool isOn) { isImplicitSBR_ = isOn; }
    /// Interleaved stereo, valid until the next call. A frame that can't be decoded is silence of its length,
    /// or nothing when not even that is known.
    std::span<const float> DecodeToFloat(AVAudioIndex id, std::span<const uint8_t> frame);
    /// The next frame doesn't continue the last.
    void Flush();

private:
    struct Decoders;

    std::span<const float> DecodeMPEGAudio(std::span<const uint8_t> frame);
    DecodedFrame Decode(AVAudioIndex id, std::span<const uint8_t> frame);
    DecodedFrame DecodeAAC(std::span<const uint8_t> frame, uint32_t format);
    DecodedFrame DecodeLPCM(std::span<const uint8_t> frame, uint32_t kind);

    const std::unique_ptr<Decoders> decoders_;
    bool isImplicitSBR_ = false;
    StereoMixer mixer_;
    std::vector<float> mpegSamples_;
};

}  // namespace av
