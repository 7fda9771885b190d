// The base of the program's view classes: clicks, contextual menus, screen readers and drops.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"
#include "ui/core/TView.h"

/// Whom an HIMouseTrackingAttachment tells.
class CMouseTrackingTarget {
public:
    virtual void MouseEntered(TCarbonEvent&, int32_t /*reference*/) {}
    virtual void MouseExited(TCarbonEvent&, int32_t /*reference*/) {}
    /// The region is the bounds, in the view's coordinates.
    virtual void AdjustTrackingRegion(platform::Region&, int32_t /*reference*/) {}

    bool alwaysTracks = false;  // also while the window shows its overlay

protected:
    ~CMouseTrackingTarget() = default;
};

/// What was dropped.
struct CDropData {
    OSType itemType = 0;  // the accepted flavor that the first item has; 0 when it has none
    std::vector<std::vector<uint8_t>> items;  // that flavor of every item that has it
    platform::Pasteboard pasteboard;
    bool isInsideSenderWindow = false;
    HIPoint dropPoint;  // in the window's content view
    uint32_t dropTarget = 0;
    bool isCopy = false;

    /// The items of a drop of platform::kFlavorFile.
    std::vector<TFSSpec> GetFiles() const;
};

class TViewPlus;
/// Climbs from a view after a drop on it has ended. The data lives for the length of the command.
constexpr OSType kCommandDrop = FourCC("V+Dp");
constexpr platform::Key<TViewPlus*> kParamViewPlus{FourCC("Vew+")};
constexpr platform::Key<const CDropData*> kParamDropData{FourCC("DpDt")};

class TViewPlus : public TView, public CMouseTrackingTarget {
public:
    enum : OSType { kPostDraw = FourCC("PDrw"), kMouseTracking = FourCC("MTrA") };  // further interfaces

    static TViewPlus* FromHIView(const CHIView& view, bool mustExist = true);
    /// ApplyNibProperties of every TViewPlus below the view.
    static void ApplyNibPropertiesInTree(const CHIView& view);

    OSStatus Initialize(TCarbonEvent& event) override;
    ControlKind GetKind() const override { return GetView().GetKind(); }
    uint32_t GetBehaviors() const override { return GetView().GetFeatures() | platform::kFeatureDragAndDrop; }
    OSStatus ActivateInterface(OSType interface) override;
    virtual OSStatus DeactivateInterface(OSType interface);
    void AddFeatures(uint32_t features) { GetView()->AddFeatures(features); }
    const platform::FontStyle& GetFontStyle() const { return GetView()->GetFontStyle(); }

    virtual void FinishInitialize(TCarbonEvent&) {}
    /// When the whole window stands: the place to read the layout's properties and to look for neighbours.
    virtual void ApplyNibProperties() {}
    virtual void Render(bool invalidate) { GetView().Render(invalidate); }
    virtual bool IsVisibleOnScreen() const { return GetView().IsVisibleOnScreen(); }
    virtual void InvalidateRect(const HIRect& rect) { GetView()->Invalidate(rect); }

    // Events. This handler runs before TView's.
    void AddEventType(EventType type) { handler_.AddEventType(type); }  // from FinishInitialize on
    virtual OSStatus HandleEvent(TCarbonEvent& event);
    /// A click on a subview; noErr takes it away from that, and Click or Track follows.
    virtual OSStatus MouseDown(TCarbonEvent&) { return kErrNotHandled; }
    virtual OSStatus Click(TCarbonEvent&) { return kErrNotHandled; }
    virtual OSStatus ContextualMenuClick(TCarbonEvent& event);
    virtual platform::Ref<platform::Menu> GetContextualMenu() { return {}; }
    virtual OSStatus SubviewAdded(TCarbonEvent& event);
    virtual ClickActivation GetClickActivation(const TCarbonEvent& event);
    virtual OSStatus HandleCommand(const HICommand&, TCarbonEvent&) { return kErrNotHandled; }
    virtual void SendCommand(OSType command);
    /// For a kEventCommandProcess that carries further parameters.
    virtual void SendCommandEvent(TCarbonEvent& event, OSType command);

