#include "ui/skin/CustomDrawAttachments.h"

#include "core/AppPreferences.h"
#include "ui/draw/CCocoaTextRenderer.h"
#include "ui/draw/SkinImages.h"

#include <cmath>

using namespace platform;

namespace {

constexpr double kMinThumbLength = 20;

double GetArrowHeight() {
    return GetCachedBundleImage("scrollarrowup.active.png").GetHeight();
}

}  // namespace

HIViewCustomDrawAttachment::HIViewCustomDrawAttachment(const CHIView& view, OSType key)
    : HIViewAttachment(view, key) {
    AddEventType(kEventControlDraw);
    AddEventType(kEventControlHitTest);
    view.Invalidate();
}

OSStatus HIViewCustomDrawAttachment::HandleEvent(TCarbonEvent& event) {
    switch (event.GetType()) {
        case kEventControlDraw:
            Draw(*event.Get(kParamRegion), *event.Get(kParamCanvas));
            return noErr;
        case kEventControlHitTest:
            event.Set(kParamPart, HitTest(event.Get(kParamMouse)));
            return noErr;
        default:
            return kErrNotHandled;
    }
}

HIScrollbarCustomDrawAttachment::HIScrollbarCustomDrawAttachment(const CHIView& view, OSType key)
    : HIViewCustomDrawAttachment(view, key) {
    AddEventType(kEventScrollBarGetGeometry);
    applicationHandler_.InstallForEventType(GetApplicationEventTarget(), kEventAppearanceChanged);
}

HIScrollbarCustomDrawAttachment::Arrows HIScrollbarCustomDrawAttachment::ReadArrows() {
    const PropertyValue variant = GetAppPreference("AppleScrollBarVariant");
    return variant == "DoubleMin"    ? Arrows::AtTop
           : variant == "DoubleBoth" ? Arrows::AtBothEnds
           : variant == "Single"     ? Arrows::OneAtEachEnd
                                     : Arrows::AtBottom;
}

OSStatus HIScrollbarCustomDrawAttachment::AppearanceChanged(TCarbonEvent&) {
    arrows_ = ReadArrows();
    GetView().Invalidate();
    return kErrNotHandled;
}

OSStatus HIScrollbarCustomDrawAttachment::HandleEvent(TCarbonEvent& event) {
    if (event.GetType() != kEventScrollBarGetGeometry) return HIViewCustomDrawAttachment::HandleEvent(event);
    event.Set(kParamScrollBarGeometry,
              {GetTrackRect().Inset(0, 1), GetThumbRect(), GetArrowRect(true), GetArrowRect(false)});
    return noErr;
}

// An arrow overlaps its neighbour by a point.
HIRect HIScrollbarCustomDrawAttachment::GetArrowRect(bool up) const {
    const HIRect bounds = GetView().GetBounds();
    const double height = GetArrowHeight();
    double y = up ? 0 : bounds.height - height;
    if (up && arrows_ == Arrows::AtBottom) y = bounds.height - 2 * height + 1;
    if (!up && arrows_ == Arrows::AtTop) y = height - 1;
    return {0, y, bounds.width, height};
}

HIRect HIScrollbarCustomDrawAttachment::GetTrackRect() const {
    const HIRect bounds = GetView().GetBounds();
    const double arrow = std::max(GetArrowHeight() - 1, 0.0);
    const int arrowsAbove = arrows_ == Arrows::AtBottom ? 0 : arrows_ == Arrows::AtTop ? 2 : 1;
    return {0, arrowsAbove * arrow, bounds.width, bounds.height - 2 * arrow};
}

HIRect HIScrollbarCustomDrawAttachment::GetThumbRect() const {
    const View& bar = *GetView();
    const HIRect track = GetTrackRect().Inset(1, 1);
    const double range = double(bar.GetMaximum()) - bar.GetMinimum(), page = bar.GetViewSize();
    if (range <= 0 || track.height < kMinThumbLength) return {};
    const double length = std::max(std::trunc(page * track.height / (range + page)), kMinThumbLength);
    const double offset =
        std::trunc((double(bar.GetValue()) - bar.GetMinimum()) * (track.height - length) / range);
    return {track.x, track.y + offset, track.width, length};
}

