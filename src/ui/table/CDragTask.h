// One drag that begins in a view of ours: filled with flavors, outlines and a picture, then performed.
#pragma once

#include "core/files/TFSSpec.h"
#include "platform/ui/Drag.h"
#include "ui/core/CHIView.h"

class CDragTask {
public:
    struct MouseDown {
        HIPoint global;
        Modifiers modifiers = 0;
    };

    CDragTask(CHIView source, MouseDown mouseDown);
    virtual ~CDragTask() = default;

    platform::Drag& GetDragRef() { return drag_; }
    void AddFlavor(uint32_t item, OSType flavor, std::vector<uint8_t> data);
    /// The region lies in the window's content view. Its edge is what follows the mouse without a picture.
    void AddItemOutline(uint32_t item, const platform::Region& region);
    int CountItems() const { return int(drag_.pasteboard.items.size()); }
    /// Returns when the drag has ended, at once without items; kErrCancelled when nobody took it.
    OSStatus Perform();

    /// The folder that took the drop, or that holds the file which did.
    std::optional<TFSSpec> ResolveDropFolder() const;
    bool WasDroppedOnTrash() const;

protected:
    virtual void WillAddFlavors(platform::Drag&) {}
    virtual void WillTrack(platform::Drag&, const platform::Region& /*globalOutline*/) {}
    /// Neither X11 nor Wayland tells where a drag ended.
    virtual std::optional<TFSSpec> GetDropLocation() const { return {}; }

private:
    void ShowOutlineAsImage();

    CHIView source_;
    platform::Drag drag_;
    platform::Region outline_;
};
