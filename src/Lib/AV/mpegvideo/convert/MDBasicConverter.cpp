/*
 * Converts pictures between YCbCr and RGB layouts, at full size or halved, and can copy one field
 * of a picture over the other. Convert works out the visible window and how the target's size
 * relates to it, then takes one of four ways: same format, planar to planar, RGB565 to XRGB32, or
 * a row of kConversions. In the last case a LineReader brings source rows into a common form with
 * chroma for pixel pairs or single pixels, and a row writer makes the output. Convert returns the
 * pel aspect ratio of the result, or 0 if it did nothing.
 */
#include "Lib/AV/mpegvideo/convert/MDBasicConverter.h"

#include "Lib/AV/mpegvideo/convert/MDRows.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace av {

namespace {

/// What a layout's planes hold, and the part of it that is seen.
struct Window {
    int32_t activeWidth, activeHeight;
    int32_t width, height;
    int32_t x, y;

    explicit Window(const MDPlaneLayout& layout) {
        const MDVisibleRect visible = layout.GetVisibleRect();
        activeWidth = layout.GetActiveWidth();
        activeHeight = layout.GetActiveHeight();
        // Rounded down to a multiple of 16, so 37 becomes 32; half of it is then a whole number
        // for planes with halved chroma. The width isn't enlarged to make up for the move.
        x = std::max(0, visible.x & -16);
        y = std::max(0, visible.y);
        width = visible.width;
        height = visible.height;
        if (layout.GetPlaneCount() == 0) width = height = 0;
        // Whatever a caller set: nothing outside the planes.
        width = std::clamp(width, 0, std::max(0, layout.GetRowLength(0) - x)) & ~1;
        // The inner maximum matters when y lies below the last row: std::clamp needs an upper
        // limit that isn't under the lower one.
        height = std::clamp(height, 0, std::max(0, layout.GetRows(0) - y));
    }
};

/// Rows of a plane; those above and below it are its first and last.
struct Plane {
    uint8_t* first = nullptr;
    ptrdiff_t pitch = 0;
    int32_t rows = 0;

    // There must be at least one row, or the limits of the clamp would cross. Convert sees to that
    // by leaving early for an empty window. The pitch may be negative.
    uint8_t* Row(int32_t row) const { return first + std::clamp(row, 0, rows - 1) * pitch; }
};

// The offset is counted in bytes: x = 32 is 16 bytes into a plane with one byte for each pixel
// pair. Row counts are rounded up, so 5 picture rows have 3 rows in a plane with a row shift of 1.
Plane GetSeenPlane(const MDPlaneLayout& layout, const Window& window, int plane) {
    const MDPlaneDescriptor descriptor = layout.GetPlane(plane);
    const ptrdiff_t pitch = layout.GetPlaneRowBytes(plane);
    return {layout.planes[size_t(plane)] + window.x * descriptor.bytesPerPixelPair / 2 +
                (window.y >> descriptor.rowShift) * pitch,
            pitch, (window.height + descriptor.rowShift) >> descriptor.rowShift};
}

/// A plane to be written, from the picture's first row on.
Plane GetTargetPlane(const MDPlaneLayout& layout, int plane) {
    const int32_t pitch = layout.GetPlaneRowBytes(plane), rows = layout.GetPlaneRows(plane);
    uint8_t* first = layout.planes[size_t(plane)];
    // In a bottom-up picture the top row is the last in memory. Starting there with a negative
    // pitch lets writers count rows from the top in both cases.
    if (layout.isBottomUp) return {first + ptrdiff_t(rows - 1) * pitch, -pitch, rows};
    return {first, pitch, rows};
}

/// Hands out the rows of a YCbCr picture in one form, whatever its format: chroma for pairs of pixels.
class LineReader {
public:
    // The buffer is five slots of one width each: luma, two for chroma, and two for intermediate
    // rows. Its size follows the window, so the window's width must be final by now.
    LineReader(const MDPlaneLayout& source, const Window& window)
        : format_(source.format), width_(size_t(window.width)), buffer_(width_ * 5) {
        for (int plane = 0; plane < source.GetPlaneCount(); ++plane)
            planes_[plane] = GetSeenPlane(source, window, plane);
    }

