// Draws pictures and text into bitmaps, on any thread and without a display.
#pragma once

#include "platform/graphics/Image.h"

#include <memory>
#include <string>
#include <vector>

namespace platform {

struct Rect {
    double x = 0, y = 0, width = 0, height = 0;
};

struct Color {
    uint8_t red = 0, green = 0, blue = 0, alpha = 255;
    bool operator==(const Color&) const = default;
};

struct Font {
    std::string family;  // empty or missing: the system's sans serif
    double size = 12;    // pixels
    bool bold = false, italic = false, underline = false;
    bool operator==(const Font&) const = default;
};

struct TextRun {
    std::string text;  // UTF-8; "\n" begins a line
    Font font;
    Color color;
};

enum class TextAlign { Left, Center, Right };

/// Text broken into lines no wider than asked. Any thread; a program with a main loop has called
/// EnsureApplication on it before the first text.
class TextLayout {
public:
    TextLayout(const std::vector<TextRun>& runs, double width, TextAlign align = TextAlign::Left);
    ~TextLayout();
    TextLayout(TextLayout&&) noexcept;
    double GetHeight() const;
    double GetWidth() const;  // of the widest line

private:
    friend class Canvas;
    struct Implementation;
    std::unique_ptr<Implementation> implementation_;
};

class Canvas {
public:
    /// A transparent picture of its own.
    Canvas(int width, int height);
    /// The caller's memory: BGRA premultiplied or BGRX. It must outlive the canvas.
    Canvas(uint8_t* pixels, PixelLayout layout, int width, int height, int rowBytes);
    ~Canvas();

    void Save();
    void Restore();
    void Translate(double x, double y);
    void Scale(double x, double y);
    void Clip(const Rect& rect);

    void FillRect(const Rect& rect, Color color);
    /// The whole picture, scaled smoothly into the rectangle.
    void DrawImage(const Image& image, const Rect& target, double opacity = 1);
    /// With an outline of that many pixels around the letters, so that they can be read on any ground.
    void DrawText(const TextLayout& text, double x, double y, double outline = 0, Color outlineColor = {});

    /// What was drawn; the canvas is empty afterwards. No picture for a canvas over the caller's memory.
    Image TakeImage();

private:
    struct Implementation;
    std::unique_ptr<Implementation> implementation_;
};

}  // namespace platform
