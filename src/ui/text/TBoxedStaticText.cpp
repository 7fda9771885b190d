/*
 * Draws a title or attributed text over an optional box, with the look packed as style bits into
 * the control's value. MakeRenderer picks text, font and color; PlaceText measures the result and
 * decides between whole text, one fading line and a fading last line. Draw, GetTextFrame and
 * HitTest go through PlaceText, so the clickable area follows the letters as drawn. The layout
 * isn't kept, so each of these calls measures anew.
 */
#include "ui/text/TBoxedStaticText.h"

#include "ui/draw/ImageUtilities.h"

#include <cmath>

using namespace platform;

namespace {

constexpr double kRadius = 6;

}  // namespace

TBoxedStaticText::TBoxedStaticText(View& view) : TViewPlus(view) {
    ChangeAutoInvalidateFlags(kAutoInvalidateOnActivate | kAutoInvalidateOnEnable |
                                  kAutoInvalidateOnTitleChange | kAutoInvalidateOnValueChange,
                              0);
}

void TBoxedStaticText::ApplyNibProperties() {
    const View& view = *GetView();
    textColor_ = view.GetColorProperty(FourCC("FCOL")).value_or(textColor_);
    boxColor_ = view.GetColorProperty(FourCC("BCOL")).value_or(boxColor_);
    if (view.GetIntegerProperty(FourCC("BGBX")).value_or(0)) ChangeStyle(kBoxCoversView, 0);
    wraps_ = view.GetIntegerProperty(FourCC("WRAP")).value_or(wraps_);
    // A value other than RITE or LEFT clears both bits, which centers the text.
    if (const auto side = view.GetProperty(FourCC("ALIG")))
        ChangeStyle(side == "RITE" ? kAlignRight : side == "LEFT" ? kAlignLeft : 0, kAlignLeft | kAlignRight);
    Invalidate();
}

void TBoxedStaticText::ChangeStyle(int set, int clear) {
    const int32_t style = (GetValue() & ~clear) | set;
    // The maximum goes up first so that it can't hold back the new bits: style 0x1010 needs at
    // least 4112.
    SetMaximum(std::max(GetMaximum(), style));
    SetValue(style);
}

void TBoxedStaticText::SetAttributedText(AttributedText text) {
    attributedText_ = std::move(text);
    Invalidate();
}

ThemeFontID TBoxedStaticText::ChooseFont() const {
    // The small bit is tested first, then bold; kSystemFont counts only when neither is set.
    if (Has(kSmallFont)) return Has(kBoldFont) ? kThemeSystemFont : kThemeSmallSystemFont;
    if (Has(kBoldFont)) return kThemeEmphasizedSystemFont;
    return Has(kSystemFont) ? kThemeSystemFont : kThemeSmallEmphasizedSystemFont;
}

CCocoaTextRenderer TBoxedStaticText::MakeRenderer() const {
    const TextRun title{GetView()->GetTitle(), GetFontStyle().font.value_or(GetThemeFont(ChooseFont())),
                        GetFontStyle().color.value_or(textColor_)};
    // The font and color chosen above serve the title alone, as attributed runs bring their own.
    CCocoaTextRenderer renderer(attributedText_.empty() ? AttributedText{title} : attributedText_);
    renderer.SetAlignment(TextAlign::Left);
    renderer.SetWraps(wraps_);
    return renderer;
}

HIRect TBoxedStaticText::GetBox() const {
    // An extended side moves out by the corner radius, which puts its rounded corners past the
    // view's edge. In a view 100 wide and 20 high, kExtendLeft alone gives x -6, y -6, width 106
    // and height 20.
    const auto extent = [&](Style side) { return Has(side) ? kRadius : 0; };
    return {-extent(kExtendLeft), (Has(kBoxCoversView) ? 0 : -kRadius) - extent(kExtendUp),
            Bounds().width + extent(kExtendLeft) + extent(kExtendRight),
            Bounds().height + extent(kExtendUp) + extent(kExtendDown)};
}

TBoxedStaticText::Placement TBoxedStaticText::PlaceText() const {
    CCocoaTextRenderer renderer = MakeRenderer();
    const HISize room = Bounds().GetSize();
    const double lineHeight = std::trunc(renderer.MeasureText().height);
    HISize size = renderer.MeasureText(room.width).GetSize();
    const bool fits = size.width <= room.width && size.height <= room.height;
    // Text that is too big stays wrapped only if the height exceeds two lines: with lines of 17, a
    // height of 34 gives one fading line, and 35 a wrapped text whose last line fades.
    const bool isOneLine = !fits && (!wraps_ || 2 * lineHeight >= room.height);
    renderer.SetRenderMode(isOneLine ? CCocoaTextRenderer::kFadeOut : CCocoaTextRenderer::kFadeLastLine);
    if (isOneLine) {
        renderer.SetWraps(false);
        size = renderer.MeasureText().GetSize();
    }

    HIPoint origin;
    if (fits || isOneLine) {
        const double spare = std::max(room.width - size.width, 0.0);
        origin.x = Has(kAlignRight) ? spare : Has(kAlignLeft) ? 0 : spare / 2;
        // In a view 40 high, text 16 high with a baseline offset of 4 gets y 18 from kLowBaseline:
        // it ends at 34, with the baseline at 30.
        origin.y = Has(kTextInBox)      ? 0
                   : Has(kTextAtBottom) ? room.height - size.height
                   : Has(kLowBaseline)  ? 0.75 * room.height + renderer.GetBaselineOffset() - size.height
                                        : (room.height - size.height) / 2;
    }
    // This replaces the alignment worked out above, since the box may begin outside the view.
    if (fits && Has(kTextInBox) && !Has(kNoBox)) origin = GetBox().GetOrigin();
    origin = {std::floor(origin.x), std::round(origin.y)};
    // The renderer gets the view's full width, while letters is the measured text cut to the
    // bounds.
    const HIRect drawn = HIRect::At(origin, {room.width, isOneLine ? size.height : room.height});
    return {std::move(renderer), drawn, HIRect::At(origin, size).Intersected(Bounds())};
}

void TBoxedStaticText::Draw(const Region&, Canvas& canvas) {
    if (!Has(kNoBox)) {
        Path box;
        // Has asks for all the bits it is given, so the radius drops to 0 only when the box
        // extends on all four sides.
        const bool isSquare = Has(kExtendUp | kExtendDown | kExtendLeft | kExtendRight);
        canvas.FillPath(AddRoundedRectPath(box, GetBox(), isSquare ? 0 : kRadius), boxColor_);
    }
    const Placement text = PlaceText();
    text.renderer.DrawInContext(canvas, text.drawn);
}

HIRect TBoxedStaticText::GetTextFrame() const {
    return PlaceText().letters.Offset(Frame().x, Frame().y);
}

Part TBoxedStaticText::HitTest(HIPoint point) {
    const bool isHit =
        GetView().GetCommandID() != 0 && (GetText().IsEmpty() || PlaceText().letters.Contains(point));
    return isHit ? kPartButton : kPartNone;
}

Role TBoxedStaticText::GetAccessibilityRole() const {
    return GetView().GetCommandID() != 0 ? Role::kButton : Role::kText;
}

TCFString TBoxedStaticText::GetAccessibilityTitle() const {
    std::string text;
    for (const TextRun& run : attributedText_) text += run.text;
    return attributedText_.empty() ? GetText() : TCFString(text);
}