    // The line points into the planes or the buffer. Buffered parts last only until the next call,
    // which reuses the slots.
    MDLine GetLine(int32_t row) {
        if (format_ == kMDFormatPacked422) return Split(planes_[0].Row(row));
        const int32_t chromaRow = GetChromaRow(row);
        const uint8_t *cb = planes_[1].Row(chromaRow), *cr = planes_[2].Row(chromaRow);
        // Here chroma has a sample for each pixel, so it is halved to reach the common form of one
        // for each pair.
        if (format_ == kMDFormatPlanar444) {
            MDHalveRow(cb, Buffer(1), width_ / 2);
            MDHalveRow(cr, Buffer(2), width_ / 2);
            cb = Buffer(1), cr = Buffer(2);
        }
        return {planes_[0].Row(row), cb, cr};
    }

    /// Each row of a planar picture mixed with those above and below.
    MDLine GetBlendedLine(int32_t row) {
        const Plane& luma = planes_[0];
        MDBlendRows(luma.Row(row - 1), luma.Row(row), luma.Row(row + 1), Buffer(0), width_);
        for (size_t plane : {1, 2}) {
            const Plane& chroma = planes_[plane];
            // In 4:2:0 two picture rows share a chroma row: rows 2 and 3 both mix chroma rows 0, 1
            // and 2. At the edges Plane::Row repeats the outermost row.
            const int32_t middle = GetChromaRow(row);
            const uint8_t* rows[3] = {chroma.Row(middle - 1), chroma.Row(middle), chroma.Row(middle + 1)};
            if (format_ == kMDFormatPlanar444) {
                for (size_t i = 0; i < 3; ++i) {
                    // Three half rows take one and a half widths, so they run from slot 3 into
                    // slot 4.
                    uint8_t* half = Buffer(3) + i * (width_ / 2);
                    MDHalveRow(rows[i], half, width_ / 2);
                    rows[i] = half;
                }
            }
            MDBlendRows(rows[0], rows[1], rows[2], Buffer(plane), width_ / 2);
        }
        return {Buffer(0), Buffer(1), Buffer(2)};
    }

    /// Each row of a packed picture mixed with the next.
    MDLine GetSlidingLine(int32_t row) {
        // Mixed while still packed. Such a row has two bytes for each pixel and fills slots 3 and
        // 4 together, which must therefore stay adjacent.
        MDAverageRows(planes_[0].Row(row), planes_[0].Row(row + 1), Buffer(3), width_ * 2);
        return Split(Buffer(3));
    }

    /// A row of a planar picture at half its size, with chroma for pairs of its pixels or for each.
    MDLine GetHalvedLine(int32_t row, MDChroma chroma, bool columnsFirst) {
        const uint8_t *upper = planes_[0].Row(2 * row), *lower = planes_[0].Row(2 * row + 1);
        if (columnsFirst) {
            MDHalveRow(upper, Buffer(0), width_ / 2);
            MDHalveRow(lower, Buffer(3), width_ / 2);
            // The result goes over the first input, so MDAverageRows must be able to work in
            // place.
            MDAverageRows(Buffer(0), Buffer(3), Buffer(0), width_ / 2);
        } else {
            MDAverageRows(upper, lower, Buffer(3), width_);
            MDHalveRow(Buffer(3), Buffer(0), width_ / 2);
        }
        return {Buffer(0), HalveChroma(1, row, chroma), HalveChroma(2, row, chroma)};
    }

private:
    uint8_t* Buffer(size_t index) { return buffer_.data() + index * width_; }  // the last ones hold any row
    int32_t GetChromaRow(int32_t row) const { return format_ == kMDFormatPlanar420 ? row / 2 : row; }

    MDLine Split(const uint8_t* row) {
        MDSplitPackedRow(row, Buffer(0), Buffer(1), Buffer(2), width_);
        return {Buffer(0), Buffer(1), Buffer(2)};
    }

