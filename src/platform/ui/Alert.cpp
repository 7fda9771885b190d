// The window of an alert; Dialogs.h has the class.
#include "platform/base/MainLoop.h"
#include "platform/ui/Application.h"
#include "platform/ui/Controls.h"
#include "platform/ui/Dialogs.h"
#include "platform/ui/Window.h"

#include <list>

namespace platform {
namespace {

constexpr double kMargin = 24, kTextLeft = 80, kLeastWidth = 444, kLeastButtonWidth = 96, kGap = 8;
constexpr double kTallestText = 320;  // a longer explanation scrolls
constexpr double kPollSeconds = 0.2;

void DrawSign(Canvas& canvas, bool isInformation) {
    const auto color = [](ThemeColor which) { return GetThemeColor(which, Appearance::kPaper); };
    const Color ground = color(isInformation ? ThemeColor::kSelection : ThemeColor::kMainButton);
    const Color ink = color(isInformation ? ThemeColor::kLink : ThemeColor::kMainButtonText);
    if (isInformation) {
        canvas.FillPath(Path().AddEllipse({2, 2, 36, 36}), ground);
    } else {
        Path triangle;
        triangle.MoveTo({18, 4.5}).CurveTo({19, 2.8}, {21, 2.8}, {22, 4.5}).LineTo({38.4, 33});
        triangle.CurveTo({39.4, 34.8}, {38.4, 36.5}, {36.4, 36.5}).LineTo({3.6, 36.5});
        triangle.CurveTo({1.6, 36.5}, {0.6, 34.8}, {1.6, 33}).Close();
        canvas.FillPath(triangle, ground);
    }
    canvas.FillPath(Path().AddRoundedRect({18.25, isInformation ? 17.5 : 13.5, 3.5, 12}, 1.75), ink);
    canvas.FillPath(Path().AddEllipse({17.75, isInformation ? 10.0 : 28.0, 4.5, 4.5}), ink);
}

class AlertWindow {
public:
    explicit AlertWindow(const Alert& alert) : alert_(alert) {
        MakeButtons();
        Handle(*Add(View::Create({kMargin, kMargin, 40, 40})), kEventControlDraw, [this](Event& event) {
            DrawSign(*event.Get(kParamCanvas), alert_.isInformation);
            return kEventHandled;
        });
        AddText(alert.message, {GetThemeFont(16.0, 600), {}});
        AddText(alert.explanation, {{}, GetThemeColor(ThemeColor::kSecondText, Appearance::kPaper)});
        if (!alert.checkBox.empty()) {
            checkBox_ = Add(CheckBox::Create({kTextLeft, top_ + 4, GetTextWidth(), 20}, alert.checkBox));
            top_ += 32;
        }
        PlaceButtons();
        window_->SetTitle(alert.title);
        window_->SetParent(alert.parent);
        window_->SetModality(Modality::kApplication);
        window_->SetContentBounds({0, 0, width_, top_});
        Handle(*window_, kEventRawKeyDown, [this](Event& event) { return HandleLetter(event); });
    }

    Alert::Answer Run() {
        Timer poll([this] {
            if (const auto answer = alert_.poll()) End(*answer);
        });
        if (alert_.poll) poll.Start(kPollSeconds, true);
        window_->RunModalLoop();
        const Alert::Answer answer{answer_, checkBox_ && checkBox_->GetValue()};
        window_->Dispose();
        return answer;
    }

private:
    template <class T>
    Ref<T> Add(Ref<T> view) {
        window_->GetContentView().AddSubview(view);
        return view;
    }

    void Handle(EventTarget& target, EventType type, EventHandler::Function function) {
        handlers_.emplace_back(target, std::vector{type}, std::move(function));
    }

    double GetTextWidth() const { return width_ - kTextLeft - kMargin; }

    /// From left to right: the last first, the default one at the end.
    void MakeButtons() {
        const int count = int(alert_.buttons.size());
        double widths = 0;
        for (int number = count - 1; number >= 0; --number) {
            const Alert::Button& wanted = alert_.buttons[number];
            const Ref<View> button = Button::Create({}, wanted.title);
            const Size size = button->GetOptimalSize();
            button->SetFrame({0, 0, std::max(kLeastButtonWidth, size.width), size.height});
            widths += button->GetFrame().width + kGap;
            Handle(*button, kEventControlHit, [this, number](Event&) { return End(number); });
            if (wanted.isDefault) window_->SetDefaultButton(button);
            if (wanted.isCancel || count == 1) window_->SetCancelButton(button);
            buttons_.push_back(button);
        }
        std::ranges::stable_partition(
            buttons_, [this](const auto& button) { return button != window_->GetDefaultButton(); });
        width_ = std::max(kLeastWidth, widths - kGap + 2 * kMargin);

        // If the program ends under the alert, nobody has agreed to anything. Without a harmless answer it
        // can't be closed.
        const auto cancel = std::ranges::find_if(alert_.buttons, &Alert::Button::isCancel);
        const auto usual = std::ranges::find_if(alert_.buttons, &Alert::Button::isDefault);
        const bool canCancel = cancel != alert_.buttons.end();
        answer_ = int((canCancel ? cancel : usual) - alert_.buttons.begin()) % std::max(1, count);
        if (!canCancel && count > 1) window_->ChangeAttributes(0, kWindowCloseBox);
    }

    void AddText(const std::string& text, const FontStyle& style) {
        if (text.empty()) return;
        const Ref<StaticText> label = StaticText::Create({}, text);
        label->SetFontStyle(style);
        label->SetWraps(true);
        const double height = std::min(kTallestText, label->GetHeightForWidth(GetTextWidth()));
        Ref<View> view = label;
        if (height == kTallestText) {
            const Ref<EditText> area = EditText::Create({}, EditText::Style::kArea);
            area->SetText(text);
            area->SetReadOnly(true);
            view = area;
        }
        Add(view)->SetFrame({kTextLeft, top_, GetTextWidth(), height});
        top_ += height + kGap;
    }

    void PlaceButtons() {
        top_ = std::max(top_ + 12, 84.0);
        double left = width_ - kMargin + kGap;
        for (const auto& button : buttons_) left -= button->GetFrame().width + kGap;
        for (const auto& button : buttons_) {
            Add(button)->MoveBy(left, top_);
            left += button->GetFrame().width + kGap;
        }
        top_ += 32 + 20;
        window_->SetFocus(window_->GetDefaultButton());
    }

    /// The menu bar's keys rest while the alert is up.
    EventStatus HandleLetter(const Event& event) {
        if (event.Get(kParamModifiers) != kCommandKey) return kEventNotHandled;
        const auto button =
            std::ranges::find(alert_.buttons, event.Get(kParamCharacter), &Alert::Button::letter);
        return button == alert_.buttons.end() ? kEventHandled : End(int(button - alert_.buttons.begin()));
    }

    EventStatus End(int answer) {
        answer_ = answer;
        window_->Hide();
        return kEventHandled;
    }

    const Alert& alert_;
    Ref<Window> window_ = Window::Create(WindowClass::kSheet, {kLeastWidth, 160});
    std::vector<Ref<View>> buttons_;
    Ref<View> checkBox_;
    std::list<EventHandler> handlers_;
    double width_ = kLeastWidth, top_ = kMargin;
    int answer_ = 0;
};

}  // namespace

Alert::Answer Alert::Run() const {
    return AlertWindow(*this).Run();
}

}  // namespace platform
