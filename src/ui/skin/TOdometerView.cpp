#include "ui/skin/TOdometerView.h"

#include "core/text/Numbers.h"
#include "ui/draw/SkinImages.h"
#include "ui/draw/ThemeText.h"

using namespace platform;

namespace {

constexpr double kDigitTop = 9, kFirstDigitLeft = 11, kDigitGap = 5;
constexpr double kSecondsPerDigit = 0.3;
constexpr TOdometerView::Place kPlaces[] = {TOdometerView::kDigitOne, TOdometerView::kDigitTwo,
                                            TOdometerView::kDigitThree};

}  // namespace

void TOdometerView::Wheel::SetOffset(int32_t offset) {
    if (std::exchange(offset_, offset) != offset) view_.Invalidate();
}

TOdometerView::TOdometerView(View& view)
    : TViewPlus(view),
      strip_(GetCachedBundleImage("OdometerDigitStrip.png")),
      background_(GetCachedBundleImage("OdometerBackground.png")),
      overlay_(GetCachedBundleImage("OdometerOverlay.png")) {
    ChangeAutoInvalidateFlags(kAutoInvalidateOnValueChange, 0);
}

void TOdometerView::FinishInitialize(TCarbonEvent&) {
    SetMaximum(std::min(GetMaximum(), 999));
    SetMinimum(std::max(GetMinimum(), 0));
    VisibilityChanged();
}

int TOdometerView::GetDigitOfValue(Place place) const {
    constexpr int kWeights[] = {100, 10, 1};
    return std::max(GetValue(), 0) / kWeights[place] % 10;
}

void TOdometerView::VisibilityChanged() {
    for (const Place place : kPlaces) {
        wheels_[place].timer.Stop();
        wheels_[place].SetOffset(GetDigitOfValue(place) * GetCellHeight());
    }
}

void TOdometerView::ValueFieldChanged() {
    if (!IsVisible()) return VisibilityChanged();
    for (const Place place : kPlaces) {
        const Wheel& wheel = wheels_[place];
        const int comingDigit = ToDigit(wheel.timer.IsActive() ? wheel.timer.GetTarget() : wheel.GetOffset());
        if (comingDigit != GetDigitOfValue(place)) SetDigit(place, GetDigitOfValue(place));
    }
}

void TOdometerView::SetDigit(Place place, int digit) {
    const int cell = GetCellHeight();
    if (cell == 0) return;
    int from = GetDigit(place), to = digit;
    if (from - to > 5) to += 10;    // forwards through 9
    if (to - from > 5) from += 10;  // backwards through 0
    Wheel& wheel = wheels_[place];
    wheel.SetOffset(from * cell + wheel.GetOffset() % cell);
    wheel.timer.Start(to * cell, kSecondsPerDigit * std::max(std::abs(to - from), 1));
}

void TOdometerView::Draw(const Region&, Canvas& canvas) {
    if (GetCellHeight() == 0) return;
    const HIRect face = HIRect::At({}, background_.GetSize());
    canvas.DrawImage(background_.image, face);
    const auto getLeft = [&](int window) {
        return kFirstDigitLeft + window * (strip_.GetWidth() + kDigitGap);
    };
    const auto drawDigit = [&](Place place, int window) {
        const double top = kDigitTop - GetDigitOffset(place) % (10 * GetCellHeight());
        canvas.DrawImage(strip_.image, HIRect::At({getLeft(window), top}, strip_.GetSize()));
    };
    drawDigit(ShowsTenths() ? kDigitTwo : kDigitOne, 0);
    if (ShowsTenths()) {
        const ThemeTextStyle style{.font = kThemeEmphasizedSystemFont, .context = &canvas, .color = kWhite};
        const TCFString& separator = GetLocaleDecimalSeparator();
        DrawThemeTextLine(separator, style, getLeft(1),
                          kDigitTop + MeasureThemeText(separator, style).ascent);
    } else {
        drawDigit(kDigitTwo, 1);
    }
    drawDigit(kDigitThree, 2);
    canvas.DrawImage(overlay_.image, face);
}

OSStatus TOdometerView::HandleEvent(TCarbonEvent& event) {
    Accessible* const accessible = event.Get(kParamAccessible);
    if (accessible && !accessible->name.empty())
        accessible->description = GetAccessibilityTitle().GetUTF8CString();
    return TViewPlus::HandleEvent(event);
}

TCFString TOdometerView::GetAccessibilityTitle() const {
    if (!ShowsTenths()) return std::to_string(GetValue());
    return TCFString::Format("%d%@%d", GetValue() / 10, GetLocaleDecimalSeparator(), GetValue() % 10);
}
