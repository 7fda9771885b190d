/*
 * Supplies picture memory as one block: the planes, each on a 64-byte boundary, with guard rows
 * behind them. Allocation and release both compute the size from the slot's decoded layout, so its
 * dimensions must stay the same in between.
 */
#include "Lib/AV/mpegvideo/engine/MDEmitter.h"

#include "Lib/AV/mpegvideo/engine/MDFrameSlot.h"

#include <cstring>
#include <memory>

namespace av {

namespace {

constexpr size_t kPlaneAlignment = 64;

/// Damaged vectors of field pictures reach up to this many lines below the last plane.
constexpr size_t kGuardRows = 8;

size_t AlignedPlaneSize(const MDPlaneLayout& layout, int plane) {
    // Rounds up to a multiple of 64, so the next plane starts aligned: 100 becomes 128, and 128
    // stays.
    return (size_t(layout.GetPlaneSize(plane)) + kPlaneAlignment - 1) & ~(kPlaneAlignment - 1);
}

size_t BlockSize(const MDPlaneLayout& layout) {
    size_t size = kPlaneAlignment + kGuardRows * size_t(layout.GetPlaneRowBytes(0));
    for (int plane = 0; plane < layout.GetPlaneCount(); ++plane) size += AlignedPlaneSize(layout, plane);
    return size;
}

}  // namespace

void* MDEmitter::AllocatePlanes(MDFrameSlot& slot, MDPlaneOptions& options) {
    MDPlaneLayout& layout = slot.GetDecodedLayout();
    const size_t size = BlockSize(layout);
    void* block = AllocatePlaneMemory(layout.GetAlignedWidth(), layout.GetAlignedHeight(), size);
    if (!block) return nullptr;
    void* start = block;
    size_t space = size;
    // Moving the start takes at most 63 of the 64 spare bytes, so this can't fail, and planes and
    // guard rows still fit behind it.
    auto* next = static_cast<uint8_t*>(std::align(kPlaneAlignment, size - kPlaneAlignment, start, space));
    for (int plane = 0; plane < layout.GetPlaneCount(); ++plane) {
        layout.planes[size_t(plane)] = next;
        next += AlignedPlaneSize(layout, plane);
    }
    std::memset(next, 0, kGuardRows * size_t(layout.GetPlaneRowBytes(0)));
    options.fillBlack = true;
    // The block as allocated, not the aligned start, because FreePlaneMemory gets this pointer
    // back.
    return block;
}

void MDEmitter::ReleasePlanes(MDFrameSlot& slot, void* block) {
    const MDPlaneLayout& layout = slot.GetDecodedLayout();
    FreePlaneMemory(block, layout.GetAlignedWidth(), layout.GetAlignedHeight(), BlockSize(layout));
}

}  // namespace av
