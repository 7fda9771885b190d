// An active window of 300 x 200 with a skin of its own, for tests of single views.
#pragma once

#include "support/TestSkin.h"
#include "support/User.h"
#include "ui/core/CHIView.h"

#include <gmock/gmock.h>

/// Sets a variable of the environment until the end of the scope.
class ScopedEnvironment {
public:
    ScopedEnvironment(const char* name, const std::string& value) : name_(name) {
        if (const char* before = getenv(name)) before_ = before;
        setenv(name, value.c_str(), 1);
    }
    ~ScopedEnvironment() { before_ ? setenv(name_, before_->c_str(), 1) : unsetenv(name_); }

private:
    const char* name_;
    std::optional<std::string> before_;
};

class WidgetTest : public WindowTest {
protected:
    WidgetTest() { Present(*window); }

    static std::string Spell(OSType code) {
        return {char(code >> 24), char(code >> 16), char(code >> 8), char(code)};
    }

    /// The commands that have reached the window since the last call, each followed by a space.
    std::string TakeCommands() { return std::exchange(commands_, {}); }

    /// Lets go of the window and all that is in it.
    void CloseWindow() {
        content = {};
        std::exchange(window, nullptr)->Dispose();
    }

    void Click(HIPoint point, Modifiers modifiers = 0) { user::Click(*content, point, modifiers); }

    /// `beforeRelease` runs, and may wait, while the button is still down.
    void Drag(
        HIPoint from, HIPoint to, const user::Step& beforeRelease = [] {}) {
        const HIPoint middle{(from.x + to.x) / 2, (from.y + to.y) / 2};
        bool isDone = false;
        user::Do({user::Press(*content, from), user::Move(*content, middle), user::Move(*content, to),
                  [&] {
                      user::Await([&] { return isDone; })();
                      beforeRelease();
                      isDone = true;
                  },
                  user::Release()});
    }

    TestSkin skin;
    platform::Ref<platform::Window> window =
        platform::Window::Create(platform::WindowClass::kDocument, {300, 200});
    CHIView content = &window->GetContentView();

private:
    std::string commands_;
    platform::EventHandler listener_{*window, {kEventCommandProcess}, [this](platform::Event& event) {
                                         commands_ += Spell(event.Get(kParamCommand).commandID) + " ";
                                         return kEventNotHandled;
                                     }};
};