TCGImage HIScrollbarCustomDrawAttachment::GetImage(const char* name, bool isPressed) const {
    const char* const state = !IsControlActive() ? ".disabled.png"
                              : isPressed        ? ".mousedown.png"
                                                 : ".active.png";
    return GetCachedBundleImage(TCFString(name) + state);
}

void HIScrollbarCustomDrawAttachment::Draw(const Region&, Canvas& canvas) {
    const bool isUp = GetView().GetHilite() == kPartUpButton,
               isDown = GetView().GetHilite() == kPartDownButton;
    canvas.DrawImage(GetImage("scrollarrowup", isUp).image, GetArrowRect(true));
    canvas.DrawImage(GetImage("scrollarrowdown", isDown).image, GetArrowRect(false));
    // An end of the track belongs to the arrow that it touches.
    const bool isTopPressed = arrows_ == Arrows::AtTop ? isDown : arrows_ == Arrows::OneAtEachEnd && isUp;
    const bool isBottomPressed =
        arrows_ == Arrows::AtBottom ? isUp : arrows_ == Arrows::OneAtEachEnd && isDown;
    DrawThreeSlice(canvas, GetTrackRect(),
                   {GetImage("scrollbarendup", isTopPressed), GetCachedBundleImage("scrollbarbody.png"),
                    GetImage("scrollbarenddown", isBottomPressed)},
                   Orientation::Vertical);
    DrawThreeSlice(
        canvas, GetThumbRect(),
        {GetImage("scrollbarthumbtop"), GetImage("scrollbarthumbmiddle"), GetImage("scrollbarthumbbottom")},
        Orientation::Vertical);
}

Part HIScrollbarCustomDrawAttachment::HitTest(HIPoint point) {
    if (!GetView().GetBounds().Contains(point) || !GetView().IsLatentlyVisible()) return kPartNone;
    if (!GetTrackRect().Contains(point))
        return GetArrowRect(true).Contains(point) ? kPartUpButton : kPartDownButton;
    const HIRect thumb = GetThumbRect();
    return point.y < thumb.y ? kPartPageUp : point.y < thumb.GetBottom() ? kPartIndicator : kPartPageDown;
}

CHIView FindScrollBarSubview(const CHIView& scrollView) {
    for (const CHIView& subview : scrollView.GetSubviews()) {
        if (subview->As<ScrollBar>()) return subview;
    }
    return {};
}

HIPopupButtonCustomDrawAttachment::HIPopupButtonCustomDrawAttachment(const CHIView& view, OSType key,
                                                                     const TCFString& left,
                                                                     const TCFString& middle,
                                                                     const TCFString& right)
    : HIViewCustomDrawAttachment(view, key) {
    const auto loadState = [&](const char* state) {
        const auto load = [&](const TCFString& name) {
            const TCGImage image = GetCachedBundleImage(name + state);
            return image ? image : GetCachedBundleImage(name + ".active.png");
        };
        return ThreeSliceImages{load(left), load(middle), load(right)};
    };
    normal_ = loadState(".active.png");
    inactive_ = loadState(".disabled.png");
    pressed_ = loadState(".mousedown.png");
}

void HIPopupButtonCustomDrawAttachment::Draw(const Region&, Canvas& canvas) {
    const CHIView view = GetView();
    const HIRect bounds = view.GetBounds();
    DrawThreeSlice(canvas, bounds,
                   view.GetHilite() == kPartMenu ? pressed_
                   : IsControlActive()           ? normal_
                                                 : inactive_,
                   Orientation::Horizontal);
    CCocoaTextRenderer renderer(view->GetText(), true);
    renderer.SetFont(view->GetFontStyle().font.value_or(GetThemeFont(kThemeSystemFont)));
    renderer.SetTextColor(IsControlActive() ? textColor_ : textColor_.WithAlpha(0.6));
    renderer.SetRenderMode(fadesText_ ? CCocoaTextRenderer::kFadeOut : 0);
    renderer.DrawInContext(canvas, {kThemePopupInset, 0,
                                    bounds.width - kThemePopupInset - normal_.end.GetWidth(), bounds.height});
}