    /// The order of the averages is part of the result.
    const uint8_t* HalveChroma(size_t plane, int32_t row, MDChroma chroma) {
        const Plane& from = planes_[plane];
        const size_t pairs = width_ / 4;
        uint8_t* out = Buffer(plane);
        if (format_ == kMDFormatPlanar420) {
            // A 4:2:0 chroma row already has the halved picture's size, one sample for each output
            // pixel, and is handed out without a copy.
            if (chroma == MDChroma::PerPixel) return from.Row(row);
            MDHalveRow(from.Row(row), out, pairs);
            return out;
        }
        const uint8_t *upper = from.Row(2 * row), *lower = from.Row(2 * row + 1);
        // This branch gives one sample for each output pair whatever `chroma` says. That fits
        // because the only conversion from 4:4:4 in the table goes to packed 4:2:2, which asks for
        // pairs.
        if (format_ == kMDFormatPlanar444) {
            MDAverageRows(upper, lower, Buffer(3), width_);
            MDHalveRow(Buffer(3), Buffer(4), width_ / 2);
            MDHalveRow(Buffer(4), out, pairs);
        } else if (chroma == MDChroma::PerPixel) {
            MDAverageRows(upper, lower, out, width_ / 2);
        } else {
            MDHalveRow(upper, Buffer(3), pairs);
            MDHalveRow(lower, Buffer(4), pairs);
            MDAverageRows(Buffer(3), Buffer(4), out, pairs);
        }
        return out;
    }

