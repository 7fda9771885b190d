// What the codes in AVI files mean here: codecs, chunk identifiers, languages.
#pragma once

#include "core/Status.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

/// MPEG-1 and MPEG-2 video, in any letter case.
bool IsMPEGVideoFourCC(OSType code);

/// '01wb' for the characters "wb" and stream 1, in digits of that base.
OSType MakeAVIChunkID(std::string_view characters, int streamNumber, int base = 10);

/// Three letters in the low 24 bits; 0 for none.
uint32_t AVILanguageCode(uint16_t value);

/// A 'strf' chunk of pictures: a Windows bitmap header of 40 bytes, then colors or the codec's data.
struct AVIBitmapFormat {
    static constexpr size_t kSize = 40;
    explicit AVIBitmapFormat(std::span<const uint8_t> format);

    int32_t width, height;
    int bitsPerPixel;
    OSType compression;  // small numbers read as in the file: 1 is 0x01000000
    uint32_t colorsUsed;
    std::span<const uint8_t> extraData;
};
/// Pictures that lie over others and carry their times.
bool IsAVISubtitle(OSType compression);

/// A 'strf' chunk of audio: a wave format.
struct AVIWaveFormat {
    static constexpr size_t kSize = 18;
    explicit AVIWaveFormat(std::span<const uint8_t> format);
    bool IsVorbis() const;
    bool IsPCM() const;  // of any kind

    int tag;  // of the extension when there is one
    int channels, sampleRate, bytesPerSecond, blockAlign, bitsPerSample;
    int mpegLayer = 0;  // as flags: 1, 2 and 4 for the layers; 0 unless the format says
    std::span<const uint8_t> extraData;
};

/// `isPAL` decides for DV only.
OSType MapAVIVideoCodec(const AVIBitmapFormat& format, bool isPAL);
OSType MapAVIAudioCodec(const AVIWaveFormat& format);
