// Pictures made from other pictures, masks, and pictures that are put together from parts.
#pragma once

#include "core/TCGImage.h"
#include "platform/graphics/Canvas.h"

#include <optional>
#include <vector>

/// What lies inside both the picture and the rectangle (in points); empty when that is nothing.
TCGImage CropImage(const TCGImage& source, const platform::Rect& rect);
/// Stretched to a size in points, with as many pixels as the screen has for them.
TCGImage ScaleImageToSize(const TCGImage& source, double width, double height);
/// The size made small enough for the limit, keeping its shape, in whole points. With `force` it is enlarged
/// too.
platform::Size FitSizeWithin(platform::Size size, platform::Size limit, bool force);

/// A transparent bitmap to draw into, as dense as the screen.
class StCGBitmapContext {
public:
    StCGBitmapContext(int width, int height);

    platform::Canvas& GetContext();  // kErrNullPointer thrown once the pixels were taken
    /// What was drawn. Taking the pixels saves the copy, and ends the drawing.
    TCGImage CopyImage(bool takeBuffer);

private:
    std::optional<platform::Canvas> canvas_;
};

/// While it lives, what is drawn casts a shadow. A positive y lies lower; a blur of -1 is as large as the
/// offset.
class StCGContextShadow {
public:
    StCGContextShadow(platform::Canvas& canvas, platform::Point offset, double blur, platform::Color color);

private:
    platform::CanvasStateSaver saver_;
};

/// A mask one pixel thick: opaque from the start, then fading out from `fadeStart` to the end. It runs
/// horizontally unless start and end have the same x.
TCGImage MakeAlphaGradientMask(platform::Point start, platform::Point fadeStart, platform::Point end);
/// A mask one pixel high that fades in at its left end, out at its right end, or both.
TCGImage MakeFadeMask(int width, double fadeLength, bool fadeIn, bool fadeOut);

/// One bit for each pixel, set where it is dark or transparent; the most significant bit of a byte first.
struct OneBitMask {
    int width = 0, height = 0, rowBytes = 0;
    std::vector<uint8_t> bits;
};
OneBitMask MakeOneBitMask(const platform::Image& image);

inline constexpr auto& DrawImageFlipped = DrawImageInFlippedContext;

struct NinePartImages {
    TCGImage topLeft, top, topRight, left, center, right, bottomLeft, bottom, bottomRight;
};
/// Corners at their own size, the sides stretched, and the band between the sides tiled or stretched.
void DrawNinePartImage(platform::Canvas& canvas, const platform::Rect& frame, const NinePartImages& parts,
                       bool tile);

struct ThreeSliceImages {
    TCGImage start, middle, end;
};
enum class Orientation { Horizontal, Vertical };
/// The ends at their own length, the middle stretched between them; all as thick as the rectangle.
void DrawThreeSlice(platform::Canvas& canvas, const platform::Rect& rect, const ThreeSliceImages& slices,
                    Orientation orientation);
/// Covers the area with tiles of that size from its top left; those at the far edges are cut off.
void DrawTiles(platform::Canvas& canvas, const platform::Rect& area, const TCGImage& image,
               platform::Size tile);

/// A radius above 0.5 is in points, a smaller one is a fraction of the shorter side.
platform::Path& AddRoundedRectPath(platform::Path& path, const platform::Rect& rect, double radius);
