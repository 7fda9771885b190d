// The messages between the program and its decoder helpers. Coded input and decoded pictures travel in shared
// memory: a message names a region by its owner's address, and the first one that does carries its
// descriptor.
//
// Caller and helper take turns, and do so on one processor: each stays there while it sleeps. Left to itself
// the scheduler wakes each beside the other, and every picture goes to another core's cache and back, which
// costs up to a quarter of its decoding. When they had to wait for that processor, the next turn is left to
// the scheduler, which finds them a better one.
#pragma once

#include "core/Status.h"

#include <bit>
#include <cstddef>
#include <span>
#include <string>

namespace av {

// Operations; the reply echoes its request's.
inline constexpr OSType kHelperCheckIn = FourCC("ckin"), kHelperCheckOut = FourCC("ckot"),
                        kHelperDecode = FourCC("decd"), kHelperKeep = FourCC("keep");

enum : OSStatus {
    kErrHelperRegion = 1,  // unknown, too small, or one too many
    kErrHelperNotConnected = 4,
    kErrHelperWrongReply = 18,
    kErrHelperDied = 0x7FFFF001,
};

inline constexpr size_t kMaxHelperRegions = 128;

// The engine's formats as the MPEG-2 helper calls them.
inline constexpr OSType kHelperPlanar = FourCC("420P"), kHelperPacked = FourCC("422I"),
                        kHelperRGB565 = FourCC("565R");

static_assert(std::endian::native == std::endian::little);
#pragma pack(push, 4)

struct HelperMessageHeader {
    uint32_t bits, size, remotePort;
    int32_t replyProcessor;     // of a request: where the caller waits
    uint32_t workMicroseconds;  // of a reply: the processor time of the thread that answers
    uint32_t id;
    uint32_t descriptorCount;
    uint32_t outOfLine[3];                            // always empty
    uint32_t portName, portPadding, portDisposition;  // the name is 1 when a region's descriptor comes along
    uint8_t representation[8];
    OSType operation;
};

struct HelperRequest {
    struct MPEG2 {
        int64_t inputNumber;  // from 1
        struct CheckIn {
            int32_t options, smallKind, largeKind;  // bit 0: coded order; the engine's output mode
            OSType format;
            int32_t priority, policy;
        } checkIn;
        uint8_t reserved[56];
    };
    struct H264 {
        int32_t value;      // check-in: priority; decoding: the library's mode
        int64_t longValue;  // check-in: policy; decoding: the input's number, from 1
    };

    HelperMessageHeader header;
    int32_t clientProcess, token;
    uint64_t regionAddress;
    uint32_t regionSize, inputOffset, inputLength;
    union {
        MPEG2 mpeg2;
        H264 h264;
    };
};

struct HelperReply {
    struct MPEG2 {
        OSType format;
        int32_t pixelFormat;
        int32_t reserved0[2];
        int32_t rowBytes[3];
        int32_t reserved1[6];
        int32_t codingType;
        uint16_t temporalReference, vbvDelay;
        int32_t reserved2;
        int32_t topFieldFirst, repeatFirstField, progressiveFrame, displayCount;
        double cropLeft, cropTop, cropRight, cropBottom;
        int32_t isHalfSize, isBottomUp;
        int32_t width, height;
        double pelAspectRatio;
        int32_t smallKind, largeKind;
        double threshold, weight;
        int32_t rowLengthTo32, isCropValid;
        int32_t rowLength;  // in pixels
        int32_t progressiveSequence;
        int64_t inputNumber;
        uint8_t reserved3[12];
    };
    struct H264 {
        int32_t reserved0[2];
        int32_t width, height, rowBytes;
        uint8_t reserved1[16];
        uint32_t pictureFlags;
        int64_t inputNumber;
        uint8_t reserved2[8];
        int32_t picStruct;
    };

    HelperMessageHeader header;
    int32_t session;
    uint64_t regionAddress;  // 0 without a picture
    uint32_t regionSize, baseOffset, outOfLineSize;
    uint32_t planeOffsets[3];
    // The status stands behind the family's picture.
    union {
        struct {
            MPEG2 picture;
            OSStatus status;
        } mpeg2;
        struct {
            H264 picture;
            OSStatus status;
        } h264;
    };
};

#pragma pack(pop)
static_assert(sizeof(HelperRequest) == 180 && offsetof(HelperRequest, regionAddress) == 72 &&
              offsetof(HelperRequest, mpeg2.checkIn) == 100 && offsetof(HelperRequest, h264.longValue) == 96);
static_assert(offsetof(HelperReply, planeOffsets) == 88 &&
              offsetof(HelperReply, mpeg2.picture.topFieldFirst) == 164 &&
              offsetof(HelperReply, mpeg2.picture.width) == 220 &&
              offsetof(HelperReply, mpeg2.status) == 296 &&
              offsetof(HelperReply, h264.picture.pictureFlags) == 136 &&
              offsetof(HelperReply, h264.status) == 160);

/// One helper process serves all decoders of a family in one client process.
struct HelperFamily {
    const char* tool;
    const char* servicePrefix;
    uint32_t messageID, requestSize, replySize;

    std::string GetServiceName(int32_t clientProcess) const {
        return servicePrefix + ("." + std::to_string(clientProcess));
    }
    std::span<uint8_t> GetBytes(HelperRequest& request) const {
        return {reinterpret_cast<uint8_t*>(&request), requestSize};
    }
    std::span<uint8_t> GetBytes(HelperReply& reply) const {
        return {reinterpret_cast<uint8_t*>(&reply), replySize};
    }
    OSStatus& GetStatus(HelperReply& reply) const {
        return replySize == sizeof reply ? reply.mpeg2.status : reply.h264.status;
    }
    HelperMessageHeader MakeHeader(uint32_t size, OSType operation, bool hasDescriptor) const {
        constexpr uint32_t kBits = 0x80001413, kEmptyOutOfLine = 0x01000100, kCopied = 19 << 16;
        return {kBits,
                size,
                0,
                0,
                0,
                messageID,
                2,
                {0, 0, kEmptyOutOfLine},
                hasDescriptor,
                0,
                hasDescriptor ? kCopied : 0,
                {0, 0, 0, 0, 1, 0, 0, 0},
                operation};
    }
};
inline constexpr HelperFamily kMPEG2Helper = {"Ostrev MPEG-2 Decoder", "com.ostrev.mdxservice", 410, 180,
                                              300};
inline constexpr HelperFamily kH264Helper = {"Ostrev H.264 Decoder", "com.ostrev.avcservice", 400, 104, 164};

}  // namespace av
