// The records that pass between a caller, the dispatcher and the libraries loaded at run time.
#pragma once

#include "core/Status.h"
#include "media/PictureConversion.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace av {

// Codec kinds.
inline constexpr OSType kCodecMPEG1Video = FourCC("m1vd"), kCodecMPEG2Video = FourCC("m2vd"),
                        kCodecMPEG4Video = FourCC("m4vd"), kCodecH264 = FourCC("h26d"),
                        kCodecH263 = FourCC("h63d"), kCodecVC1 = FourCC("wmvd"),
                        kCodecH264Encoder = FourCC("h26e"), kCodecMPEGAudio = FourCC("m2ad");

// Picture formats.
inline constexpr OSType kPicturePlanar420 = FourCC("y420");
inline constexpr OSType kPicture2vuy = FourCC("2vuy");    // Cb Y Cr Y
inline constexpr OSType kPictureYuvs = FourCC("yuvs");    // Y Cb Y Cr
inline constexpr OSType kPictureRGB565 = FourCC("L565");  // little-endian

/// Encoders: units behind lengths of four bytes instead of start codes.
inline constexpr OSType kBitstreamLengthPrefixed = FourCC("avc1");

struct CodecEncoderParameters {
    int32_t reserved0 = 0;
    int32_t averageBitRate = 0, peakBitRate = 0;  // bits per second
    int32_t reserved1[13] = {};
    int32_t keyFrameInterval = 0;  // in frames; below 1: one second
    int32_t reserved2 = 0;
    int32_t bFrameCount = 0;  // negative: two
    int32_t reserved3[4] = {};
    int32_t searchRangeScale = 0;  // in 1024ths of what the level allows
    // Written into the sequence parameter set when the first is not 0.
    int32_t hasTimingInfo = 0, fixedFrameRate = 0, numUnitsInTick = 0, timeScale = 0;
    int32_t reserved4[8] = {};
    int32_t keepsKeyFrameInterval = 0;  // also with B frames
    int32_t vendorValue = 0;
};

/// How a picture's fields are shown.
struct CodecFieldOrder {
    int32_t interlaced = 0;  // encoders: 0 progressive, 1 interlaced frames, 2 field pairs
    int32_t topFieldFirst = 0;
    int32_t repeatFields = 0;  // 0, 1 (three fields), 2 (frame doubling) or 4 (tripling)

    bool operator==(const CodecFieldOrder&) const = default;
};

/// Opens a codec; its copy in the codec is the context, which decoders keep current.
struct CodecDescription {
    int32_t version = 1;
    OSType codecKind = 0;
    OSType bitstreamForm = 0;
    int32_t codecDataLength = 0;
    std::array<uint8_t, 1024> codecData = {};
    OSType pictureFormat = 0;
    int32_t width = 0, height = 0;  // decoders report 1088 lines as 1080
    int32_t rowBytes = 0;           // of the caller's buffer for packed pictures
    float inversePixelRatio = 0;    // width / height of a pixel; 0 unknown
    float frameRate = 0;
    CodecEncoderParameters encoder = {};
    CodecFieldOrder fields = {};
    int32_t sampleRate = 0, bitRate = 0, channels = 0;
};
static_assert(sizeof(CodecDescription) == 1240 && offsetof(CodecDescription, pictureFormat) == 1040 &&
              offsetof(CodecDescription, encoder.keyFrameInterval) == 1128 &&
              offsetof(CodecDescription, encoder.hasTimingInfo) == 1160 &&
              offsetof(CodecDescription, fields) == 1216);

/// A planar 4:2:0 picture in the decoder's memory, valid until the decoder's next call.
using CodecPicturePlanes = ConstPicturePlanes;
/// What a decoder answers when it has filled a CodecPicturePlanes.
inline constexpr int32_t kCodecPlanarResult = 24;

inline constexpr int64_t kUnknownInput = -1;

struct CodecContext {
    CodecDescription description;
    /// The input that the last picture came from; inputs that aren't empty are counted from 0.
    int64_t pictureInput = kUnknownInput;
};

}  // namespace av
