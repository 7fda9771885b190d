#include "app/panels/KavelAboutWindow.h"

#include "app/mainwindow/KavelMainWindow.h"
#include "app/services/Sounds.h"
#include "core/Texts.h"
#include "preview/MainLayout.h"
#include "ui/attachments/HIViewFadeAttachment.h"
#include "ui/skin/T6Picture.h"

#include <fstream>
#include <sstream>
#include <utility>

namespace {

/// Ticks of all processors since the system's start. Nice ones count: our own workers run at a low priority.
struct ProcessorTimes {
    uint64_t busy = 0, idle = 0;

    static ProcessorTimes Read() {
        std::string name;
        uint64_t user = 0, nice = 0, system = 0, idle = 0;
        std::ifstream("/proc/stat") >> name >> user >> nice >> system >> idle;
        return {user + nice + system, idle};
    }
};

class Gauge : private KavelSpeedometerDelegate {
public:
    Gauge(const CHIView& picture, bool hasDial) : picture_(picture) {
        gauge_.SetDrawsFace(hasDial);
        gauge_.SetRotationCenter(kGaugePivot.x, kGaugePivot.y);
        gauge_.SetSize(picture.GetBounds().width, picture.GetBounds().height);
        gauge_.SetIndicatorRotation(kGaugeSweep);
        SpeedometerImageChanged(gauge_);
    }

    /// 0 is the low end of the scale, 1 the high one.
    void MoveTo(double value, double seconds) {
        needle_.Start(float(kGaugeSweep * (1 - 2 * value)), seconds);
    }

private:
    void SpeedometerImageChanged(KavelSpeedometer&) override {
        T6Picture::FromHIView(picture_)->SetImage(gauge_.GetImage(), false, true, false);
    }

    CHIView picture_;
    KavelSpeedometer gauge_{this};
    TBiquadraticValueTransitionTimer_KavelSpeedometerIndicatorRotation needle_{&gauge_};
};

/// The needles rev twice when the window opens.
struct IntroStage {
    double time, value, duration;
};
constexpr IntroStage kIntro[] = {
    {0.089429, 1, 0.425376}, {0.940181, 0, 0.413394}, {1.353575, 1, 0.464319}, {2.282213, 0, 1}};

class KavelAboutWindow : public OVCarbonSafeWindow, private KavelFeedbackListener {
public:
    explicit KavelAboutWindow(bool secondWindow) {
        Create(secondWindow ? "About2" : "About", "main");
        Find(ids::kVersion).SetText(GetBundleVersionCString());
        speed_.emplace(secondWindow ? Find(ids::kPlainSpeedGauge) : Find(ids::kSpeedGauge), !secondWindow);
        if (!secondWindow) speed_->MoveTo(1, 1);
        load_.emplace(Find(ids::kProcessorGauge), !secondWindow);
        std::istringstream credits(GetText(texts::kCredits).GetUTF8CString());
        for (std::string name; std::getline(credits, name);) credits_.push_back(name);
        if (!credits_.empty()) Find(ids::kCredit).SetText(credits_.front());
        if (KavelMainWindow* const window = KavelMainWindow::Get()) window->SetFeedbackListener(this);
        timer_.Start(kIntro[0].time);
    }

    ~KavelAboutWindow() override {
        KavelMainWindow* const window = KavelMainWindow::Get();
        if (window && window->GetFeedbackListener() == this) window->SetFeedbackListener(nullptr);
    }

private:
    void SetFeedbackValue(double speedFactor) override {
        constexpr double kFullScale = 6, kNeedleStop = 1.1;
        speed_->MoveTo(std::min(speedFactor / kFullScale, kNeedleStop), 0.4);
    }

    void Tick() {
        if (stage_ < std::size(kIntro)) return PlayIntroStage();
        const ProcessorTimes now = ProcessorTimes::Read(), before = std::exchange(times_, now);
        const double busy = double(now.busy - before.busy), idle = double(now.idle - before.idle);
        if (busy + idle > 0) load_->MoveTo(busy / (busy + idle), 0.7);
        if (credits_.size() > 1) ShowNextCredit();
    }

    void PlayIntroStage() {
        const IntroStage& stage = kIntro[stage_++];
        speed_->MoveTo(stage.value, stage.duration);
        load_->MoveTo(stage.value, stage.duration);
        times_ = ProcessorTimes::Read();
        stage_ < std::size(kIntro) ? timer_.Start(kIntro[stage_].time - stage.time) : timer_.Start(1, true);
    }

    /// Each name shows for a tick, and fades out in the next.
    void ShowNextCredit() {
        const bool shows = ++creditTick_ % 2 == 0;
        if (shows) Find(ids::kCredit).SetText(credits_[creditTick_ / 2 % credits_.size()]);
        HIViewFadeAttachment::FadeView(
            Find(ids::kCredit), shows ? HIViewFadeAttachment::kFadeIn : HIViewFadeAttachment::kFadeOut, 0.5);
    }

    std::optional<Gauge> speed_, load_;
    std::vector<TCFString> credits_;
    size_t stage_ = 0, creditTick_ = 0;
    ProcessorTimes times_;
    TimerTask timer_{[this] { Tick(); }};
};

}  // namespace

void ShowAboutWindow(bool secondWindow) {
    auto window = std::make_unique<KavelAboutWindow>(secondWindow);
    window->Show();
    TWindow::KeepUntilClosed(std::move(window));
    if (secondWindow) PlayBundleSound("engine");
}

void CloseAboutWindows() {
    for (const auto& window : platform::Window::GetAll()) {
        if (auto* const about = dynamic_cast<KavelAboutWindow*>(TWindow::FromWindowRef(window.get())))
            about->Close();
    }
}
