// Draws one line of text from its baseline, in a theme font: whole, shortened by an ellipsis, or fading out.
#pragma once

#include "core/text/TCFString.h"
#include "platform/graphics/Canvas.h"
#include "platform/ui/Theme.h"

struct ATSUStyle {
    platform::Font font;
    platform::Color color;
};

/// Black, translucent black, red, green, blue, white, cyan, yellow, magenta; kErrBadParameter thrown for
/// others.
platform::Color RGBAColorForIndex(int index, double alpha = 1);
ATSUStyle CreateATSUStyle(const TCFString& family, bool isBold, bool isItalic, double size,
                          platform::Color color);
inline void ApplyThemeFontToATSUStyle(ATSUStyle& style, platform::ThemeFontID font) {
    style.font = platform::GetThemeFont(font);
}
ATSUStyle ATSUStyleFromThemeFont(platform::ThemeFontID font, platform::Color color = platform::kBlack);

class CATSUITextBox {
public:
    struct Bounds {
        double width, ascent, descent;  // whole points
    };

    /// Black at first. Without a canvas it only measures.
    explicit CATSUITextBox(platform::ThemeFontID font, platform::Canvas* canvas = nullptr);
    CATSUITextBox(ATSUStyle style, platform::Canvas* canvas) : style_(std::move(style)), canvas_(canvas) {}

    void SetColor(platform::Color color) { style_.color = color; }

    /// The width 0 is no limit.
    void Draw(const TCFString& text, double x, double baseline, double width = 0,
              platform::Truncation place = platform::Truncation::None) const;
    // In these three the rectangle's y is the baseline.
    void DrawInRect(const TCFString& text, const platform::Rect& rect, platform::Truncation place) const;
    /// Plainly when it fits, else fading out.
    void DrawFitted(const TCFString& text, const platform::Rect& rect, double fadeWidth) const;
    void DrawWithFadeOut(const TCFString& text, const platform::Rect& rect, double fadeWidth) const;

    Bounds Measure(const TCFString& text, double width = 0,
                   platform::Truncation place = platform::Truncation::None) const;
    double MeasureWidth(const TCFString& text) const { return Measure(text).width; }

private:
    platform::TextLayout LayOut(const TCFString& text, double width, platform::Truncation place) const;

    ATSUStyle style_;
    platform::Canvas* canvas_;
};
