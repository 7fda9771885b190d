// The picture button. Its title names a skin: "title.active.png", and where they exist ".rollover.png",
// ".mousedown.png", ".disabled.png" and ".clickmask.png", which is black where clicks count and white
// elsewhere. Its label is the subview or sibling with the same signature and the next id.
#pragma once

#include "ui/core/TViewPlus.h"

class T6Button : public TViewPlus {
    VIEW_CLASS(T6Button, "com.ostrev.hif.T6Button", "OsVk", "T6Bt")
    /// In a window that isn't active; the layout's property 'CLIC'.
    enum ClickBehavior { kLooksDisabled = 0, kLooksNormal = 1, kClicksThrough = 2 };

    explicit T6Button(platform::View& view);

    static void AttachTitleLabel(const CHIView& button) { FromHIView(button)->AttachTitleLabel(); }
    void AttachTitleLabel();
    int GetClickBehavior() const { return clickBehavior_; }
    void SetClickBehavior(int behavior);
    void SetActsOnMouseDown(bool acts) { actsOnMouseDown_ = acts; }
    /// The pictures and the click mask then cover the bounds, or as much of them as keeps their shape.
    void SetStretchImage(bool stretches) { SetSizing(stretches ? Sizing::Stretched : Sizing::Natural); }
    void SetFitsProportionally(bool fits) { SetSizing(fits ? Sizing::Fitted : Sizing::Natural); }

    HIRect GetImageRect() const;
    HISize GetOptimalSize() const { return GetImageRect().GetSize(); }
    const platform::Region& GetMouseTrackingRegion() const { return clickMask_; }
    void LoadStateImages();
    using TViewPlus::SendCommand;
    void SendCommand();  // its own

    void FinishInitialize(TCarbonEvent& event) override;
    void ApplyNibProperties() override;
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    Part HitTest(HIPoint point) override { return clickMask_.Contains(point) ? kPartButton : kPartNone; }
    OSStatus GetRegion(Part part, platform::Region& region) override;
    OSStatus GetOptimalBounds(HISize& size, double& baseline) override;
    OSStatus Track(TCarbonEvent& event, Part& hit) override;
    OSStatus MouseDown(TCarbonEvent&) override { return HoldsLabel() ? noErr : kErrNotHandled; }
    ClickActivation GetClickActivation(const TCarbonEvent& event) override;
    void BoundsChanged(uint32_t attributes, const HIRect& previous, const HIRect& current) override;
    void VisibilityChanged() override;
    void TitleChanged() override { LoadStateImages(); }
    void MouseEntered(TCarbonEvent&, int32_t) override { SetRollover(true); }
    void MouseExited(TCarbonEvent&, int32_t) override { SetRollover(false); }
    void AdjustTrackingRegion(platform::Region& region, int32_t) override { region = clickMask_; }
    platform::Role GetAccessibilityRole() const override { return platform::Role::kButton; }

private:
    enum class Sizing { Natural, Stretched, Fitted };

    void SetSizing(Sizing sizing);
    void SetRollover(bool isRollover);
    void BuildClickMask();
    void NotifyRegionsChanged();
    TCGImage GetStateImage() const;
    bool HoldsLabel() const { return label_ && label_.GetSuperview() == GetView(); }

    TCGImage active_, rollover_, mouseDown_, disabled_, maskSource_;
    platform::Region clickMask_;
    CHIView label_;
    Sizing sizing_ = Sizing::Natural;
    int clickBehavior_ = kLooksNormal;
    bool isRollover_ = false, actsOnMouseDown_ = false;
};
