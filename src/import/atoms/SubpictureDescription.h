// DVD subpictures in movies: their colors, and the description whose text header is that of a VobSub index.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct SubpictureInfo {
    int32_t width = 0, height = 0;
    std::array<uint32_t, 16> palette{};  // 0x00YYCrCb; 0 for an empty entry
};

/// From an 'mp4s' description with a DVD palette, or one with a VobSub index. None without 16 colors.
std::optional<SubpictureInfo> GetSubpicturePalette(std::span<const uint8_t> description);

/// The 'SPU ' description, big-endian as files store it.
std::vector<uint8_t> BuildSPUDescription(const SubpictureInfo& info);
std::string FormatVobSubIdxHeader(const SubpictureInfo& info);

/// ITU-R BT.601, studio range.
uint32_t RGBToYCrCb(uint32_t rgb);
uint32_t YCrCbToRGB(uint32_t yCrCb);
