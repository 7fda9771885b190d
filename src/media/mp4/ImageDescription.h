// Image descriptions for MPEG streams, which have none of their own.
#pragma once

#include "media/bitstream/H264Headers.h"
#include "media/bitstream/MPEG4VideoHeaders.h"
#include "media/bitstream/VC1Headers.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

// Empty when the record lacks what they need.
std::vector<uint8_t> MakeH264ImageDescription(const H264StreamInfo& info, OSType codec, OSType manufacturer,
                                              std::string_view name = {});
std::vector<uint8_t> MakeMPEG4ImageDescription(const MPEG4StreamInfo& info, OSType codec, OSType manufacturer,
                                               std::string_view name = {});
std::vector<uint8_t> MakeVC1ImageDescription(const VC1StreamInfo& info, OSType codec, OSType manufacturer);
/// Of a Windows bitmap header with the codec's data behind it; the codec is the header's compression code.
std::vector<uint8_t> MakeStrfImageDescription(std::span<const uint8_t> bitmapHeader, OSType manufacturer);
