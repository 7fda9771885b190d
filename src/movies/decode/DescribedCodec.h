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

/// Most descriptions have 16 bits for the rate. A higher one is 0 there or has lost its top, and the media's
/// time scale tells it.
constexpr int32_t RecoverSampleRate(int32_t stated, int32_t timeScale) {
    return timeScale > 0xFFFF && timeScale <= 768'000 && (stated == 0 || stated == (timeScale & 0xFFFF))
               ? timeScale
               : stated;
}
