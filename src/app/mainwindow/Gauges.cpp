#include "app/mainwindow/Gauges.h"

#include "platform/desktop/Desktop.h"
#include "ui/draw/SkinImages.h"
#include "ui/skin/T6Picture.h"

#include <utility>

MainWindowGauges::MainWindowGauges(const CHIView& picture) : picture_(picture) {
    T6Picture::FromHIView(picture_)->SetDarkensWhenPressed(false);
    dockGauge_.SetFaceImage(GetCachedBundleImage("gauge_face_standalone.png"));
    dockGauge_.SetAlternateFaceImage(GetCachedBundleImage("gauge_face_standalone_alt.png"));
    pointerGauge_.SetSize(picture_.GetBounds().width, picture_.GetBounds().height);
    for (KavelSpeedometer* gauge : {&dockGauge_, &pointerGauge_}) {
        gauge->SetRotationCenter(kGaugePivot.x, kGaugePivot.y);
        gauge->SetUsesAlternateFace(true);
        gauge->SetDelegate(this);
    }
    SetPointerRotation(target_);
}

void MainWindowGauges::RotatePointer(float angle) {
    if (std::exchange(target_, angle) != angle) pointerTimer_.Start(angle, 1);
}

void MainWindowGauges::SetPointerRotation(float angle) {
    dockGauge_.SetIndicatorRotation(-angle);
    pointerGauge_.SetIndicatorRotation(-angle);
}

void MainWindowGauges::SetHasDevice(bool hasDevice) {
    for (KavelSpeedometer* gauge : {&dockGauge_, &pointerGauge_}) gauge->SetUsesAlternateFace(!hasDevice);
}

void MainWindowGauges::SpeedometerImageChanged(KavelSpeedometer& gauge) {
    if (&gauge == &pointerGauge_)
        return T6Picture::FromHIView(picture_)->SetImage(gauge.GetImage(), false, false, false);
    dockProgress_.SetBaseImage(gauge.GetImage());
    if (!showsProgress_) platform::SetLauncherImage(gauge.GetImage().image);
}

void MainWindowGauges::ShowProgress(std::optional<double> fraction) {
    const bool wasShown = std::exchange(showsProgress_, fraction.has_value());
    if (!fraction) return wasShown ? dockProgress_.End() : void();
    wasShown ? dockProgress_.SetProgress(*fraction) : dockProgress_.Begin(*fraction);
    dockProgress_.SetMenuText(*fraction < 0 ? TCFString() : TCFString::Format("%d %%", int(*fraction * 100)));
}
