// Draws shapes, pictures and text into windows and bitmaps; into bitmaps on any thread and without a display.
// Everything is in points, from the top left, with y growing downwards.
#pragma once

#include "platform/graphics/Geometry.h"
#include "platform/graphics/Image.h"
#include "platform/graphics/Path.h"
#include "platform/graphics/Region.h"
#include "platform/graphics/TextLayout.h"

#include <memory>
#include <optional>
#include <vector>

namespace platform {

struct NativePainter;  // QtGraphics.h

/// Pixels per point of the densest screen; 1 without windows.
double GetScreenDensity();

/// Colors along the line from start to end; beyond its ends the first and the last go on.
struct Gradient {
    struct Stop {
        double position;  // 0 to 1
        Color color;
    };
    Point start, end;
    std::vector<Stop> stops;
};

/// Falls the same way however the canvas is rotated or scaled.
struct Shadow {
    Point offset;
    double blur = 0;  // how far it spreads beyond the shape
    Color color;
};

class Canvas {
public:
    /// A transparent bitmap of its own, with a pixel for each point.
    Canvas(int width, int height);
    /// The same with `density` pixels for each point.
    Canvas(Size size, double density);
    /// The caller's memory: BGRA premultiplied or BGRX. It must outlive the canvas.
    Canvas(uint8_t* pixels, PixelLayout layout, int width, int height, int rowBytes);
    explicit Canvas(NativePainter painter);
    ~Canvas();

    double GetDensity() const;

    // The state: transformation, clip, masks, alpha and shadow.
    void Save();
    void Restore();
    void Translate(double x, double y);
    void Scale(double x, double y);
    void Rotate(double radians);  // clockwise on screen
    void Clip(const Rect& rect);
    void Clip(const Region& region);
    void Clip(const Path& path);
    /// Lets drawing through as far as the mask, stretched over the rectangle, is opaque.
    void ClipToMask(const Image& mask, const Rect& rect);
    /// Multiplies the opacity of all that follows.
    void MultiplyAlpha(double alpha);
    /// Each thing drawn from now on casts it.
    void SetShadow(const Shadow& shadow);

    void ClearRect(const Rect& rect);  // to transparent
    void FillRect(const Rect& rect, Color color);
    void FillRegion(const Region& region, Color color);
    void FillPath(const Path& path, Color color);
    void FillGradient(const Path& path, const Gradient& gradient);
    // Strokes are centered on their line.
    void StrokeRect(const Rect& rect, Color color, double width = 1);
    void StrokePath(const Path& path, Color color, double width = 1);

    /// The whole picture, scaled smoothly into the rectangle. Unless rotated, its edges fall on whole pixels.
    void DrawImage(const Image& image, const Rect& target, double opacity = 1);
    /// From its top left corner. With an outline of that width around the letters they can be read on any
    /// ground: without a color it's black, and white around dark letters.
    void DrawText(const TextLayout& text, double x, double y, double outline = 0,
                  std::optional<Color> outlineColor = {});

    /// What was drawn so far; no picture unless the canvas has a bitmap of its own.
    Image CopyImage() const;
    /// The same without copying; nothing more can be drawn.
    Image TakeImage();

private:
    struct Implementation;
    std::unique_ptr<Implementation> implementation_;
};

/// Saves the state of a canvas, and restores it at the end of the scope.
class CanvasStateSaver {
public:
    explicit CanvasStateSaver(Canvas& canvas) : canvas_(canvas) { canvas_.Save(); }
    ~CanvasStateSaver() { canvas_.Restore(); }
    CanvasStateSaver(const CanvasStateSaver&) = delete;

private:
    Canvas& canvas_;
};

}  // namespace platform
