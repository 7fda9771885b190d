// Shrinks a window to its minimum size and takes its close box, resizing and toolbar away, and gives them
// back.
#pragma once

#include "platform/ui/Window.h"

struct WindowLayout {
    platform::Ref<platform::Window> window;
    platform::Rect structureBounds, contentBounds;  // as they were
    uint32_t attributes = 0;                        // those that were taken away
};

[[nodiscard]] WindowLayout SaveWindowLayoutAndHideToolbar(platform::Window& window);
/// With `resize` the window gets its old size back, where it stands now.
void RestoreWindowLayout(const WindowLayout& layout, bool resize);
