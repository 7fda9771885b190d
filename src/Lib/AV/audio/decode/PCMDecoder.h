// One face for the decoders of all audio codings.
#pragma once

#include "Lib/AV/audio/decode/PCMTarget.h"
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
    std::span<const int16_t> DecodeToInt16(AVAudioIndex id, std::span<const uint8_t> frame);
    /// The next frame doesn't continue the last.
    void Flush();

private:
    struct Decoders;

    template <class Sample>
    std::span<const Sample> Decode(AVAudioIndex id, std::span<const uint8_t> frame,
                                   std::vector<Sample>& buffer);
    int32_t Decode(AVAudioIndex id, std::span<const uint8_t> frame, const PCMTarget& out);
    int32_t DecodeMPEGAudio(std::span<const uint8_t> frame, const PCMTarget& out);
    int32_t DecodeAAC(std::span<const uint8_t> frame, uint32_t format, const PCMTarget& out);

    const std::unique_ptr<Decoders> decoders_;
    bool isImplicitSBR_ = false;
    std::vector<float> floats_;
    std::vector<int16_t> integers_;
};

}  // namespace av
