// What a decoder has to know before the first frame, and what a picture looks like, out of sample
// descriptions. All take descriptions in either byte order and answer nothing for what is missing or
// malformed.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

/// The 'avcC' record; for parameter sets that stand in atoms of their own, those behind start codes.
std::vector<uint8_t> GetAVCDecoderConfig(std::span<const uint8_t> imageDescription);

/// The same parameter sets behind start codes, whichever way the description has them.
struct AVCStartCodeConfig {
    std::vector<uint8_t> parameterSets;
    int nalLengthSize = 4;  // of the samples
};
AVCStartCodeConfig GetAVCStartCodeConfig(std::span<const uint8_t> imageDescription);

/// The headers of MPEG-4 video, from the start code of a video object or above on.
std::vector<uint8_t> GetMPEG4VideoConfig(std::span<const uint8_t> imageDescription);

/// The sequence headers of VC-1 and Windows Media video.
std::vector<uint8_t> GetVC1DecoderConfig(std::span<const uint8_t> imageDescription);

/// The same as a decoder of streams takes them: beginning with a start code. The simple and main profiles
/// have none of their own, and get one with the size behind it.
std::vector<uint8_t> GetVC1StartCodeConfig(std::span<const uint8_t> imageDescription);

/// The AudioSpecificConfig of AAC.
std::vector<uint8_t> GetMPEG4AudioConfig(std::span<const uint8_t> soundDescription);

/// What the 'esds' atom holds by ISO/IEC 14496-1; -1 without one.
int GetESDSObjectTypeIndication(std::span<const uint8_t> imageDescription);

/// The width and the height of a pixel, out of the 'pasp' atom.
struct PixelSpacing {
    int32_t horizontal, vertical;
};
std::optional<PixelSpacing> GetPixelSpacing(std::span<const uint8_t> imageDescription);
/// Height of a pixel divided by its width; 0 when the description doesn't say.
double GetPixelAspectFromDescription(std::span<const uint8_t> imageDescription);

struct FieldInfo {
    uint8_t count = 1, ordering = 0;
};
std::optional<FieldInfo> GetFieldInfo(std::span<const uint8_t> imageDescription);

struct ColorInfo {
    uint16_t primaries = 0, transferFunction = 0, matrix = 0;
    bool isFullRange = false;
};
/// Out of 'colr' atoms of both kinds, that of QuickTime and that of ISO/IEC 14496-12.
std::optional<ColorInfo> GetColorInfo(std::span<const uint8_t> imageDescription);
