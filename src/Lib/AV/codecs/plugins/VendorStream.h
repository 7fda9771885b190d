// The stream object through which the libraries behind 'H2MC', 'M2MC' and the vendor encoder take and give
// their bytes, and the records that its `information` operation moves.
#pragma once

#include "core/Status.h"

#include <cstdint>

namespace av {

struct VendorStream {
    uint32_t (*freeSpace)(VendorStream*);
    uint8_t* (*request)(VendorStream*, uint32_t size);
    uint32_t (*confirm)(VendorStream*, uint32_t size);
    uint32_t (*feed)(VendorStream*, const uint8_t* bytes, uint32_t length);  // answers the bytes taken
    uint32_t (*chunkSize)(VendorStream*);
    /// A setting passes its value, a query a record and its size.
    uint32_t (*information)(VendorStream*, uint32_t value, uint32_t id, void* record, uint32_t size);
    void* unused;
    void (*close)(VendorStream*, int32_t abort);
    void (*free)(VendorStream*);
    void* owner;
};

/// Gives a library the functions for memory and messages that it asks for by name.
using VendorLookup = void* (*)(const char* name);
void* LookUpVendorService(const char* name);

using OpenVendorStream = VendorStream*(VendorLookup lookup, int32_t, int32_t);

enum VendorInformation : uint32_t {
    kVendorReset = 0x10000,
    kVendorParseFrames = 0x10001,
    kVendorOptions = 0x10002,
    kVendorMPEG2Sequence = 0x10004,  // a pointer to a VendorSequenceInfo
    kVendorMPEG2Picture = 0x10006,   // a pointer to a VendorPictureInfo
    kVendorFrame = 0x10007,          // a VendorFrame
    kVendorFrameNumber = 0x10008,    // of the picture that begins; comes back in its VendorPictureInfo
    kVendorH264Picture = 0x1000F,
    kVendorStatus = 0x10010,
    kVendorH264Sequence = 0x10014,
    kVendorProcessorFeatures = 0x10083,
    kVendorProcessors = 0x10084,
    kVendorThreading = 0x10085,
    kVendorSkipMode = 0x101B3,
    kVendorCheckStream = 0x10202,  // not 0: it can't be decoded
    // From an encoder, with a VendorUnitInfo.
    kVendorUnitType = 256,
    kVendorUnitTypeAndTimes = 0xF0001,
    kVendorUnitTimes = 0xF0002,
};
inline constexpr uint32_t kVendorPictureReady = 0x200001, kVendorDrained = 0x2000;  // of the status

struct VendorSequenceInfo {
    int32_t width, height;
};

struct VendorPictureInfo {
    int32_t structure;  // 1 and 2 fields, else a frame
    int32_t topFieldFirst, repeatFirstField, progressiveFrame;
    uint32_t frameNumber;
};

struct VendorFrame {
    /// Asked as 'UYVY' or 'YUY2' the library writes into the first plane; as 'EXTP' it shows its own planes
    /// to the callback; else it fills in its planes and their layout: 'I420', 'YV12' or 'YV16'.
    OSType layout = 0;
    int32_t width = 0, height = 0;
    uint8_t* planes[3] = {};
    int32_t rowBytes[3] = {};
    void (*showPlanes)(void* context, uint8_t* const planes[3], const int32_t rowBytes[3],
                       int32_t chromaFormat) = nullptr;
    void* context = nullptr;
};

struct VendorUnitInfo {
    int32_t frameType;                     // 1 I, 2 P, 3 B
    int64_t presentationTime, decodeTime;  // 90 kHz
};

}  // namespace av
