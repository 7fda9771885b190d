#include "ui/services/WindowLayout.h"

using namespace platform;

WindowLayout SaveWindowLayoutAndHideToolbar(Window& window) {
    const WindowLayout layout{&window, window.GetStructureBounds(), window.GetContentBounds(),
                              window.GetAttributes() & (kWindowCloseBox | kWindowResizable | kWindowToolbar)};
    // A maximised window's size is the desktop's, and it would end that state if the size were fixed.
    const bool isZoomed = window.IsZoomed();
    window.ChangeAttributes(0, layout.attributes & ~(isZoomed ? uint32_t(kWindowResizable) : 0));
    if (isZoomed) return layout;
    Rect small = layout.structureBounds;
    small.width += window.GetMinimumSize().width - layout.contentBounds.width;
    small.height += window.GetMinimumSize().height - layout.contentBounds.height;
    window.AnimateStructureBounds(small);
    return layout;
}

void RestoreWindowLayout(const WindowLayout& layout, bool resize) {
    if (!layout.window) return;
    Window& window = *layout.window;
    window.ChangeAttributes(layout.attributes, 0);
    if (resize && !window.IsZoomed())
        window.AnimateStructureBounds(
            Rect::At(window.GetStructureBounds().GetOrigin(), layout.structureBounds.GetSize()));
}
