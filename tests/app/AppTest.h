// The whole application inside the test's process, without a display and in a home folder of its own.
#pragma once

#include "app/mainwindow/KavelMainWindow.h"
#include "app/shell/KavelApp.h"
#include "core/AppPreferences.h"
#include "core/threads/LXThread.h"
#include "platform/ui/Application.h"
#include "support/Tools.h"
#include "support/User.h"

#include <gmock/gmock.h>

#include <deque>

inline void ServeUntil(const std::function<bool()>& holds,
                       std::source_location place = std::source_location::current()) {
    ASSERT_TRUE(WaitUntil(holds)) << place.file_name() << ":" << place.line();
}

/// Depth first.
inline std::vector<CHIView> GetDescendants(const CHIView& view) {
    std::vector<CHIView> all;
    for (const CHIView& subview : view.GetSubviews()) {
        all.push_back(subview);
        std::ranges::copy(GetDescendants(subview), std::back_inserter(all));
    }
    return all;
}

/// Works a window's controls as the person would.
class Form {
public:
    explicit Form(const CHIView& view) : view_(view) {}
    explicit Form(WindowRef window) : view_(CHIView::GetContentView(window)) {}

    const CHIView& GetView() const { return view_; }
    CHIView operator[](const char (&id)[5]) const { return view_.FindSubview(MakeViewID(id)); }
    std::string Text(const char (&id)[5]) const { return (*this)[id]->GetText(); }
    std::string AllTexts() const {
        std::string texts;
        for (const CHIView& view : GetDescendants(view_)) {
            if (view.IsVisible()) texts += view->GetText() + "\n";
        }
        return texts;
    }
    void Click(const char (&id)[5]) const { Hit((*this)[id]); }
    void Press(const std::string& title) const {
        for (const CHIView& view : GetDescendants(view_)) {
            if (view->As<platform::Button>() && view.IsVisible() && view->GetTitle() == title)
                return Hit(view);
        }
        FAIL() << "no button " << title << " among\n" << AllTexts();
    }
    void Type(const char (&id)[5], const std::string& text) const {
        (*this)[id].SetText(text);
        (*this)[id]->Send(TCarbonEvent(kEventTextDidChange));
    }
    void Choose(const char (&id)[5], const std::string& item) const {
        const CHIView popup = (*this)[id];
        for (int number = 1; number <= popup.GetMenuRef().CountItems(); ++number) {
            if (popup.GetMenuRef().GetItem(number).text != item) continue;
            popup.SetValue(number);
            return Hit(popup);
        }
        FAIL() << "no item " << item;
    }

private:
    static void Hit(const CHIView& control) {
        EXPECT_TRUE(control.IsVisible() && control.IsEnabled()) << control->GetText();
        control->SendHit();
    }

    CHIView view_;
};

class AppTest : public testing::Test {
protected:
    AppTest() {
        setenv("HOME", home.GetPath().c_str(), 1);
        setenv("XDG_CONFIG_HOME", (home / "config").c_str(), 1);
        setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nonexistent", 1);
        setenv("ALSA_CONFIG_PATH", "/dev/null", 1);
        StartTestApplication();
        dialogWatcher_.emplace([this] { AnswerDialog(); }).Start(0.005, true);
    }
    ~AppTest() override {
        EXPECT_TRUE(dialogs_.empty()) << "a dialog hasn't come";
        if (app) app->WillTerminate();
        app.reset();
        LXThread::WaitForAll();  // as the program does: a preview may still be in the making
    }

