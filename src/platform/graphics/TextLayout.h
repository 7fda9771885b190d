// Fonts, and text broken into lines. Any thread; a program with a main loop has called EnsureApplication on
// it before the first text.
#pragma once

#include "platform/graphics/Geometry.h"

#include <memory>
#include <string>
#include <vector>

namespace platform {

struct Font {
    std::string family;  // empty or missing: the system's sans serif
    double size = 12;    // points, which are pixels in a plain bitmap
    bool bold = false, italic = false, underline = false;
    int weight = 0;  // 100 to 900 (medium 500, semibold 600) in place of `bold`; 0: as `bold` says
    bool operator==(const Font&) const = default;
};

struct FontMetrics {
    double ascent = 0, descent = 0;  // both positive
};
FontMetrics GetFontMetrics(const Font& font);

enum class Truncation { None, Start, Middle, End };

/// The width of one unbroken line.
double MeasureText(const std::string& text, const Font& font);
/// The text itself when it fits, else with an ellipsis in place of what doesn't.
std::string TruncateText(const std::string& text, const Font& font, double width, Truncation place);

struct TextRun {
    std::string text;  // UTF-8; "\n" begins a line
    Font font;
    Color color;
    Color background = kTransparent;
};

/// Natural is the side on which the script begins.
enum class TextAlign { Left, Center, Right, Natural, Justified };
enum class TextWrap { Words, Characters };

struct TextLine {
    Rect bounds;          // what the letters take up, from the layout's top left
    double baseline = 0;  // from the layout's top
};

class TextLayout {
public:
    /// No line is broken, and lines are aligned within the widest.
    static constexpr double kUnlimited = 1 << 22;

    /// Lines no wider than `width`, aligned within it.
    TextLayout(const std::vector<TextRun>& runs, double width = kUnlimited, TextAlign align = TextAlign::Left,
               TextWrap wrap = TextWrap::Words);
    ~TextLayout();
    TextLayout(TextLayout&&) noexcept;
    TextLayout& operator=(TextLayout&&) noexcept;

    double GetHeight() const;
    double GetWidth() const;  // of the widest line
    /// At least one, also for an empty text.
    const std::vector<TextLine>& GetLines() const;

private:
    friend class Canvas;
    struct Implementation;
    std::unique_ptr<Implementation> implementation_;
};

}  // namespace platform
