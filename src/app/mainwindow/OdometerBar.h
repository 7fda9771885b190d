// The bar with the speed and the time left, which slides out from under the top panel during a run.
#pragma once

#include "conversion/run/ConversionRun.h"
#include "ui/core/CHIView.h"
#include "ui/skin/ValueTransitionTimers.h"

class OdometerBar {
public:
    explicit OdometerBar(const CHIView& content) : content_(content) {}

    void SlideOut();
    void SlideBack();
    /// Figures that the run doesn't know yet stay as they are.
    void ShowProgress(const ConversionProgress& progress);
    /// While a result is uploaded nothing is converted.
    void ShowPause();

private:
    CHIView Find(OSType signature) const { return {content_, {signature}}; }
    int32_t GetOffset() const { return offset_; }
    void SetOffset(int32_t offset);
    void FadeTimeLeft(int direction);

    CHIView content_;
    SteadyFrameRate frameRate_;
    bool showsTimeLeft_ = false;
    int32_t offset_ = 0;
    TQuadraticValueTransitionTimer slideTimer_{this, &OdometerBar::GetOffset, &OdometerBar::SetOffset};
};
