// The view's title on a translucent box; what doesn't fit fades out. With a command, its text can be clicked.
// The layout's font and color hold over the style bits. Properties: 'FCOL' and 'BCOL' (the colors of text and
// box), 'BGBX' (1: the box covers the view), 'WRAP' (0 or 1), 'ALIG' (LEFT or RITE).
#pragma once

#include "core/text/TCFString.h"
#include "ui/core/TViewPlus.h"
#include "ui/draw/CCocoaTextRenderer.h"

class TBoxedStaticText : public TViewPlus {
    VIEW_CLASS(TBoxedStaticText, "com.ostrev.hif.TBoxedStaticText", "OsVk", "TBST")
    /// Bits of the view's value.
    enum Style {
        kExtendUp = 0x1,  // the box runs off that side, so its corners there are square
        kExtendDown = 0x2,
        kExtendLeft = 0x4,
        kExtendRight = 0x8,
        kNoBox = 0x10,
        kAlignLeft = 0x20,
        kSmallFont = 0x40,  // with kBoldFont: the plain system font; neither: small and bold
        kBoldFont = 0x80,
        kAlignRight = 0x200,
        kTextInBox = 0x400,
        kSystemFont = 0x800,
        kBoxCoversView = 0x1000,  // else it lies 6 points higher
        kTextAtBottom = 0x2000,
        kLowBaseline = 0x4000,  // at three quarters of the height
    };

    explicit TBoxedStaticText(platform::View& view);

    /// Drawn in place of the title; an empty list brings that back.
    void SetAttributedText(AttributedText text);
    TCFString GetText() const { return GetView().GetTitle(); }
    /// Where the text lies, in the superview.
    HIRect GetTextFrame() const;

    void ApplyNibProperties() override;
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    Part HitTest(HIPoint point) override;
    platform::Role GetAccessibilityRole() const override;
    TCFString GetAccessibilityTitle() const override;

private:
    struct Placement {
        CCocoaTextRenderer renderer;
        HIRect drawn, letters;
    };

    bool Has(int bits) const { return (GetValue() & bits) == bits; }
    void ChangeStyle(int set, int clear);
    platform::ThemeFontID ChooseFont() const;
    CCocoaTextRenderer MakeRenderer() const;
    HIRect GetBox() const;
    Placement PlaceText() const;

    AttributedText attributedText_;
    platform::Color textColor_ = platform::kWhite, boxColor_ = platform::Color::FromGray(0.3, 0.9);
    bool wraps_ = true;
};
