// The program as the desktop sees it.
#pragma once

#include "platform/ui/Event.h"

#include <functional>

namespace platform {

/// Connects to the display; before the first timer, loop or text. `name` is shown to people, `id` is the name
/// of the program's desktop file. False, and nothing is made, when the environment names no display.
bool StartApplication(const std::string& name, const std::string& id);

/// Called when the person logs out. False keeps the session, where the desktop lets programs do that.
void AskAtSessionEnd(std::function<bool()> mayEnd);

/// Under Wayland only what the desktop has given the program that it started brings a window to the front.
/// Empty without one.
std::string GetActivationToken();
/// Lets the window that comes to the front next do so before other programs' windows.
void TakeActivation(const std::string& token);

/// For a program that ends without having shown any: the desktop's busy pointer would stay.
void EndLaunchWithoutWindow();

void Beep();

/// Where keys and menu commands begin to climb: the front window's focus, else that window, else the
/// application.
EventTarget& GetUserFocusEventTarget();
/// Sends the command there, as a menu would.
EventStatus ProcessCommand(Code commandID);

}  // namespace platform