    MDPixelFormat format_;
    // Must stay declared before buffer_, whose size is calculated from it during construction.
    size_t width_;
    std::vector<uint8_t> buffer_;
    Plane planes_[4];
};

enum class Size { Same, Half, HalfHeight };

// Each entry of the table sets exactly one of `blended` and `mixed`, and WriteBlended calls the
// one it finds, so a new entry needs one too. A packed source needs `blended`, as its rows are
// mixed before they are split.
struct Conversion {
    MDPixelFormat source, destination;
    MDRowWriter straight;
    MDRowWriter blended;  // from rows that were mixed before; none: mixed afterwards
    MDPairWriter mixed;
    MDRowWriter half;  // none: only at full size
};

using enum MDFinish;
using enum MDChroma;
constexpr Conversion kConversions[] = {
    {kMDFormatPlanar420, kMDFormatXRGB32, MDWriteXRGB32<Exact, PerPair>, nullptr, MDMixXRGB32,
     MDWriteXRGB32<Exact, PerPixel>},
    {kMDFormatPlanar422, kMDFormatXRGB32, MDWriteXRGB32<Even, PerPair>, nullptr, MDMixXRGB32, nullptr},
    {kMDFormatPacked422, kMDFormatXRGB32, MDWriteXRGB32<Exact, PerPair>, MDWriteXRGB32<Even, PerPair>,
     nullptr, nullptr},
    {kMDFormatPlanar420, kMDFormatRGB565, MDWriteRGB565<PerPair>, nullptr, MDMixRGB565,
     MDWriteRGB565<PerPixel>},
    {kMDFormatPlanar422, kMDFormatRGB565, MDWriteRGB565<PerPair>, nullptr, MDMixRGB565,
     MDWriteRGB565<PerPixel>},
    {kMDFormatPacked422, kMDFormatRGB565, MDWriteRGB565<PerPair>, MDWriteRGB565<PerPair>, nullptr, nullptr},
    {kMDFormatPlanar420, kMDFormatPacked422, MDWritePacked422, MDWritePacked422, nullptr, MDWritePacked422},
    {kMDFormatPlanar422, kMDFormatPacked422, MDWritePacked422, MDWritePacked422, nullptr, MDWritePacked422},
    {kMDFormatPlanar444, kMDFormatPacked422, MDWritePacked422, MDWritePacked422, nullptr, MDWritePacked422},
};

void WriteHalved(const Conversion& how, LineReader& reader, const Plane& out, const Window& window) {
    const bool toPacked = how.destination == kMDFormatPacked422;
    const bool columnsFirst = how.source == kMDFormatPlanar420 && how.destination == kMDFormatXRGB32;
    // Writers take pixels in pairs, so the halved width is made even: 718 gives 359 and then 358.
    // An odd last row of the window is dropped.
    const size_t pixels = size_t(window.width / 2 & ~1);
    for (int32_t row = 0; row < window.height / 2; ++row)
        how.half(reader.GetHalvedLine(row, toPacked ? PerPair : PerPixel, columnsFirst), out.Row(row),
                 pixels);
}

void WriteBlended(const Conversion& how, LineReader& reader, const Plane& out, const Window& window) {
    const size_t pixels = size_t(window.width);
    for (int32_t row = 0; row < window.height; ++row) {
        if (how.mixed) {
            const int32_t first = row & ~1, second = std::min(row | 1, window.height - 1);
            how.mixed(reader.GetLine(first), reader.GetLine(second), out.Row(row), pixels);
        } else if (how.source == kMDFormatPacked422) {
            // The last row has no next one and repeats the mixture above it: of 480 rows, row 479
            // again mixes 478 and 479.
            how.blended(reader.GetSlidingLine(std::min(row, window.height - 2)), out.Row(row), pixels);
        } else {
            how.blended(reader.GetBlendedLine(row), out.Row(row), pixels);
        }
    }
}

/// Planar formats among each other. Rows are merged before columns.
void Resample(const MDPlaneLayout& source, const MDPlaneLayout& destination, const Window& window) {
    std::vector<uint8_t> merged(size_t(window.width));
    for (int plane = 0; plane < 3; ++plane) {
        const MDPlaneDescriptor from = source.GetPlane(plane), to = destination.GetPlane(plane);
        const Plane in = GetSeenPlane(source, window, plane), out = GetTargetPlane(destination, plane);
        const size_t bytes = size_t(window.width * to.bytesPerPixelPair / 2);
        const int32_t rows = std::min(out.rows, (window.height + to.rowShift) >> to.rowShift);
        for (int32_t row = 0; row < rows; ++row) {
            // When the source has fewer chroma rows than the target, each serves two target rows:
            // rows 6 and 7 both take row 3.
            const uint8_t* line = in.Row(from.rowShift > to.rowShift ? row / 2 : row);
            if (from.rowShift < to.rowShift) {
                // With an odd row count the last pair is incomplete, and Plane::Row gives the last
                // row twice: of 5 rows, target row 2 averages row 4 with itself.
                MDAverageRows(in.Row(2 * row), in.Row(2 * row + 1), merged.data(),
                              size_t(window.width * from.bytesPerPixelPair / 2));
                line = merged.data();
            }
            if (from.bytesPerPixelPair == to.bytesPerPixelPair)
                std::memcpy(out.Row(row), line, bytes);
            else if (from.bytesPerPixelPair > to.bytesPerPixelPair)
                MDHalveRow(line, out.Row(row), bytes);
            else
                MDDoubleRow(line, out.Row(row), bytes / 2);
        }
    }
}

double ConvertSameFormat(const MDPlaneLayout& source, const MDPlaneLayout& destination, const Window& window,
                         Size size, bool isBlended) {
    // RGB565 fields cross byte borders, so averaging bytes would carry bits from one colour into
    // another. Such pictures are copied unblended at full size and refused at half height.
    const bool hasByteSamples = source.format != kMDFormatRGB565;
    const bool isPlanar = source.GetPlaneCount() == 3;
    // Halving columns averages neighbouring bytes of one component, which only planar formats
    // offer.
    if ((size == Size::Half && !isPlanar) || (size == Size::HalfHeight && !hasByteSamples)) return 0;
    std::vector<uint8_t> merged(size_t(window.width) * 4);
    for (int plane = 0; plane < source.GetPlaneCount(); ++plane) {
        const Plane in = GetSeenPlane(source, window, plane), out = GetTargetPlane(destination, plane);
        const size_t bytes = size_t(window.width * source.GetPlane(plane).bytesPerPixelPair / 2);
        const int32_t rows = std::min(out.rows, size == Size::Same ? in.rows : in.rows / 2);
        for (int32_t row = 0; row < rows; ++row) {
            if (size == Size::Half) {
                MDAverageRows(in.Row(2 * row), in.Row(2 * row + 1), merged.data(), bytes);
                MDHalveRow(merged.data(), out.Row(row), bytes / 2);
            } else if (size == Size::HalfHeight) {
                MDAverageRows(in.Row(2 * row), in.Row(2 * row + 1), out.Row(row), bytes);
            } else if (isBlended && hasByteSamples) {
                // The row above is read again after its own output was written, so source and
                // destination must not share memory.
                MDBlendRows(in.Row(row - 1), in.Row(row), in.Row(row + 1), out.Row(row), bytes);
            } else {
                std::memcpy(out.Row(row), in.Row(row), bytes);
            }
        }
    }
    // Halving only the height makes each pixel stand for twice the height; the ratio is doubled to
    // go with it. Halving both directions leaves it alone.
    return source.pelAspectRatio * (size == Size::HalfHeight ? 2 : 1);
}

// Tests a range, so the planar formats must stay next to each other in the enumeration.
bool IsPlanarYCbCr(MDPixelFormat format) {
    return format >= kMDFormatPlanar420 && format <= kMDFormatPlanar444;
}

}  // namespace

