// What the headers of an MPEG-1 or MPEG-2 video stream say. MPEG-1 streams get the values that the extensions
// would give.
#pragma once

#include <array>
#include <cstdint>

namespace av {

using MDQuantMatrix = std::array<uint8_t, 64>;

struct MDQuantMatrices {
    MDQuantMatrix intra, chromaIntra, nonIntra, chromaNonIntra;
};

struct MDSequenceHeader {
    double pelAspectRatio = 0;  // height of a pel over its width
    double frameRate = 0;
    double bitRate = 0;  // bits per second; 0: not stated
    int32_t width = 0, height = 0;
    int32_t displayWidth = 0, displayHeight = 0;  // 0: not stated
    int32_t aspectRatioCode = 0;
    int32_t frameRateCode = 0;
    int32_t vbvBufferSize = 0;
    int32_t videoFormat = 5;
    bool isMPEG2 = false;
    bool constrainedParameters = false;
    bool progressiveSequence = false;
    bool lowDelay = false;
    uint8_t colorPrimaries = 0, transferCharacteristics = 0, matrixCoefficients = 0;
    int32_t chromaFormat = 0;  // 1: 4:2:0, 2: 4:2:2, 3: 4:4:4
    int32_t profileAndLevel = 0;
    MDQuantMatrices rasterMatrices{};
    std::array<MDQuantMatrices, 2> scanMatrices{};  // by alternate_scan, in the order of that scan
};

struct MDGOPHeader {
    const MDSequenceHeader* sequence = nullptr;
    uint32_t timeCode = 0x80000;  // 25 bits as coded
    bool closedGOP = false;
    bool brokenLink = false;
};

enum MDPictureStructure : int32_t { kMDTopField = 1, kMDBottomField = 2, kMDFrame = 3 };
enum MDPictureCodingType : int32_t { kMDIntra = 1, kMDPredicted = 2, kMDBidirectional = 3 };

/// How far a picture can be trusted, given what it was predicted from.
enum MDValidity : uint8_t {
    kMDComplete = 1,   // nothing of it or of its references is known to be missing
    kMDDecodable = 2,  // its references were there; without this its slices are passed over
    kMDAllValid = 7,
};

/// What travels with a picture to whoever receives it.
struct MDPictureInfo {
    int64_t accessPosition = 0;  // in bits: the sequence or GOP header that belongs to the picture, or itself
    int64_t picturePosition = 0;  // in bits
    int32_t structure = 0;        // MDPictureStructure
    int32_t codingType = 0;       // MDPictureCodingType
    int32_t displayCount = 1;     // frame periods of a progressive sequence
    bool topFieldFirst = true;
    bool repeatFirstField = false;
    bool progressiveFrame = false;
    bool isReference = false;
    uint8_t validity = 0;  // MDValidity
    uint16_t temporalReference = 0;
    uint16_t vbvDelay = 0;
};

struct MDPictureHeader : MDPictureInfo {
    const MDGOPHeader* gop = nullptr;
    std::array<bool, 2> fullPelVector{};            // forward, backward
    std::array<std::array<uint8_t, 2>, 2> fCode{};  // [forward, backward][horizontal, vertical]
    int32_t intraDCPrecision = 0;                   // 0 to 3: 8 to 11 bits
    bool framePredFrameDCT = false;
    bool concealmentMotionVectors = false;
    bool qScaleType = false;
    bool intraVLCFormat = false;
    bool alternateScan = false;

    const MDSequenceHeader& GetSequence() const { return *gop->sequence; }
    bool IsFrame() const { return structure == kMDFrame; }
};

struct MDSliceHeader {
    int32_t verticalPosition = 0;  // 1 to 175
    int32_t quantiserScale = 0;    // mapped
};

}  // namespace av
