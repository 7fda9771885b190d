/*
 * Works out how many pixels and rows of a picture its planes hold, and where the visible part lies
 * in them. Sizes are rounded up to whole alignment units, equal margins hidden by a valid crop
 * come off opposite sides, and half-size output halves the rest. Row lengths and row counts build
 * on that result unless fixed values are set.
 */
#include "Lib/AV/mpegvideo/records/MDPlaneLayout.h"

#include <algorithm>

namespace av {

namespace {

int32_t AlignUp(int32_t value, int32_t log2) {
    const int32_t unit = 1 << log2;
    // The mask needs a power of two as unit: 1080 with log2 4 gives 1095 & -16 = 1088.
    return (value + unit - 1) & -unit;
}

/// The same at both sides, in whole units; something of the picture always remains.
int32_t GetRemoved(int32_t size, double first, double last, int32_t unit) {
    const int32_t wanted = std::min(int32_t(first), int32_t(last));
    // Crops of 20 and 28 with unit 16 remove 16 from each side.
    return std::clamp(wanted, 0, size / 2 - 1) & -unit;
}

}  // namespace

int AVPictureInfo::GetPlaneCount() const {
    int count = 0;
    while (count < 4 && GetPlane(count).bytesPerPixelPair != 0) ++count;
    return count;
}

int32_t AVPictureInfo::GetAlignedWidth() const {
    return AlignUp(width, horizontalAlignment);
}

int32_t AVPictureInfo::GetAlignedHeight() const {
    return AlignUp(height, verticalAlignment);
}

int32_t AVPictureInfo::GetRemovedColumns() const {
    if (!isCropValid) return 0;
    const int32_t aligned = GetAlignedWidth();
    // Alignment padding lies at the right, so it counts as crop there. Half size takes units of
    // 32, which are 16 stored pixels.
    return GetRemoved(aligned, cropLeft, aligned - width + cropRight, isHalfSize ? 32 : 16);
}

int32_t AVPictureInfo::GetRemovedRows() const {
    if (!isCropValid) return 0;
    const int32_t aligned = GetAlignedHeight();
    return GetRemoved(aligned, cropTop, aligned - height + cropBottom, 16);
}

MDVisibleRect AVPictureInfo::GetVisibleRect() const {
    const double scale = isHalfSize ? 0.5 : 1;
    const int32_t columns = GetRemovedColumns(), removedRows = GetRemovedRows();
    // Margins still to hide after the removal. Height 1080 with 20 rows cropped at both ends: 1088
    // aligned, 16 removed per side, top 4, bottom 12, visible 1056 - 16 = 1040.
    const double left = cropLeft - columns, right = GetAlignedWidth() - width + cropRight - columns;
    const double top = cropTop - removedRows, bottom = GetAlignedHeight() - height + cropBottom - removedRows;
    return {int32_t(left * scale), int32_t(top * scale), int32_t(GetActiveWidth() - (left + right) * scale),
            int32_t(GetActiveHeight() - (top + bottom) * scale)};
}

int32_t AVPictureInfo::GetRowLength(int plane) const {
    if (rowLength != 0) return rowLength;
    if (const int32_t own = planeRowLengths[size_t(plane)]; own != 0) return own;
    return rowLengthTo32 ? AlignUp(GetActiveWidth(), 5) : GetActiveWidth();
}

int32_t AVPictureInfo::GetRows(int plane) const {
    if (rows != 0) return rows;
    if (const int32_t own = planeRows[size_t(plane)]; own != 0) return own;
    constexpr int32_t kSpareRows = 2;  // blending writes one row too many
    return GetActiveHeight() + kSpareRows;
}

}  // namespace av
