// The description of a video track's samples, as movies keep it: fixed fields in the processor's byte order,
// then extension atoms, which are big-endian.
#pragma once

#include "core/Errors.h"
#include "media/H264Headers.h"
#include "media/MPEG4VideoHeaders.h"
#include "media/VC1Headers.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

/// Fill in what matters, add extensions, then take the bytes.
struct ImageDescription {
    static constexpr size_t kFixedSize = 86;

    OSType format = 0;
    uint16_t version = 0;
    uint16_t revision = 0;
    OSType vendor = 0;
    uint32_t temporalQuality = 512;
    uint32_t spatialQuality = 512;
    uint16_t width = 0;
    uint16_t height = 0;
    std::string name;  // at most 31 characters
    uint16_t depth = 24;
    std::vector<uint8_t> extensions;

    void AddExtension(OSType type, std::span<const uint8_t> body);
    std::vector<uint8_t> GetBytes() const;
};

// Descriptions for streams that have none; empty when the record lacks what they need.
std::vector<uint8_t> MakeH264ImageDescription(const H264StreamInfo& info, OSType codec, OSType manufacturer,
                                              const std::string& name = {});
std::vector<uint8_t> MakeMPEG4ImageDescription(const MPEG4StreamInfo& info, OSType codec, OSType manufacturer,
                                               const std::string& name = {});
std::vector<uint8_t> MakeVC1ImageDescription(const VC1StreamInfo& info, OSType codec, OSType manufacturer);
/// Of a Windows bitmap header with the codec's data behind it; the codec is the header's compression code.
std::vector<uint8_t> MakeStrfImageDescription(std::span<const uint8_t> bitmapHeader, OSType manufacturer);
