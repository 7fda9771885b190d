// AC-3 and E-AC-3, one sync frame at a time: into PCM of a chosen layout, or into AC-3 for a digital output.
#pragma once

#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "media/bitstream/AC3Headers.h"
#include "platform/codecs/Decoders.h"
#include "platform/codecs/Encoders.h"
#include "platform/codecs/Speakers.h"

#include <vector>

namespace av {

inline constexpr int32_t kAC3FrameSamples = 1536;
inline constexpr int32_t kMaxAC3FrameSize = 4096;

struct AC3Output {
    int32_t mode = 2;     // acmod: 0 and 2 L R, 1 C, 3 L C R, 4 L R S, 5 L C R S, 6 L R Ls Rs, 7 L C R Ls Rs
    bool hasLFE = false;  // comes last
    // From 0 to 1: on the center and on the surround channels where they are mixed into others, and on
    // everything.
    double centerScale = 1, surroundScale = 1, scale = 1;

    std::vector<platform::Speaker> GetSpeakers() const;
};

/// For one thread at a time. Decodes to stereo until it is told otherwise.
class AC3DecoderContext {
public:
    /// A mode above 7 is stereo, a scale outside 0 to 1 is 1.
    void SetOutput(AC3Output output);
    const AC3Output& GetOutput() const { return output_; }

    /// Answers the bytes of interleaved samples: none for an unreadable header and for further substreams,
    /// silence for a frame that is cut off or damaged.
    int32_t DecodeFrame(std::span<const uint8_t> frame, bool floatOutput, void* output);
    /// The same in the stream's own layout.
    DecodedFrame Decode(std::span<const uint8_t> frame);
    /// The last samples were such silence.
    bool WasFrameLost() const { return wasFrameLost_; }
    /// Writes an AC-3 frame of at most kMaxAC3FrameSize whenever 1536 samples have come; else answers 0.
    int32_t ConvertToAC3(std::span<const uint8_t> frame, uint8_t* output);

private:
    platform::AudioFrame DecodeWhole(std::span<const uint8_t> frame, const AC3FrameInfo& info);
    int32_t EncodePending(const AC3FrameInfo& info, uint8_t* output);

    AC3Output output_;
    std::unique_ptr<platform::AudioDecoder> decoder_;
    std::vector<float> mixed_;
    bool wasFrameLost_ = false;

    std::unique_ptr<platform::Encoder> encoder_;
    AC3FrameInfo encoderInput_;
    std::vector<std::vector<float>> pending_;  // for each channel
    bool hasDecodedPending_ = false;
};

inline void AC3DecoderSetOutput(AC3DecoderContext& context, const AC3Output& output) {
    context.SetOutput(output);
}
inline int32_t AC3DecodeFrame(AC3DecoderContext& context, std::span<const uint8_t> frame, bool floatOutput,
                              void* output) {
    return context.DecodeFrame(frame, floatOutput, output);
}
inline int32_t ConvertEAC3ToAC3(AC3DecoderContext& context, std::span<const uint8_t> frame, uint8_t* output) {
    return context.ConvertToAC3(frame, output);
}
constexpr bool IsEAC3ConverterAvailable() {
    return true;
}

}  // namespace av
