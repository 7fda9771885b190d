// Shows the view's value as three digits that roll; with the maximum 99 as two with a decimal separator.
#pragma once

#include "core/text/TCFString.h"
#include "ui/core/TViewPlus.h"
#include "ui/skin/ValueTransitionTimers.h"

#include <array>

class TOdometerView : public TViewPlus {
    VIEW_CLASS(TOdometerView, "com.ostrev.hif.TOdometerView", "OsVk", "OdoM")
    enum Place { kDigitOne, kDigitTwo, kDigitThree };  // hundreds, tens, ones

    explicit TOdometerView(platform::View& view);

    /// The one at the top of its window now.
    int GetDigit(Place place) const { return ToDigit(GetDigitOffset(place)); }
    /// Rolls there the shorter way.
    void SetDigit(Place place, int digit);
    /// Points from the top of the strip to what is shown; ten cells more show the same.
    int32_t GetDigitOffset(Place place) const { return wheels_[place].GetOffset(); }

    void FinishInitialize(TCarbonEvent& event) override;
    void VisibilityChanged() override;
    void ValueFieldChanged() override;
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    /// Screen readers get the value as the name, or behind the name that the view has.
    OSStatus HandleEvent(TCarbonEvent& event) override;
    platform::Role GetAccessibilityRole() const override { return platform::Role::kText; }
    TCFString GetAccessibilityTitle() const override;

private:
    class Wheel {
    public:
        Wheel(TOdometerView& view) : view_(view) {}
        int32_t GetOffset() const { return offset_; }
        void SetOffset(int32_t offset);

        TQuadraticValueTransitionTimer timer{this, &Wheel::GetOffset, &Wheel::SetOffset};

    private:
        TOdometerView& view_;
        int32_t offset_ = 0;
    };

    int GetCellHeight() const { return int(strip_.GetHeight()) / 11; }  // 0 to 9, and 0 again
    int ToDigit(int32_t offset) const { return GetCellHeight() > 0 ? offset / GetCellHeight() % 10 : 0; }
    int GetDigitOfValue(Place place) const;
    bool ShowsTenths() const { return GetMaximum() == 99; }

    TCGImage strip_, background_, overlay_;
    std::array<Wheel, 3> wheels_{*this, *this, *this};
};
