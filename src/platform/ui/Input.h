// Mouse and keyboard, outside of events.
#pragma once

#include "platform/ui/Event.h"

#include <optional>

namespace platform {

struct TrackedMouse {
    enum What { kDragged, kUp, kTimedOut } what;
    Point global;
    Modifiers modifiers;
};

/// Inside a click: serves the main loop until the mouse moves or its button comes up. kUp at once when it is
/// up. Anything may have happened to the caller's views meanwhile.
TrackedMouse TrackMouse(std::optional<double> timeoutSeconds = {});
/// Something else stands under the mouse now, if it is in that window: a double click won't go on.
void EndDoubleClick(const Window* window);
/// The button of the last click is still down.
bool StillDown();
/// True when the mouse leaves that place by a few points, false when its button comes up first.
bool WaitMouseMoved(Point global);

/// Where our windows last saw it.
Point GetGlobalMouse();
Modifiers GetCurrentModifiers();
/// A key by its character (letters in lower case), if it went down in one of our windows.
bool IsCharacterKeyDown(char32_t character);

/// True once when Escape or Ctrl+period was pressed in the last second and nobody handled it.
bool TakeUserCancel();

enum class CursorShape { kArrow, kIBeam, kResizeLeftRight, kCopyArrow };
struct Cursor {
    CursorShape shape = CursorShape::kArrow;
};
/// For all our windows, until the arrow is set again, which gives each control its own.
void SetCursor(const Cursor& cursor);

}  // namespace platform
