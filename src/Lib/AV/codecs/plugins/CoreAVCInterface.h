// The calls and records of the H.264 library behind 'H2CA'.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

namespace av {

inline constexpr int32_t kCoreAVCDecode = 0x2000, kCoreAVCDrain = 0x2020;
inline constexpr uint32_t kCoreAVCInterlaced = 1, kCoreAVCBottomFieldFirst = 2;

using CoreAVCPlanes = std::array<const uint8_t*, 3>;  // Y, Cb, Cr in one block of the allocator

struct CoreAVCAllocator {
    void* (*allocate)(void* owner, size_t size);
    void (*free)(void* owner, void* block);
    void* (*reallocate)(void* owner, void* block, size_t size);
};

/// The library's own record of a picture. It allocates nothing else of this size.
struct CoreAVCPicture {
    uint8_t reserved0[2];
    uint8_t picStruct;
    std::atomic<bool> isComplete;
    uint8_t reserved1[52];
    CoreAVCPlanes planes;
    uint8_t reserved2[28];
};

struct CoreAVCContext {
    void* state = nullptr;
    const CoreAVCPicture* references[3] = {};  // the newest of each list
    int32_t picStruct = 0;
};

struct CoreAVCFormat {
    int32_t reserved[2] = {};
    int32_t width = 0, height = 0, rowBytes = 0;  // the row bytes of all three planes
};

/// Goes in with an access unit, and comes out with its picture.
struct CoreAVCTag {
    int64_t number = 0;
    uint8_t reserved[24] = {};
};

}  // namespace av

extern "C" {
int32_t CPUCaps();
int32_t avc_init(av::CoreAVCContext* context, int32_t processorCapabilities,
                 const av::CoreAVCAllocator* allocator, int32_t maxThreads,
                 void (*threadStarted)(void* owner), void* owner);
/// Takes all the bytes; without `options` it only looks for a finished picture. There is one when the result
/// is 0 and the planes are set.
int32_t avc_frame(av::CoreAVCContext* context, const uint8_t* bytes, int32_t length,
                  const uint8_t options[32], av::CoreAVCPlanes* planes, av::CoreAVCTag* tag,
                  uint32_t* pictureFlags, int32_t mode);
int32_t avc_format(av::CoreAVCContext* context, av::CoreAVCFormat* format);
void avc_done(av::CoreAVCContext* context);
}
