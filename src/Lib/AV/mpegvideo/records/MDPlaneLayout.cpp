#include "Lib/AV/mpegvideo/records/MDPlaneLayout.h"

#include <algorithm>

namespace av {

namespace {

int32_t AlignUp(int32_t value, int32_t log2) {
    const int32_t unit = 1 << log2;
    return (value + unit - 1) & -unit;
}

/// The same at both sides, in whole units; something of the picture always remains.
int32_t GetRemoved(int32_t size, double first, double last, int32_t unit) {
    const int32_t wanted = std::min(int32_t(first), int32_t(last));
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
    return GetRemoved(aligned, cropLeft, aligned - width + cropRight, isHalfSize ? 32 : 16);
}

int32_t AVPictureInfo::GetRemovedRows() const {
    if (!isCropValid) return 0;
    const int32_t aligned = GetAlignedHeight();
    return GetRemoved(aligned, cropTop, aligned - height + cropBottom, 16);
}

int32_t AVPictureInfo::GetRowLength(int plane) const {
    if (rowLength != 0) return rowLength;
    if (const int32_t own = planeRowLengths[size_t(plane)]; own != 0) return own;
    const int32_t length = (GetAlignedWidth() - 2 * GetRemovedColumns()) >> int(isHalfSize);
    return rowLengthTo32 ? AlignUp(length, 5) : length;
}

int32_t AVPictureInfo::GetRows(int plane) const {
    if (rows != 0) return rows;
    if (const int32_t own = planeRows[size_t(plane)]; own != 0) return own;
    constexpr int32_t kSpareRows = 2;  // blending writes one row too many
    return ((GetAlignedHeight() - 2 * GetRemovedRows()) >> int(isHalfSize)) + kSpareRows;
}

}  // namespace av
