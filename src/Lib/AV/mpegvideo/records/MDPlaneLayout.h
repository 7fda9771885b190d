// How a picture lies in memory: pixel format, size, crop and planes. Every component derives the planes of a
// picture from these records.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace av {

enum MDPixelFormat : int32_t {
    kMDFormatNone = 0,
    kMDFormatPlanar420 = 1,  // Y, Cb, Cr; the chroma formats of a stream are numbered alike
    kMDFormatPlanar422 = 2,
    kMDFormatPlanar444 = 3,
    kMDFormatPacked422 = 4,  // bytes Cb, Y0, Cr, Y1
    kMDFormatXRGB32 = 6,     // 0x00RRGGBB, little-endian
    kMDFormatRGB565 = 7,     // little-endian
    kMDFormatCount = 10,     // 5, 8 and 9 have planes, but nothing converts them
};

struct MDPlaneDescriptor {
    uint8_t bytesPerPixelPair;  // 0: no such plane
    uint8_t rowShift;           // 1: one row for two picture rows
};
using MDFormatPlanes = std::array<MDPlaneDescriptor, 4>;

inline constexpr std::array<MDFormatPlanes, kMDFormatCount> MDPlaneDescriptors = {{
    {},
    {{{2, 0}, {1, 1}, {1, 1}}},
    {{{2, 0}, {1, 0}, {1, 0}}},
    {{{2, 0}, {2, 0}, {2, 0}}},
    {{{4, 0}}},
    {{{6, 0}}},
    {{{8, 0}}},
    {{{4, 0}}},
    {{{6, 0}}},
    {{{2, 0}, {2, 0}, {2, 0}}},
}};

/// Whether and how interlaced pictures are blended. Kind 1 leaves the fields as they are.
struct MDOutputMode {
    int32_t smallKind = 1;  // for pictures up to 720 x 576
    int32_t largeKind = 1;
    double threshold = 0.005;
    double weight = 0.98;

    int32_t& KindFor(int32_t width, int32_t height) {
        return width > 720 || height > 576 ? largeKind : smallKind;
    }
    /// The rule for what the decoder writes. The converter has its own: any small kind but 1.
    bool BlendsWhileDecoding(int32_t width, int32_t height) const {
        const int32_t kind = MDOutputMode(*this).KindFor(width, height);
        return kind != 1 && kind != 2 && kind != 5;
    }
};

/// What the engine's caller decides about the output pictures.
struct MDOutputGeometry {
    double cropLeft = 0, cropTop = 0, cropRight = 0, cropBottom = 0;  // in pixels of the full-size picture
    bool isHalfSize = false;                                          // stored 2:1 in both directions
    bool isBottomUp = false;
    int32_t rowLength = 0;  // in pixels, for every plane; 0: computed
    int32_t rows = 0;       // for every plane; 0: computed
};

/// In pixels of the planes.
struct MDVisibleRect {
    int32_t x = 0, y = 0, width = 0, height = 0;
    bool operator==(const MDVisibleRect&) const = default;
};

struct AVPictureInfo : MDOutputGeometry {
    MDPixelFormat format = kMDFormatNone;
    int32_t width = 0, height = 0;
    double pelAspectRatio = 1;  // height of a pel over its width
    MDOutputMode outputMode;
    bool isCropValid = false;
    bool rowLengthTo32 = false;                // computed row lengths are multiples of 32
    std::array<int32_t, 4> planeRowLengths{};  // in pixels of the picture; 0: computed
    std::array<int32_t, 4> planeRows{};        // in rows of the picture; 0: computed
    int32_t horizontalAlignment = 4;           // log2
    int32_t verticalAlignment = 4;             // log2

    MDPlaneDescriptor GetPlane(int plane) const { return MDPlaneDescriptors[size_t(format)][size_t(plane)]; }
    int GetPlaneCount() const;
    int32_t GetAlignedWidth() const;
    int32_t GetAlignedHeight() const;
    /// Whole macroblocks that a valid crop takes off each side; the same left and right, top and bottom.
    int32_t GetRemovedColumns() const;
    int32_t GetRemovedRows() const;
    /// What the planes hold of the picture: whole macroblocks, less those that are removed.
    int32_t GetActiveWidth() const {
        return (GetAlignedWidth() - 2 * GetRemovedColumns()) >> int(isHalfSize);
    }
    int32_t GetActiveHeight() const { return (GetAlignedHeight() - 2 * GetRemovedRows()) >> int(isHalfSize); }
    /// What the crop leaves of that.
    MDVisibleRect GetVisibleRect() const;

    int32_t GetRowLength(int plane) const;  // in pixels
    int32_t GetRows(int plane) const;       // in rows of the picture
    int32_t GetPlaneRowBytes(int plane) const {
        return GetRowLength(plane) * GetPlane(plane).bytesPerPixelPair / 2;
    }
    int32_t GetPlaneRows(int plane) const { return GetRows(plane) >> GetPlane(plane).rowShift; }
    int32_t GetPlaneSize(int plane) const { return GetPlaneRowBytes(plane) * GetPlaneRows(plane); }
};

struct MDPlaneLayout : AVPictureInfo {
    std::array<uint8_t*, 4> planes{};
};

}  // namespace av
