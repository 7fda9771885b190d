// The audio of tracks whose samples are whole DV frames: it lies scattered over the frame.
#pragma once

#include "movies/decode/SampleAdapter.h"

#include <optional>

/// How a DV frame holds its audio (IEC 61834-2, SMPTE 314M: the AAUX source pack).
struct DVAudioFormat {
    int sampleRate = 48000;
    int samples = 0;       // of each channel, in this frame
    bool is12Bit = false;  // compressed to 12 bits, two channels side by side
    bool is625Lines = false;

    static std::optional<DVAudioFormat> Read(std::span<const uint8_t> frame);
};

/// The frame's first two channels side by side, 16 bits little-endian; empty when it has no audio.
std::vector<uint8_t> ReadDVAudio(std::span<const uint8_t> frame);

std::unique_ptr<SampleAdapter> MakeDVAudioAdapter(platform::CodecParameters parameters);
