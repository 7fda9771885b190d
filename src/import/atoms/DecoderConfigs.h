// What a decoder has to know before the first frame, and what a picture looks like, out of sample
// descriptions. All take descriptions in either byte order and answer nothing for what is missing or
// malformed.
#pragma once

#include "core/Errors.h"
#include "core/Handle.h"

#include <optional>
#include <span>
#include <vector>

/// The headers of MPEG-4 Part 2 video, from a start code on.
std::vector<uint8_t> GetMPEG4VideoConfig(std::span<const uint8_t> imageDescription);

enum class AVCForm { kRecord, kStartCodes };
struct AVCDecoderConfig {
    std::vector<uint8_t> bytes;
    int lengthSize = 4;  // of the frames' units
};
/// The 'avcC' record, or its parameter sets behind start codes. Sets that stand in atoms of their own always
/// have start codes.
AVCDecoderConfig GetAVCDecoderConfig(std::span<const uint8_t> imageDescription, AVCForm form);

enum class VC1Form { kStored, kDecoder };
struct VC1DecoderConfig {
    std::vector<uint8_t> bytes;
    uint32_t word1 = 0, word2 = 0;  // of the 'ASF ' atom, as stored
};
/// The sequence headers; for decoders with start codes, and with the size in front for the simple profiles.
VC1DecoderConfig GetVC1DecoderConfig(std::span<const uint8_t> imageDescription, VC1Form form);

/// The AudioSpecificConfig of AAC.
std::vector<uint8_t> GetMPEG4AudioConfig(std::span<const uint8_t> soundDescription);

/// What the 'esds' atom holds by ISO/IEC 14496-1; -1 without one.
int GetESDSObjectTypeIndication(std::span<const uint8_t> imageDescription);

/// Height of a pixel divided by its width; 0 when the description doesn't say.
double GetPixelAspectFromDescription(std::span<const uint8_t> imageDescription);

struct FieldInfo {
    uint8_t count = 1, ordering = 0;
};
std::optional<FieldInfo> GetFieldInfo(std::span<const uint8_t> imageDescription);

struct ColorInfo {
    uint16_t primaries = 0, transferFunction = 0, matrix = 0;
};
std::optional<ColorInfo> GetColorInfo(std::span<const uint8_t> imageDescription);

/// For pictures that the program hands over itself. Row bytes, pixel aspect and field count of 0 are left
/// out.
Handle BuildImageDescription(OSType format, int width, int height, int rowBytes, double pixelAspect,
                             const FieldInfo& fields = {0, 0});

/// The sound format's code for linear PCM; flags as ImporterAudioInfo has them.
OSType LPCMFormatFromFlags(int bitsPerSample, int formatFlags);
