// What a decoder must know before its first packet.
#pragma once

#include <cstdint>
#include <limits>
#include <string>
#include <vector>

namespace platform {

struct Rational {
    int32_t numerator = 0, denominator = 1;
    double AsDouble() const { return denominator ? double(numerator) / denominator : 0; }
    bool operator==(const Rational&) const = default;
};

/// Stands for a time that nobody knows.
inline constexpr int64_t kNoTime = std::numeric_limits<int64_t>::min();

enum class StreamKind { Unknown, Video, Audio, Subtitle, Data, Attachment };

/// Color facts by the code points of ITU-T H.273; 2 means unspecified.
struct ColorDescription {
    uint8_t primaries = 2, transfer = 2, matrix = 2;
    bool fullRange = false;
    bool operator==(const ColorDescription&) const = default;
};

/// Which of a picture's two fields is shown first.
enum class FieldOrder { Unknown, Top, Bottom };

struct CodecParameters {
    StreamKind kind = StreamKind::Unknown;
    std::string codec;  // short name of the coding, as ffprobe prints it: "h264", "aac", "pcm_s16le"
    uint32_t tag = 0;   // the container's code for it as stored, little-endian; 0 when it has none
    std::vector<uint8_t> extradata;  // headers that stand outside the packets, in the coding's own form
    int64_t bitRate = 0;
    int profile = -99, level = -99;  // -99 unknown
    Rational timeBase = {0, 1};      // seconds in one tick of the packets' times; 0 unknown

    int width = 0, height = 0;
    std::string pixelFormat;  // short name ("yuv420p") for codings that need it told; empty elsewhere
    Rational pixelAspect;     // width over height of a pixel; 0 unknown
    ColorDescription color;
    FieldOrder fields = FieldOrder::Unknown;  // Unknown also for whole pictures
    std::vector<uint32_t> palette;            // 0xAARRGGBB, for codings whose palette the container keeps

    int sampleRate = 0, channels = 0;
    uint64_t channelLayout = 0;  // bit mask in WAVE order; 0 unknown
    int bitsPerSample = 0;       // as coded: also the depth of a picture in codings that need it told
    int blockAlign = 0;          // bytes of one block of audio
    int samplesPerFrame = 0;     // 0 unknown or varying
};

}  // namespace platform
