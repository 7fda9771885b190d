// The handle by which the program passes views around.
#pragma once

#include "core/TCGImage.h"
#include "core/text/TCFString.h"
#include "platform/ui/Controls.h"
#include "ui/core/Types.h"

class TViewPlus;

/// Holds its view; may be null. What has no operation here is reached with the arrow: view->SetHelpText(…).
/// On a null handle the operations throw kErrNullPointer, except where they say what they do.
class CHIView {
public:
    static constexpr OSType kOwnCommand = OSType(-1);

    CHIView() = default;
    CHIView(platform::View* view) : view_(view) {}
    template <class T>
    CHIView(platform::Ref<T> view) : view_(std::move(view)) {}
    /// The descendant with that id; throws when there is none.
    CHIView(const CHIView& parent, HIViewID id) : CHIView(parent.FindSubview(id)) {}

    explicit operator bool() const { return bool(view_); }
    bool operator==(const CHIView&) const = default;
    platform::View* Get() const { return view_.get(); }
    platform::View& operator*() const;
    platform::View* operator->() const { return &**this; }

    // With `mustExist` these throw kErrUnknownControl in place of answering null.
    CHIView FindSubview(HIViewID id, bool mustExist = true) const;      // at any depth
    CHIView FindSubviewByID(HIViewID id, bool mustExist = true) const;  // among the direct subviews
    CHIView FindSiblingByID(HIViewID id, bool mustExist = true) const;
    static CHIView GetContentView(WindowRef window, bool mustExist = true);
    static CHIView GetRoot(WindowRef window);
    CHIView GetRootView() const { return GetRoot(GetOwner()); }
    CHIView GetSuperview() const { return (*this)->GetSuperview(); }
    std::vector<CHIView> GetSubviews() const;  // the frontmost first
    CHIView GetFirstSubview() const;
    CHIView GetLastSubview() const;
    CHIView GetNextView() const { return GetNeighbor(1); }  // the one behind
    CHIView GetPreviousView() const { return GetNeighbor(-1); }

    HIViewID GetID() const { return (*this)->GetID(); }
    void SetID(HIViewID id) const { (*this)->SetID(id); }
    ControlKind GetKind() const { return (*this)->GetKind(); }
    uint32_t GetFeatures() const { return (*this)->GetFeatures(); }
    OSType GetCommandID() const { return (*this)->GetCommandID(); }

    // A null handle has the empty text and takes none.
    TCFString GetTitle() const;
    void SetTitle(const TCFString& title) const;
    TCFString GetText() const;
    void SetText(const TCFString& text) const;
    /// Through the view's CStaticTextKeeper if it has one.
    TCFString GetStaticText() const;
    void SetStaticText(const TCFString& text) const;
    void SetTruncation(platform::Truncation truncation) const;  // makes it one line
    void SelectAllText() const;
    platform::Menu& GetMenuRef() const;  // of a popup button

    /// The value of a field, and the one set in a static text, is its text as a number.
    int32_t GetValue() const;
    void SetValue(int32_t value) const;
    int32_t GetMinimum() const { return (*this)->GetMinimum(); }
    void SetMinimum(int32_t minimum) const { (*this)->SetMinimum(minimum); }
    int32_t GetMaximum() const { return (*this)->GetMaximum(); }
    void SetMaximum(int32_t maximum) const { (*this)->SetMaximum(maximum); }

    HIRect GetFrame() const { return view_ ? view_->GetFrame() : HIRect{}; }
    HIRect GetBounds() const { return view_ ? view_->GetBounds() : HIRect{}; }
    void SetFrame(const HIRect& frame) const { (*this)->SetFrame(frame); }
    void MoveBy(double dx, double dy) const { (*this)->MoveBy(dx, dy); }
    void OffsetFrameEdges(double top, double left, double bottom, double right) const;
    void FillSuperview(bool horizontally, bool vertically) const;
    /// See HIViewBinder.
    void BindToSuperview(int32_t moveFlags, int32_t sizeFlags = -1, const CHIView& superview = {}) const;

    // These three do nothing on a null handle.
    void Show() const { SetVisible(true); }
    void Hide() const { SetVisible(false); }
    void SetVisible(bool visible) const;
    bool IsVisible() const { return view_ && view_->IsVisible(); }
    bool IsLatentlyVisible() const { return view_ && view_->IsLatentlyVisible(); }
    bool IsEnabled() const { return view_ && view_->IsEnabled(); }
    bool IsActive() const { return view_ && view_->IsActive(); }
    void Enable() const { SetEnabled(true); }
    void Disable() const { SetEnabled(false); }
    void SetEnabled(bool enabled) const { (*this)->SetEnabled(enabled); }
    Part GetHilite() const { return (*this)->GetHilite(); }
    void Hilite(Part part) const { (*this)->SetHilite(part); }
    void RegionChanged() const { (*this)->RegionChanged(); }
    void Invalidate() const { (*this)->Invalidate(); }
    void Render(bool invalidate = true) const;  // nothing on a null handle

    void AddSubview(const CHIView& view) const { (*this)->AddSubview(&*view); }
    void RemoveFromSuperview() const { (*this)->RemoveFromSuperview(); }
    /// With `drop` the handle lets go of the view, too.
    void RemoveFromSuperview(bool drop);
    enum class ZOrder { kAbove, kBelow };
    /// Without a sibling: above or below all.
    void SetZOrder(ZOrder order, const CHIView& sibling = {}) const;
    void BringToFront() const { SetZOrder(ZOrder::kAbove); }

    WindowRef GetOwner() const { return view_ ? view_->GetWindow() : nullptr; }
    platform::EventTarget& GetEventTarget() const { return **this; }
    bool IsInSheet() const;
    bool IsInDrawer() const;
    bool IsVisibleOnScreen() const;
    HIRect GetVisibleRect() const;  // empty outside a window's content
    /// False for what only shows something: static text, skinned pictures, table cells, a null handle.
    bool IsInteractive() const;
    TCGImage CreateOffscreenImage() const { return TCGImage((*this)->CreateSnapshot()); }
    TViewPlus* GetViewPlus(bool mustExist = true) const;

    /// Its own command is its command id, or without one the signature of its id.
    void SendCommand(OSType command = kOwnCommand) const;
    void SetFocus() const;
    bool HasFocus() const { return view_ && view_->HasFocus(); }

private:
    CHIView GetNeighbor(int step) const;

    platform::Ref<platform::View> view_;
};

/// An attachment under this key that keeps the whole text of a static text which shows less.
class CStaticTextKeeper {
public:
    static constexpr OSType kKey = FourCC("STFx");
    virtual TCFString GetText() const = 0;
    virtual void SetText(const TCFString& text) = 0;

protected:
    ~CStaticTextKeeper() = default;
};
