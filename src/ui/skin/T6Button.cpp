/*
 * Shows one picture out of a set and takes clicks only inside a mask of the same size. The title
 * chooses the pictures, they give the mask, and the mask serves hit tests, the clickable region
 * and mouse tracking; a new title or sizing therefore has to pass through BuildClickMask. Which
 * picture shows isn't stored: Draw works it out from the enabled, active, pressed and rollover
 * states.
 */
#include "ui/skin/T6Button.h"

#include "ui/attachments/HIViewBinder.h"
#include "ui/attachments/MouseAttachments.h"
#include "ui/core/Utilities.h"
#include "ui/draw/ImageUtilities.h"
#include "ui/draw/SkinImages.h"

using namespace platform;

T6Button::T6Button(View& view) : TViewPlus(view) {
    // GetStateImage depends on these three states, so a change of any of them has to redraw the
    // button.
    ChangeAutoInvalidateFlags(kAutoInvalidateOnActivate | kAutoInvalidateOnHilite | kAutoInvalidateOnEnable,
                              0);
}

void T6Button::FinishInitialize(TCarbonEvent&) {
    LoadStateImages();
    AttachTitleLabel();
}

void T6Button::ApplyNibProperties() {
    SetClickBehavior(GetView()->GetIntegerProperty(FourCC("CLIC")).value_or(clickBehavior_));
    // FinishInitialize tries this too; once a label is found, a further call does nothing.
    AttachTitleLabel();
}

void T6Button::AttachTitleLabel() {
    const CHIView view = GetView();
    const HIViewID labelID{view.GetID().signature, view.GetID().id + 1};
    if (label_ || labelID.signature == 0) return;
    label_ = view.FindSubviewByID(labelID, false);
    if (!label_ && view.GetSuperview()) label_ = view.FindSiblingByID(labelID, false);
    if (!label_) return;
    // A subview moves along by itself, but a sibling must be bound to the button.
    if (!HoldsLabel()) HIViewBinder::Bind(label_, 0, HIViewBinder::kSameAsMove, view);
    view->SetLabel(label_.Get());
}

void T6Button::SetClickBehavior(int behavior) {
    clickBehavior_ = behavior;
    Invalidate();
}

void T6Button::SetSizing(Sizing sizing) {
    if (std::exchange(sizing_, sizing) != sizing) BuildClickMask();
}

void T6Button::SetRollover(bool isRollover) {
    if (std::exchange(isRollover_, isRollover) != isRollover) Invalidate();
}

void T6Button::LoadStateImages() {
    const TCFString title = GetView().GetText();
    active_ = GetCachedBundleImage(title + ".active.png");
    rollover_ = GetCachedBundleImage(title + ".rollover.png");
    mouseDown_ = GetCachedBundleImage(title + ".mousedown.png");
    disabled_ = GetCachedBundleImage(title + ".disabled.png");
    maskSource_ = GetCachedBundleImage(title + ".clickmask.png");
    // Without a mask of its own, the skin's active picture decides where clicks count.
    if (!maskSource_) maskSource_ = active_;
    BuildClickMask();
    if (rollover_) ActivateInterface(kMouseTracking);
}

void T6Button::BuildClickMask() {
    // The mask must match the picture as shown: one of 100 by 40 stretched over bounds of 200 by
    // 40 needs a mask of 200 by 40.
    const HISize size = sizing_ == Sizing::Natural ? maskSource_.GetSize() : GetOptimalSize();
    const OneBitMask mask = MakeOneBitMask(maskSource_.image.Scaled(int(size.width), int(size.height)));
    clickMask_ = Region::FromBitmap(mask.bits, mask.width, mask.height, mask.rowBytes);
    NotifyRegionsChanged();
}

void T6Button::NotifyRegionsChanged() {
    GetView().RegionChanged();
    Invalidate();
    // Mouse tracking has a region of its own that must follow the mask; the attachment is absent
    // where tracking was never turned on.
    if (auto* tracker =
            HIViewAttachment::Find<HIMouseTrackingAttachment>(GetView(), HIMouseTrackingAttachment::kKey))
        tracker->UpdateTrackingRegion();
}

HIRect T6Button::GetImageRect() const {
    // The active picture sets the size for all states, so the button doesn't jump when another one
    // shows.
    if (!active_ || sizing_ == Sizing::Natural) return HIRect::At({}, active_.GetSize());
    if (sizing_ == Sizing::Stretched) return Bounds();
    return HIRect::At({}, FitSizeWithin(active_.GetSize(), Bounds().GetSize(), true));
}

TCGImage T6Button::GetStateImage() const {
    // In an inactive window both kLooksDisabled and kClicksThrough give the disabled look, except
    // while the button is pressed. An empty result makes Draw fall back to the active picture.
    if (!IsEnabled() || (!IsActive() && clickBehavior_ != kLooksNormal && GetHilite() != kPartButton))
        return disabled_;
    if (GetHilite() == kPartButton) return mouseDown_;
    return isRollover_ ? rollover_ : TCGImage();
}

void T6Button::Draw(const Region&, Canvas& canvas) {
    const TCGImage image = GetStateImage();
    canvas.DrawImage((image ? image : active_).image, GetImageRect());
}

OSStatus T6Button::GetRegion(Part part, Region& region) {
    const HIRect image = GetImageRect();
    switch (part) {
        case kPartStructure:
            // A missing or tiny picture would leave the view next to no structure, so the bounds
            // stand in.
            region = image.width > 3 && image.height > 3 ? image : Bounds();
            return noErr;
        case kPartContent:
            region = Bounds();
            return noErr;
        case kPartClickable:
            region = clickMask_;
            return noErr;
        default:
            return kErrNotHandled;
    }
}

OSStatus T6Button::GetOptimalBounds(HISize& size, double& baseline) {
    size = GetOptimalSize();
    baseline = 0;
    return noErr;
}

OSStatus T6Button::Track(TCarbonEvent&, Part& hit) {
    if (!actsOnMouseDown_) return kErrNotHandled;
    Hilite(kPartButton);
    SendCommand();
    Hilite(kPartNone);
    // The command has already gone out on the press, so no part is reported as hit.
    hit = kPartNone;
    return noErr;
}

void T6Button::SendCommand() {
    SendCommand(GetView().GetCommandID());
}

ClickActivation T6Button::GetClickActivation(const TCarbonEvent& event) {
    // A button that clicks through acts while its window stays inactive; the others activate the
    // window as well. With the Command key held, neither kind handles the click.
    if (clickBehavior_ == kClicksThrough)
        return IsCommandKeyDown(&event) ? ClickActivation::kActivateAndIgnore : ClickActivation::kHandleOnly;
    return IsCommandKeyDown(&event) ? ClickActivation::kIgnore : ClickActivation::kActivateAndHandle;
}

void T6Button::BoundsChanged(uint32_t attributes, const HIRect&, const HIRect&) {
    // In natural size the mask doesn't depend on the bounds.
    if ((attributes & kBoundsSizeChanged) && sizing_ != Sizing::Natural) BuildClickMask();
}

void T6Button::VisibilityChanged() {
    // A sibling isn't hidden along with the button, so it is told separately.
    if (!HoldsLabel()) label_.SetVisible(GetView().IsLatentlyVisible());
    // Otherwise the rollover picture could still show when the button appears again.
    if (!IsVisible()) SetRollover(false);
}
