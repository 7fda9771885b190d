/*
 * Lays out one line of text in a single style and draws it by its baseline. Draw and Measure share
 * LayOut, so a measured width belongs to the same shortened text that is drawn. DrawFitted
 * measures first and then picks DrawInRect or DrawWithFadeOut, which both end in Draw.
 */
#include "ui/draw/CATSUITextBox.h"

#include "core/Errors.h"
#include "ui/draw/ImageUtilities.h"

#include <cmath>

using namespace platform;

Color RGBAColorForIndex(int index, double alpha) {
    static constexpr uint32_t kColors[] = {0,        0,        0xFF0000, 0x00FF00, 0x0000FF,
                                           0xFFFFFF, 0x00FFFF, 0xFFFF00, 0xFF00FF};
    if (index < 0 || index >= std::ssize(kColors)) ThrowLException(kErrBadParameter);
    // Index 1 has the same hex value as index 0 and differs by its fixed opacity of 0.7; the
    // caller's alpha is ignored for it.
    return Color::FromHex(kColors[index], index == 1 ? 0.7 : alpha);
}

ATSUStyle CreateATSUStyle(const TCFString& family, bool isBold, bool isItalic, double size, Color color) {
    return {{family.GetUTF8CString(), size, isBold, isItalic}, color};
}

ATSUStyle ATSUStyleFromThemeFont(ThemeFontID font, Color color) {
    return {GetThemeFont(font), color};
}

CATSUITextBox::CATSUITextBox(ThemeFontID font, Canvas* canvas)
    : CATSUITextBox(ATSUStyleFromThemeFont(font), canvas) {}

TextLayout CATSUITextBox::LayOut(const TCFString& text, double width, Truncation place) const {
    // Line feeds become spaces, because the callers look only at the first line of the layout.
    const std::string line = text.FindAndReplace("\n", " ").GetUTF8CString();
    return TextLayout(
        {{width > 0 ? TruncateText(line, style_.font, width, place) : line, style_.font, style_.color}});
}

void CATSUITextBox::Draw(const TCFString& text, double x, double baseline, double width,
                         Truncation place) const {
    if (!canvas_ || text.IsEmpty()) return;
    const TextLayout layout = LayOut(text, width, place);
    // The canvas wants the top of the layout: with the baseline 12 below it, text for baseline 100
    // is drawn at 88.
    canvas_->DrawText(layout, x, baseline - layout.GetLines().front().baseline);
}

void CATSUITextBox::DrawInRect(const TCFString& text, const Rect& rect, Truncation place) const {
    // A width of 0.6 would be cut to 0, which LayOut takes as no limit, so narrower than one point
    // draws nothing.
    if (rect.width >= 1) Draw(text, std::trunc(rect.x), std::trunc(rect.y), std::trunc(rect.width), place);
}

void CATSUITextBox::DrawFitted(const TCFString& text, const Rect& rect, double fadeWidth) const {
    // The measured width is rounded: in a width of 100, text of 99.4 is drawn plainly and text of
    // 99.6 fades.
    if (MeasureWidth(text) < rect.width)
        DrawInRect(text, rect, Truncation::Middle);
    else
        DrawWithFadeOut(text, rect, fadeWidth);
}

void CATSUITextBox::DrawWithFadeOut(const TCFString& text, const Rect& rect, double fadeWidth) const {
    if (!canvas_ || rect.IsEmpty()) return;
    const double fadeStart = std::max(rect.x, rect.GetRight() - fadeWidth);
    const TCGImage mask =
        MakeAlphaGradientMask(rect.GetOrigin(), {fadeStart, rect.y}, {rect.GetRight(), rect.y});
    const CanvasStateSaver saver(*canvas_);
    canvas_->ClipToMask(mask.image, rect.Inset(0, -20));
    Draw(text, rect.x, rect.y);
}

CATSUITextBox::Bounds CATSUITextBox::Measure(const TCFString& text, double width, Truncation place) const {
    const TextLine line = LayOut(text, width, place).GetLines().front();
    return {std::round(line.bounds.width), std::round(line.baseline),
            std::round(line.bounds.height - line.baseline)};
}
