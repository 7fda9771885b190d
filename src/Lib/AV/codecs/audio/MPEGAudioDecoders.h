// Three interchangeable decoders of MPEG-1/2 audio into stereo.
#pragma once

#include "Lib/AV/codecs/CodecInstance.h"
#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "Lib/AV/mpegaudio/MPAudioVector.h"

namespace av {

inline constexpr int32_t kMaxMPEGAudioFrameSamples = 1152;

/// For one thread at a time.
class MPEGAudioDecoder {
public:
    MPEGAudioDecoder() = default;
    virtual ~MPEGAudioDecoder() = default;
    MPEGAudioDecoder(const MPEGAudioDecoder&) = delete;

    /// Always answers the frame's samples of two channels; 1152 for an unreadable header.
    int32_t DecodeFrame(std::span<const uint8_t> frame, bool floatOutput, void* output);

private:
    /// The frame is whole. False leaves it to be silence.
    virtual bool Decode(const MPAudioHeaderInfo& header, std::span<const uint8_t> frame, bool floatOutput,
                        void* output) = 0;
};

/// 'MAFF': the MPEG-4 library; all three layers.
class MPEGAudioLibraryDecoder : public MPEGAudioDecoder {
    bool Decode(const MPAudioHeaderInfo&, std::span<const uint8_t>, bool, void*) override;

    CodecInstance codec_;
    std::array<int16_t, 2 * kMaxMPEGAudioFrameSamples> samples_;
};

/// 'MAMD': our vector decoders; Layers I and II, whose CRC isn't checked.
class MPEGAudioVectorDecoder : public MPEGAudioDecoder {
    bool Decode(const MPAudioHeaderInfo&, std::span<const uint8_t>, bool, void*) override;

    MPAudioVectorHeader header_;
    MPAudioVectorState layer1_{header_}, layer2_{header_};
    std::vector<uint8_t> payload_;
};

/// 'MAQT': the registered component of the frame's layer.
class MPEGAudioQTDecoder : public MPEGAudioDecoder {
    bool Decode(const MPAudioHeaderInfo&, std::span<const uint8_t>, bool, void*) override;

    std::unique_ptr<platform::AudioDecoder> decoder_;
    MPAudioHeaderInfo configured_;
    StereoMixer mixer_;
};

}  // namespace av
