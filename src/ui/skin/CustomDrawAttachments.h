// Standard controls drawn from the skin's pictures. They keep their behaviour, values and keys.
#pragma once

#include "core/text/TCFString.h"
#include "ui/attachments/Attachment.h"
#include "ui/draw/ImageUtilities.h"

/// Answers the control's draw and hit-test events in its place.
class HIViewCustomDrawAttachment : public HIViewAttachment {
public:
    HIViewCustomDrawAttachment(const CHIView& view, OSType key);

    virtual void Draw(const platform::Region& /*dirty*/, platform::Canvas&) {}
    virtual Part HitTest(HIPoint) { return kPartNone; }

protected:
    OSStatus HandleEvent(TCarbonEvent& event) override;
    bool IsControlActive() const { return GetView().IsActive() && GetView().IsEnabled(); }
};

/// For a vertical scroll bar. The preference "AppleScrollBarVariant" says where its arrows lie.
class HIScrollbarCustomDrawAttachment : public HIViewCustomDrawAttachment {
public:
    static constexpr OSType kKey = FourCC("ScAt");
    explicit HIScrollbarCustomDrawAttachment(const CHIView& view, OSType key = kKey);

    HIRect GetTrackRect() const;
    HIRect GetThumbRect() const;  // empty when there is nothing to scroll
    HIRect GetArrowRect(bool up) const;
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    Part HitTest(HIPoint point) override;

private:
    enum class Arrows { AtBottom, AtTop, AtBothEnds, OneAtEachEnd };

    static Arrows ReadArrows();
    OSStatus HandleEvent(TCarbonEvent& event) override;
    OSStatus AppearanceChanged(TCarbonEvent& event);
    TCGImage GetImage(const char* name, bool isPressed = false) const;

    Arrows arrows_ = ReadArrows();
    TEventHandler<HIScrollbarCustomDrawAttachment> applicationHandler_{
        this, &HIScrollbarCustomDrawAttachment::AppearanceChanged};
};

/// The first scroll bar among the direct subviews; null when there is none.
CHIView FindScrollBarSubview(const CHIView& scrollView);

/// Each name is completed by ".active.png", and where they exist ".disabled.png" and ".mousedown.png".
class HIPopupButtonCustomDrawAttachment : public HIViewCustomDrawAttachment {
public:
    static constexpr OSType kKey = FourCC("PUAt");
    HIPopupButtonCustomDrawAttachment(const CHIView& view, OSType key, const TCFString& left,
                                      const TCFString& middle, const TCFString& right);

    void SetTextColor(platform::Color color) { textColor_ = color; }
    /// Whether a text that is too long fades out; else it is cut.
    void SetRenderFlag(bool fades) { fadesText_ = fades; }
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    Part HitTest(HIPoint) override { return kPartButton; }

private:
    ThreeSliceImages normal_, inactive_, pressed_;
    platform::Color textColor_ = platform::kWhite;
    bool fadesText_ = true;
};
