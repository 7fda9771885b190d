// Lays a text out and draws it; what doesn't fit fades away in place of being cut. Made for one drawing.
#pragma once

#include "core/TCGImage.h"
#include "core/text/TCFString.h"
#include "platform/graphics/Canvas.h"
#include "platform/ui/Theme.h"

/// Text with its own fonts and colors.
using AttributedText = std::vector<platform::TextRun>;

class CCocoaTextRenderer {
public:
    enum RenderMode { kFadeIn = 1, kFadeOut = 2, kFadeLastLine = 4 };
    enum class LineBreakMode { Words, Characters, Clip, TruncateHead, TruncateTail, TruncateMiddle };

    /// As the title of a cell the text is one line, centered vertically; else it wraps, from the top.
    explicit CCocoaTextRenderer(const TCFString& text, bool useCell = false);
    explicit CCocoaTextRenderer(AttributedText text, bool useCell = false);

    // Each applies to the whole text.
    void SetThemeFont(platform::ThemeFontID font);
    void SetFont(const platform::Font& font);
    void SetFontByName(const TCFString& family, double size);
    void SetTextColor(platform::Color color);
    void SetAlignment(platform::TextAlign alignment) { alignment_ = alignment; }
    void SetWraps(bool wraps);
    void SetLineBreakMode(LineBreakMode mode) { lineBreakMode_ = mode; }
    void SetRenderMode(int bits) { renderMode_ = bits; }

    /// What the letters take up, from the top left of the text; the width counts only when it wraps.
    platform::Rect MeasureText(double width = platform::TextLayout::kUnlimited) const;
    /// From the bottom of the first line up to its baseline.
    double GetBaselineOffset() const;
    void DrawInContext(platform::Canvas& canvas, const platform::Rect& rect) const;

private:
    /// Within the width where the text fits or may be broken or shortened, else as wide as it is.
    platform::TextLayout LayOut(double width) const;
    AttributedText Truncated(double width) const;

    AttributedText text_;
    bool isCell_, wraps_;
    platform::TextAlign alignment_ = platform::TextAlign::Natural;
    LineBreakMode lineBreakMode_ = LineBreakMode::Words;
    int renderMode_ = 0;
};