    // Screen readers. The children are what the view draws itself; subviews are found anyway.
    virtual platform::Role GetAccessibilityRole() const { return platform::Role::kNone; }
    virtual TCFString GetAccessibilityTitle() const { return {}; }
    virtual int CountAccessibleChildren() const { return 0; }
    virtual platform::Accessible GetAccessibleChild(int /*index*/) { return {}; }
    /// By default the first whose frame holds the point.
    virtual std::optional<int> HitTestAccessibleChild(HIPoint point);

    HIPoint GetMouseLocation() const;
    HIPoint GetDragMouseLocation(const platform::Drag& drag) const { return GlobalPointToView(drag.mouse); }
    HIPoint GlobalPointToView(HIPoint point) const { return GetView()->ConvertFromGlobal(point); }

    // Drops, after ActivateInterface(kDragAndDrop).
    void SetAcceptedFlavors(std::vector<OSType> flavors) { acceptedFlavors_ = std::move(flavors); }
    void SetAcceptsAnyDrag(bool accepts) { acceptsAnyDrag_ = accepts; }
    bool DragEnter(platform::Drag& drag) override;
    bool DragWithin(platform::Drag& drag) override;
    bool DragLeave(platform::Drag& drag) override;
    OSStatus DragReceive(platform::Drag& drag) override;
    virtual bool AcceptsDrops() const { return IsEnabled(); }
    virtual bool CanAcceptDrag(platform::Drag& drag);
    /// The first of the accepted flavors that the first item has.
    virtual std::optional<OSType> FindAcceptedFlavor(const platform::Drag& drag) const;
    virtual void TrackDrag(platform::Drag& drag) { UpdateDropTarget(drag); }
    virtual void UpdateDropTarget(platform::Drag& drag);
    virtual uint32_t GetDropTarget(platform::Drag&) { return 0; }
    virtual OSStatus ReceiveDrag(platform::Drag& drag);
    /// For each item, when the view names no flavors. The bounds are in its coordinates.
    virtual void ReceiveDragItem(platform::Drag&, const platform::PasteboardItem&, const HIRect& /*bounds*/) {
    }
    virtual void ReceiveDrop(platform::Drag& drag);
    virtual std::optional<CDropData> CreateDropData(platform::Drag& drag);
    virtual void FocusForDrop() {}
    /// Later, from the main loop: sends kCommandDrop.
    virtual void DeliverDrop(const CDropData& data);

    // A view that embeds others gets DrawDropFeedback called above them; any other calls it in its Draw.
    virtual void DrawDropFeedback(const platform::Region& dirty, platform::Canvas& canvas);
    virtual void DrawDropHilite(const platform::Region& dirty, platform::Canvas& canvas);
    virtual void DrawDropFrame(platform::Canvas& canvas, const HIRect& rect);
    virtual void DrawDropTarget(const platform::Region&, platform::Canvas&, uint32_t /*dropTarget*/) {}

protected:
    explicit TViewPlus(platform::View& view) : TView(view) {}
    bool HasDragHilite() const { return hasDragHilite_; }
    void SetDragHilite(bool hilite);  // redraws when it changes
    platform::Drag* GetCurrentDrag() const { return drag_; }
    /// A 3-point line inside the rectangle.
    static void StrokeDropFrame(platform::Canvas& canvas, const HIRect& rect, platform::Color color);

private:
    OSStatus EventHandlerThunk(TCarbonEvent& event);
    void Describe(platform::Accessible& accessible);

    TEventHandler<TViewPlus> handler_{this, &TViewPlus::EventHandlerThunk};
    std::vector<OSType> acceptedFlavors_;
    platform::Drag* drag_ = nullptr;
    uint32_t dropTarget_ = 0;
    bool hasDragHilite_ = false, acceptsAnyDrag_ = false;
};

/// A view for other views.
class TContainerView : public TViewPlus {
    VIEW_CLASS(TContainerView, "com.quilo.tcl.TContainerView", "QuLo", "C0NT")
    explicit TContainerView(platform::View& view) : TViewPlus(view) {
        AddFeatures(platform::kFeatureEmbedding);
    }
};

/// Covers its host, stays in front, lets the mouse through, and draws the host's drop feedback.
class TPostDrawEnablerView : public TViewPlus {
    VIEW_CLASS(TPostDrawEnablerView, "com.ostrev.hif.TPostDrawEnablerView", "OsVK", "PDrE")
    static constexpr HIViewID kID{FourCC("PDrE"), FourCC("PDrE")};
    explicit TPostDrawEnablerView(platform::View& view);
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
};