double MDBasicConverter::Convert(const MDPlaneLayout& source, const MDPlaneLayout& destination) {
    Window window(source);
    const Window target(destination);
    // Any target smaller than the window leads to halving, not to free scaling: a window 720 wide
    // is halved for targets of 360 to 719 and refused below 360.
    const bool isNarrower = destination.isHalfSize || target.activeWidth < window.width;
    const bool isShorter = destination.isHalfSize || target.activeHeight < window.height;
    if (target.activeWidth < window.width / 2 || target.activeHeight < window.height / 2) return 0;
    if (window.width == 0 || window.height == 0) return 0;
    const bool isSameSize = !isNarrower && !isShorter;
    // A target that is only shorter keeps its width if the formats are equal; between different
    // formats both directions are halved. The width limit in the next step has to know which,
    // since halving lets the source be twice as wide as the target's rows.
    const bool halvesWidth = !isSameSize && (isNarrower || source.format != destination.format);
    window.width = std::min(window.width, destination.GetRowLength(0) * (halvesWidth ? 2 : 1)) & ~1;
    // Only full-size copies within a format and conversions from the table follow this; halved
    // output, planar resampling and RGB565 to XRGB32 ignore it.
    const bool isBlended = source.outputMode.smallKind == 1 && destination.outputMode.smallKind != 1;

    if (source.format == destination.format) {
        // There is no way to halve columns alone.
        if (isNarrower && !isShorter) return 0;
        const Size size = isSameSize ? Size::Same : isNarrower ? Size::Half : Size::HalfHeight;
        return ConvertSameFormat(source, destination, window, size, isBlended);
    }
    if (IsPlanarYCbCr(source.format) && IsPlanarYCbCr(destination.format)) {
        if (!isSameSize) return 0;
        Resample(source, destination, window);
        return source.pelAspectRatio;
    }
    const Plane out = GetTargetPlane(destination, 0);
    if (source.format == kMDFormatRGB565 && destination.format == kMDFormatXRGB32) {
        if (!isSameSize) return 0;
        const Plane in = GetSeenPlane(source, window, 0);
        for (int32_t row = 0; row < window.height; ++row)
            MDRGB565RowToXRGB32(in.Row(row), out.Row(row), size_t(window.width));
        return source.pelAspectRatio;
    }

    const auto how = std::ranges::find_if(kConversions, [&](const Conversion& conversion) {
        return conversion.source == source.format && conversion.destination == destination.format;
    });
    // The end has to be tested first, since `how` points to no entry there.
    if (how == std::end(kConversions) || (!isSameSize && !how->half)) return 0;
    LineReader reader(source, window);
    if (!isSameSize)
        WriteHalved(*how, reader, out, window);
    else if (isBlended)
        WriteBlended(*how, reader, out, window);
    else
        for (int32_t row = 0; row < window.height; ++row)
            how->straight(reader.GetLine(row), out.Row(row), size_t(window.width));
    return source.pelAspectRatio;
}

// Works in place on the visible window, with rows counted from its top in each plane.
void MDBasicConverter::DuplicateField(const MDPlaneLayout& picture, bool keepSecond) {
    const Window window(picture);
    for (int plane = 0; plane < picture.GetPlaneCount(); ++plane) {
        const Plane rows = GetSeenPlane(picture, window, plane);
        const size_t bytes = size_t(window.width * picture.GetPlane(plane).bytesPerPixelPair / 2);
        // Keeping the second field copies row 1 over 0 and 3 over 2; otherwise 0 goes over 1 and 2
        // over 3. An odd last row has no partner and stays as it is, and an empty plane never
        // reaches Row.
        for (int32_t row = 0; row + 1 < rows.rows; row += 2)
            std::memcpy(rows.Row(row + int(!keepSecond)), rows.Row(row + int(keepSecond)), bytes);
    }
}

}  // namespace av
