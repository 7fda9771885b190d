// What a sample description says to a decoder: the coding, its private data in the decoder's form, sizes.
#pragma once

#include "core/Status.h"
#include "platform/codecs/CodecParameters.h"

#include <span>

/// The codec's name is empty when nothing decodes the description.
platform::CodecParameters DescribePictureCodec(std::span<const uint8_t> description);
platform::CodecParameters DescribeAudioCodec(std::span<const uint8_t> description);

/// The wave format that AVI's and Matroska's descriptions carry along: 'strf', or an atom named after the
/// format inside 'wave'. Empty when there is none.
std::span<const uint8_t> FindWaveFormat(std::span<const uint8_t> soundDescription);

/// Header packets in atoms ('vCtH', 'tCtH', …) as decoders take them: laced in one block. Empty when one is
/// missing.
std::vector<uint8_t> JoinXiphHeaders(std::span<const uint8_t> atoms);

/// Most descriptions have 16 bits for the rate. A higher one is 0 there, has lost its top or was halved until
/// it fitted, and the media's time scale tells it.
inline int32_t RecoverSampleRate(const platform::CodecParameters& codec, int32_t timeScale) {
    const int32_t stated = codec.sampleRate;
    if (timeScale <= 0xFFFF || timeScale > 768'000) return stated;
    int32_t halved = timeScale;
    while (halved > 0xFFFF) halved /= 2;
    // Of PCM nothing else would contradict a time scale that is only finer.
    const bool wasHalved = stated == halved && !codec.codec.starts_with("pcm_");
    return stated == 0 || stated == (timeScale & 0xFFFF) || wasHalved ? timeScale : stated;
}
