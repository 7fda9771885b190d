// The gauge in the main window and its twin in the launcher, which also shows how far a run is.
#pragma once

#include "ui/skin/KavelSpeedometer.h"
#include "ui/skin/ProgressBars.h"

/// On every face, from its lower left.
constexpr HIPoint kGaugePivot{254, 208};
/// From upright to either end of the scale: 72 degrees.
constexpr float kGaugeSweep = 1.2566371f;

class MainWindowGauges : private KavelSpeedometerDelegate {
public:
    explicit MainWindowGauges(const CHIView& picture);

    /// Positive is to the right. The needles take a second.
    void RotatePointer(float angle);
    float GetPointerRotation() const { return -pointerGauge_.GetIndicatorRotation(); }
    void SetHasDevice(bool hasDevice);

    /// A negative fraction isn't known yet; none ends the bar.
    void ShowProgress(std::optional<double> fraction);

private:
    void SetPointerRotation(float angle);
    void SpeedometerImageChanged(KavelSpeedometer& gauge) override;

    CHIView picture_;
    KavelSpeedometer dockGauge_, pointerGauge_;
    CustomDockProgressBar dockProgress_;
    bool showsProgress_ = false;
    float target_ = -kGaugeSweep;
    TBiquadraticValueTransitionTimer pointerTimer_{this, &MainWindowGauges::GetPointerRotation,
                                                   &MainWindowGauges::SetPointerRotation};
};
