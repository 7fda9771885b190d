/*
 * Draws one frame of a change between two pictures. DrawTransition paints the first picture whole,
 * then the second one on top, either faded in by time or clipped to the area that GetReveal works
 * out for the style. A light drawn last follows the edge for some styles. At time 1 the areas
 * cover the whole rectangle.
 */
#include "app/assistant/TabTransitions.h"

#include "ui/draw/SkinImages.h"

#include <cmath>
#include <numbers>

using platform::Canvas;
using platform::Path;
using platform::Rect;

namespace {

// A negative inset grows the empty rectangle to both sides: center (10, 10) with radius 5 gives a
// square of side 10 at (5, 5).
Rect Disc(platform::Point center, double radius) {
    return Rect{center.x, center.y, 0, 0}.Inset(-radius, -radius);
}

/// Holes in a grid that grow until they meet.
Path Holes(const Rect& bounds, double time) {
    // At time 0.5 a hole has side 24 and corner radius 12, a full circle. At 1 it has side 48 and
    // square corners, so neighbours meet without gaps.
    constexpr double kPitch = 48;
    Path holes;
    for (double y = 0; y < bounds.height; y += kPitch) {
        for (double x = 0; x < bounds.width; x += kPitch)
            holes.AddRoundedRect(Disc({x + kPitch / 2, y + kPitch / 2}, time * kPitch / 2),
                                 time * (1 - time) * kPitch);
    }
    return holes;
}

/// The darker a place of the mask, the earlier its turn.
Path DarkCells(const Rect& bounds, double time) {
    const platform::Image mask = GetCachedBundleImage("transitionmask.png").image;
    constexpr int kCells = 32;
    const double width = bounds.width / kCells, height = bounds.height / kCells;
    Path cells;
    for (int y = 0; y < kCells; ++y) {
        for (int x = 0; x < kCells; ++x) {
            // Green stands for the brightness. At time 0 no cell passes, at 0.5 those below 128,
            // and at 1 even 255 does. Multiplying before dividing keeps the integer position exact
            // enough: column 5 of a mask 64 wide reads pixel 10.
            if (mask.GetPixel(x * mask.GetWidth() / kCells, y * mask.GetHeight() / kCells).green < 256 * time)
                cells.AddRect({x * width, y * height, width, height});
        }
    }
    return cells;
}

/// Where the second picture shows, and the light on its edge.
struct Reveal {
    Path area;
    Rect shine = {};
};

Reveal GetReveal(TransitionStyle style, const Rect& bounds, double time) {
    // The triangle's legs reach width + height, so at time 1 its long side passes through the far
    // corner: for 300 by 200, x + y = 500.
    const double edge = bounds.width * time, diagonal = (bounds.width + bounds.height) * time;
    Reveal reveal;
    switch (style) {
        case TransitionStyle::kCopyMachine:
            // A band 64 wide, centred on the moving edge. The fall through is intended: the area
            // is that of the plain swipe.
            reveal.shine = Rect{edge, 0, 0, bounds.height}.Inset(-32, -bounds.height);
            [[fallthrough]];
        case TransitionStyle::kSwipe:
            reveal.area.AddRect({0, 0, edge, bounds.height});
            return reveal;
        case TransitionStyle::kPageCurl:
            reveal.shine = Disc({diagonal / 2, diagonal / 2}, diagonal / 3);
            [[fallthrough]];
        case TransitionStyle::kDiagonalSwipe:
            reveal.area.MoveTo({0, 0}).LineTo({diagonal, 0}).LineTo({0, diagonal}).Close();
            return reveal;
        case TransitionStyle::kDisintegrate:
            return {DarkCells(bounds, time)};
        case TransitionStyle::kMod:
            return {Holes(bounds, time)};
        default:
            // Flash comes here too, but only its shine is used. At time 1 the radius is half of
            // width + height, which is never less than the distance to a corner.
            reveal.shine = Disc(bounds.GetCenter(), diagonal / 2);
            reveal.area.AddEllipse(reveal.shine);
            return reveal;
    }
}

}  // namespace

void DrawTransition(Canvas& canvas, TransitionStyle style, const platform::Image& from,
                    const platform::Image& to, platform::Size size, double time) {
    const Rect bounds = Rect::At({}, size);
    canvas.DrawImage(from, bounds);
    if (style == TransitionStyle::kDissolve) return canvas.DrawImage(to, bounds, time);
    const Reveal reveal = GetReveal(style, bounds, time);
    if (style == TransitionStyle::kFlash) {
        canvas.DrawImage(to, bounds, time);
    } else {
        // The block ends the clipping before the light is drawn, since that reaches beyond the
        // revealed area.
        const platform::CanvasStateSaver saver(canvas);
        canvas.Clip(reveal.area);
        canvas.DrawImage(to, bounds);
    }
    // The sine is 0 at both ends and 1 halfway, so the light is gone when either picture stands
    // alone.
    canvas.DrawImage(GetCachedBundleImage("transitionshine.png").image, reveal.shine,
                     std::sin(std::numbers::pi * time));
}
