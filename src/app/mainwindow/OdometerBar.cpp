#include "app/mainwindow/OdometerBar.h"

#include "core/Texts.h"
#include "preview/MainLayout.h"
#include "ui/attachments/HIViewFadeAttachment.h"

#include <utility>

namespace {

constexpr double kSlideTime = 0.2, kFadeTime = 0.5;

TextID GetUnitText(const TimeLeft& time) {
    if (time.unit == TimeLeft::kHours) return time.count == 1 ? texts::kHourLeft : texts::kHoursLeft;
    return time.unit == TimeLeft::kMinutes ? texts::kMinutesLeft : texts::kSecondsLeft;
}

void ShowUnit(const CHIView& view, TextID text) {
    if (const TCFString unit = GetText(text); unit != view.GetText()) view.SetText(unit);
}

}  // namespace

void OdometerBar::SlideOut() {
    frameRate_ = {};
    showsTimeLeft_ = false;
    Find(ids::kSpeed).SetValue(0);
    Find(ids::kTimeLeft).Hide();
    Find(ids::kTimeLeftUnit).Hide();
    Find(ids::kRunBarFigures).Show();
    slideTimer_.Start(int32_t(Find(ids::kRunBar).GetFrame().height), kSlideTime);
}

void OdometerBar::SlideBack() {
    Find(ids::kRunBarFigures).Hide();
    slideTimer_.Start(0, kSlideTime);
}

void OdometerBar::SetOffset(int32_t offset) {
    const int32_t step = offset - std::exchange(offset_, offset);
    Find(ids::kRunBar).MoveBy(0, step);
    Find(ids::kListArea).OffsetFrameEdges(step, 0, 0, 0);
}

void OdometerBar::ShowProgress(const ConversionProgress& progress) {
    if (progress.framesPerSecond > 0) {
        const int rate = frameRate_.Update(progress.framesPerSecond, platform::GetCurrentEventTime());
        Find(ids::kSpeed).SetValue(rate);
        ShowUnit(Find(ids::kSpeedUnit), rate == 1 ? texts::kOneFrameASecond : texts::kFramesASecond);
    }
    if (!progress.secondsLeft) return;
    const TimeLeft time = TimeLeft::FromSeconds(*progress.secondsLeft);
    Find(ids::kTimeLeft).SetValue(time.count);
    ShowUnit(Find(ids::kTimeLeftUnit), GetUnitText(time));
    if (!std::exchange(showsTimeLeft_, true)) FadeTimeLeft(HIViewFadeAttachment::kFadeIn);
}

void OdometerBar::ShowPause() {
    frameRate_ = {};
    Find(ids::kSpeed).SetValue(0);
    if (std::exchange(showsTimeLeft_, false)) FadeTimeLeft(HIViewFadeAttachment::kFadeOut);
}

void OdometerBar::FadeTimeLeft(int direction) {
    for (const CHIView& view : {Find(ids::kTimeLeft), Find(ids::kTimeLeftUnit)})
        HIViewFadeAttachment::FadeView(view, direction, kFadeTime);
}
