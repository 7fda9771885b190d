#include "ui/draw/ThemeText.h"

#include <cmath>

using namespace platform;

namespace {

TextLayout LayOut(const TCFString& text, const ThemeTextStyle& style, double width) {
    const TextRun run{text.GetUTF8CString(), GetThemeFont(style.font),
                      style.isActive ? style.color : Color::FromGray(0.53)};
    return TextLayout({run}, width, style.justification);
}

/// The share of the room beside a text that lies left of it.
double GetShareAtLeft(TextAlign justification) {
    return justification == TextAlign::Right ? 1 : justification == TextAlign::Center ? 0.5 : 0;
}

}  // namespace

Point DrawThemeTextLine(const TCFString& text, const ThemeTextStyle& style, double x, double baseline,
                        double width, Truncation place) {
    const ThemeTextSize size = MeasureThemeText(text, style);
    const double boxWidth = width > 0 ? width : size.width;
    const Rect box{x - std::trunc(boxWidth * GetShareAtLeft(style.justification)), baseline - size.ascent,
                   boxWidth, size.height};
    DrawThemeTextInBox(text, style, box, width > 0 ? place : Truncation::None);
    return {box.GetRight(), baseline};
}

void DrawThemeTextInBox(const TCFString& text, const ThemeTextStyle& style, const Rect& box,
                        Truncation place) {
    if (!style.context) return;
    const TextLayout layout = LayOut(TruncatedThemeText(text, style, place, box.width), style,
                                     style.wraps ? box.width : TextLayout::kUnlimited);
    const double room = style.wraps ? 0 : box.width - layout.GetWidth();
    const double indent = style.wraps ? 0 : layout.GetLines().front().bounds.x;
    style.context->DrawText(layout, box.x + room * GetShareAtLeft(style.justification) - indent, box.y);
}

TCFString TruncatedThemeText(const TCFString& text, const ThemeTextStyle& style, Truncation place,
                             double width) {
    return TruncateText(text.GetUTF8CString(), GetThemeFont(style.font), width, place);
}

ThemeTextSize MeasureThemeText(const TCFString& text, const ThemeTextStyle& style) {
    const TextLayout layout = LayOut(text, style, TextLayout::kUnlimited);
    return {std::ceil(layout.GetWidth()), std::ceil(layout.GetHeight()),
            std::round(layout.GetLines().front().baseline)};
}

double MeasureThemeTextHeight(const TCFString& text, const ThemeTextStyle& style) {
    return std::ceil(LayOut(text, style, style.wraps ? style.wrapWidth : TextLayout::kUnlimited).GetHeight());
}
