// A window to put views into, and a log of the commands that reach it.
#pragma once

#include "platform/ui/Controls.h"
#include "support/User.h"
#include "ui/core/CHIView.h"

#include <list>
#include <utility>

class Stage : public WindowTest {
protected:
    Stage() {
        On(*window, kEventCommandProcess, [this](TCarbonEvent& event) {
            const OSType id = event.Get(kParamCommand).commandID;
            log += std::string{char(id >> 24), char(id >> 16), char(id >> 8), char(id), ' '};
            return noErr;
        });
        Present(*window);
    }

    template <class T>
    platform::Ref<T> Add(platform::Ref<T> view, platform::View* superview = nullptr) {
        (superview ? *superview : window->GetContentView()).AddSubview(view);
        return view;
    }
    CHIView Add(const CHIView& view, platform::View* superview = nullptr) {
        return Add(platform::Ref<platform::View>(view.Get()), superview);
    }
    platform::Ref<platform::View> AddButton(const HIRect& frame, const char (&command)[5],
                                            platform::View* superview = nullptr) {
        const auto button = Add(platform::Button::Create(frame, command), superview);
        button->SetCommandID(FourCC(command));
        return button;
    }
    void On(platform::EventTarget& target, EventType type, platform::EventHandler::Function function) {
        handlers.emplace_back(target, std::vector{type}, std::move(function));
    }
    std::string TakeLog() { return std::exchange(log, ""); }

    platform::Ref<platform::Window> window =
        platform::Window::Create(platform::WindowClass::kDocument, {400, 300});
    std::string log;
    std::list<platform::EventHandler> handlers;
};
