// The busy pointer that GNOME shows while a program starts.
#pragma once

#include <string>

namespace platform {

/// Ends it for the program that was started with this token. By themselves only Wayland's programs do: what
/// the X server's say about tokens of Wayland, GNOME doesn't hear.
void EndGnomeLaunchFeedback(const std::string& token);

}  // namespace platform
