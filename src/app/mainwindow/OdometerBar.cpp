#include "app/mainwindow/OdometerBar.h"

#include "core/Texts.h"
#include "ui/attachments/HIViewFadeAttachment.h"

#include <utility>

namespace {

constexpr double kSlideTime = 0.2, kFadeTime = 0.5;

TextID GetUnitText(const TimeLeft& time) {
    if (time.unit == TimeLeft::kHours) return time.count == 1 ? texts::kHourLeft : texts::kHoursLeft;
    return time.unit == TimeLeft::kMinutes ? texts::kMinutesLeft : texts::kSecondsLeft;
}

}  // namespace

void OdometerBar::SlideOut() {
    frameRate_ = {};
    showsTimeLeft_ = false;
    Find("Spee").SetValue(0);
    Find("Real").Hide();
    Find("RtLa").Hide();
    Find("OdoC").Show();
    slideTimer_.Start(int32_t(Find("OdoA").GetFrame().height), kSlideTime);
}

void OdometerBar::SlideBack() {
    Find("OdoC").Hide();
    slideTimer_.Start(0, kSlideTime);
}

void OdometerBar::SetOffset(int32_t offset) {
    const int32_t step = offset - std::exchange(offset_, offset);
    Find("OdoA").MoveBy(0, step);
    Find("WRAP").OffsetFrameEdges(step, 0, 0, 0);
}

void OdometerBar::ShowProgress(const ConversionProgress& progress) {
    if (progress.framesPerSecond > 0)
        Find("Spee").SetValue(frameRate_.Update(progress.framesPerSecond, platform::GetCurrentEventTime()));
    if (!progress.secondsLeft) return;
    const TimeLeft time = TimeLeft::FromSeconds(*progress.secondsLeft);
    Find("Real").SetValue(time.count);
    if (const TCFString unit = GetText(GetUnitText(time)); unit != Find("RtLa").GetText())
        Find("RtLa").SetText(unit);
    if (std::exchange(showsTimeLeft_, true)) return;
    for (const CHIView& view : {Find("Real"), Find("RtLa")})
        HIViewFadeAttachment::FadeView(view, HIViewFadeAttachment::kFadeIn, kFadeTime);
}
