// Attachments around the mouse: entering and leaving, clicks as messages, moving the window.
#pragma once

#include "core/LBroadcaster.h"
#include "ui/attachments/Attachment.h"

class CMouseTrackingTarget;

/// Broadcasts kClipChanged, with itself, when the visible part of the view may have changed.
class HIClipWatcherAttachment : public HIViewAttachment, public LBroadcaster {
public:
    static constexpr int32_t kClipChanged = FourCC("clpW");

    HIClipWatcherAttachment(const CHIView& view, OSType key);
    virtual void Refresh() { ClipChanged(); }

protected:
    OSStatus HandleEvent(TCarbonEvent& event) override;
    virtual void ClipChanged() { Broadcast(kClipChanged, this); }
    virtual void WatchAncestors();

private:
    void InstallAncestorHandlers();
    OSStatus HandleAncestorEvent(TCarbonEvent& event);

    TEventHandler<HIClipWatcherAttachment> superviewHandler_{this,
                                                             &HIClipWatcherAttachment::HandleAncestorEvent};
    TEventHandler<HIClipWatcherAttachment> scrollingViewHandler_{
        this, &HIClipWatcherAttachment::HandleAncestorEvent};
};

/// Tells the target when the mouse enters and leaves the view.
class HIMouseTrackingAttachment : public HIClipWatcherAttachment {
public:
    static constexpr OSType kKey = FourCC("mTaT");
    /// While a subview of the window's content with this id is visible, nobody is entered.
    static constexpr HIViewID kOverlayID = MakeViewID("QuLo");

    HIMouseTrackingAttachment(const CHIView& view, CMouseTrackingTarget* target, int32_t reference = 0,
                              OSType key = kKey);
    /// Asks the target for the region again.
    void UpdateTrackingRegion();

protected:
    OSStatus HandleEvent(TCarbonEvent& event) override;
    void ClipChanged() override { UpdateTrackingRegion(); }
    virtual void MouseEntered(TCarbonEvent& event);
    virtual void MouseExited(TCarbonEvent& event);
    virtual platform::Region ComputeTrackingRegion();

private:
    CMouseTrackingTarget* target_;
    int32_t reference_;
    platform::TrackingRegion region_;
};

/// Broadcasts the message, with a pointer to the view's value (int32_t), when the view is hit.
class HIViewBroadcaster : public HIViewAttachment, public LBroadcaster {
public:
    static constexpr OSType kKey = FourCC("vwBc");

    HIViewBroadcaster(const CHIView& view, int32_t message);
    using HIViewAttachment::AddEventType;  // further events to broadcast on

private:
    OSStatus HandleEvent(TCarbonEvent& event) override;

    int32_t message_;
};

/// The window can be moved by this view.
class HIViewDragWindowAttachment : public HIViewAttachment {
public:
    static constexpr OSType kKey = FourCC("vDWa");
    enum Flags : int32_t { kDoubleClickCollapses = 1 };

    explicit HIViewDragWindowAttachment(const CHIView& view, int32_t flags = 0);

private:
    OSStatus HandleEvent(TCarbonEvent& event) override;

    int32_t flags_;
};
