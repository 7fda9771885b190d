/*
 * Lays out runs of text, measures them and draws them, with masks that let the overflow fade.
 * LayOut decides from the wrapping, the break mode and the width; measuring and drawing both call
 * it anew, so a setter works on whatever follows it. DrawInContext then masks, clips and draws, in
 * that order, since masks and clips affect only later drawing.
 */
#include "ui/draw/CCocoaTextRenderer.h"

#include "ui/draw/ImageUtilities.h"

#include <cmath>

using namespace platform;

namespace {

constexpr double kFadeLength = 18;

void ApplyFadeMask(Canvas& canvas, const Rect& rect, bool fadeIn, bool fadeOut) {
    if (fadeIn || fadeOut)
        canvas.ClipToMask(MakeFadeMask(int(rect.width), kFadeLength, fadeIn, fadeOut).image, rect);
}

/// Draws the last line that is whole, fading out, and answers its top.
double DrawLastLine(Canvas& canvas, const TextLayout& layout, const Rect& rect) {
    // The first line is the fallback when none fits. With bottoms at 20, 40 and 60 and a height of
    // 50, the second line is chosen and its top, 20, is answered.
    Rect last = layout.GetLines().front().bounds;
    for (const TextLine& line : layout.GetLines()) {
        if (line.bounds.GetBottom() <= rect.height) last = line.bounds;
    }
    const CanvasStateSaver saver(canvas);
    canvas.Clip(rect);
    // The mask covers just that line, so although the whole layout is drawn, only this line shows.
    ApplyFadeMask(canvas, last.Offset(rect.x, rect.y), false, true);
    canvas.DrawText(layout, rect.x, rect.y);
    return last.y;
}

}  // namespace

CCocoaTextRenderer::CCocoaTextRenderer(const TCFString& text, bool useCell)
    : CCocoaTextRenderer(AttributedText{{text.GetUTF8CString(), GetThemeFont(kThemeSystemFont), kBlack}},
                         useCell) {}

CCocoaTextRenderer::CCocoaTextRenderer(AttributedText text, bool useCell)
    : text_(std::move(text)), isCell_(useCell), wraps_(!useCell) {}

void CCocoaTextRenderer::SetThemeFont(ThemeFontID font) {
    SetFont(GetThemeFont(font == kThemeViewsFont || font == kThemeMiniSystemFont ? kThemeSystemFont : font));
}

void CCocoaTextRenderer::SetFont(const Font& font) {
    for (TextRun& run : text_) run.font = font;
}
void CCocoaTextRenderer::SetFontByName(const TCFString& family, double size) {
    SetFont({family.GetUTF8CString(), size});
}
void CCocoaTextRenderer::SetTextColor(Color color) {
    for (TextRun& run : text_) run.color = color;
}

void CCocoaTextRenderer::SetWraps(bool wraps) {
    wraps_ = wraps;
    // This replaces the break mode, so a call of SetLineBreakMode must come after SetWraps to have
    // an effect.
    SetLineBreakMode(wraps ? LineBreakMode::Words : LineBreakMode::Clip);
}

AttributedText CCocoaTextRenderer::Truncated(double width) const {
    const Truncation place = lineBreakMode_ == LineBreakMode::TruncateHead   ? Truncation::Start
                             : lineBreakMode_ == LineBreakMode::TruncateTail ? Truncation::End
                                                                             : Truncation::Middle;
    // Needs at least one run; LayOut returns before this for an empty text.
    TextRun joined = text_.front();  // a shortened text looks like its beginning throughout
    for (size_t i = 1; i < text_.size(); ++i) joined.text += text_[i].text;
    joined.text = TruncateText(joined.text, joined.font, width, place);
    return {joined};
}

TextLayout CCocoaTextRenderer::LayOut(double width) const {
    // The comparisons here rely on the order of the enum: breaking modes before Clip, shortening
    // modes after it.
    if (wraps_ && lineBreakMode_ < LineBreakMode::Clip)
        return {text_, width, alignment_,
                lineBreakMode_ == LineBreakMode::Words ? TextWrap::Words : TextWrap::Characters};
    TextLayout natural(text_);
    // Text that fits is laid out again with the width, which gives the alignment room to work in.
    if (natural.GetWidth() <= width) return {text_, width, alignment_};
    // This layout stays wider than asked, which is how DrawInContext knows that the sides have to
    // fade.
    if (lineBreakMode_ <= LineBreakMode::Clip || text_.empty()) return natural;
    return {Truncated(width), width, alignment_};
}

Rect CCocoaTextRenderer::MeasureText(double width) const {
    const TextLayout layout = LayOut(wraps_ ? width : TextLayout::kUnlimited);
    if (layout.GetWidth() == 0) return {};
    Rect used;
    for (const TextLine& line : layout.GetLines()) used = used.United(line.bounds);
    return {used.x, 0, used.width, layout.GetHeight()};
}

double CCocoaTextRenderer::GetBaselineOffset() const {
    const TextLine line = TextLayout(text_).GetLines().front();
    return line.bounds.GetBottom() - line.baseline;
}

void CCocoaTextRenderer::DrawInContext(Canvas& canvas, const Rect& rect) const {
    const TextLayout layout = LayOut(rect.width);
    Rect area = rect;
    // Text higher than the rectangle sticks out evenly: a layout of 24 in a height of 20 moves up
    // by 2.
    if (isCell_) area.y += std::round((rect.height - layout.GetHeight()) / 2);
    // With the height of its own layout, a cell can't meet the condition for fading the last line
    // below.
    if (isCell_) area.height = layout.GetHeight();

    const CanvasStateSaver saver(canvas);
    if (layout.GetWidth() > area.width)
        ApplyFadeMask(canvas, area, renderMode_ & kFadeIn, renderMode_ & kFadeOut);
    if ((renderMode_ & kFadeLastLine) && layout.GetHeight() > area.height)
        area.height = DrawLastLine(canvas, layout, area);
    canvas.Clip(area);
    canvas.DrawText(layout, area.x, area.y);
}