    void Start() {
        SetEULAAcceptedForCurrentBuild();
        Launch();
    }
    void Launch() {
        app.emplace();
        app->Initialize();
        app->FinishStartup();
    }
    KavelMainWindow& GetWindow() const { return *app->GetMainWindow(); }
    Form Main() const { return Form(GetWindow().GetWindowRef()); }
    TKavelTable& GetTable() const { return *TKavelTable::FromHIView(Main()["KaVT"]); }
    Form Row(int row) const { return Form(GetTable().GetCell(row)->GetView()); }
    std::vector<std::string> GetRowNames() const {
        std::vector<std::string> names;
        for (int row = 1; row <= GetWindow().GetItemCount(); ++row)
            names.push_back(GetWindow().GetGroup(row)->GetDisplayName().GetUTF8CString());
        return names;
    }
    /// The visible one of that title; null when there is none.
    static WindowRef FindWindow(const std::string& title) {
        for (const auto& window : platform::Window::GetAll()) {
            if (window->IsVisible() && window->GetTitle() == title) return window.get();
        }
        return nullptr;
    }
    /// As a menu of the main window would.
    void Command(const char (&command)[5]) const {
        GetWindow().GetWindowRef()->SendCommand({FourCC(command)});
    }

    /// Copies of one short film, under these names in the home folder.
    std::vector<TFSSpec> MakeFilms(const std::vector<std::string>& names) const {
        const std::string film = home / ".film.mp4";
        if (!std::filesystem::exists(film)) MakeClip(film, "-c:v libx264 -preset ultrafast -c:a aac", 1);
        std::vector<TFSSpec> films;
        for (const std::string& name : names) {
            std::filesystem::create_directories(std::filesystem::path(home / name).parent_path());
            std::filesystem::copy_file(film, home / name);
            films.emplace_back(home / name);
        }
        return films;
    }
    void Add(const std::vector<std::string>& names) {
        ASSERT_EQ(GetWindow().AddFiles(MakeFilms(names), -1, true), noErr);
    }
    /// Half an hour.
    void AddEndlessFilm() {
        RunFFmpeg("-stream_loop 1000 -i " +
                  Quoted(MakeClip(home / "piece.mp4", "-an -crf 51", 2, "640x480", "5")) + " -c copy " +
                  Quoted(home / "endless.mp4"));
        ASSERT_EQ(GetWindow().AddFiles({TFSSpec(home / "endless.mp4")}, -1, true), noErr);
    }
    /// Few disks have room for half an hour in this format.
    void AskForTooMuchRoom(int row) const {
        KavelAsset& item = *GetWindow().GetGroup(row)->GetAsset(0);
        KavelSettings settings = item.GetSettings();
        settings.params.videoBitRate = INT32_MAX;
        item.SetSettings(settings);
    }
    void Convert() {
        ServeUntil([&] { return Main()["Star"].IsVisible(); });  // it comes back slowly
        Main().Click("Star");
        ServeUntil([&] { return !GetWindow().IsEncoding(); });
    }

    /// The next modal window is handed to the function, which must close it. One that nobody expects fails
    /// the test.
    void ExpectDialog(std::function<void(const Form&)> answer) { dialogs_.push_back(std::move(answer)); }
    void ExpectAlert(const std::string& words, const std::string& button = "OK") {
        ExpectDialog([words, button](const Form& alert) {
            EXPECT_THAT(alert.AllTexts(), testing::HasSubstr(words));
            alert.Press(button);
        });
    }
    void WaitForDialogs() {
        ServeUntil([&] { return dialogs_.empty(); });
    }

    const ScratchFolder home;
    std::optional<KavelApp> app;

private:
    void AnswerDialog() {
        for (const auto& window : platform::Window::GetAll()) {
            const bool isDialog =
                window->IsVisible() && window->GetModality() == platform::Modality::kApplication;
            if (!isDialog || std::ranges::count(answered_, window)) continue;
            if (!window->GetContentView().IsEnabled()) continue;  // the keyring still has to answer
            answered_.push_back(window);
            if (dialogs_.empty()) {
                ADD_FAILURE() << "a dialog that nobody expects:\n" << Form(window.get()).AllTexts();
                return window->Hide();
            }
            const auto answer = std::move(dialogs_.front());
            dialogs_.pop_front();
            EXPECT_NO_THROW(answer(Form(window.get())));
            if (HasFailure()) window->Hide();
            return;
        }
    }

    std::deque<std::function<void(const Form&)>> dialogs_;
    std::vector<platform::Ref<platform::Window>> answered_;
    std::optional<TimerTask> dialogWatcher_;
};
