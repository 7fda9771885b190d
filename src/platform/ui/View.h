// The tree of views in a window. Coordinates are points, origin top left.
#pragma once

#include "platform/graphics/Canvas.h"
#include "platform/graphics/Region.h"
#include "platform/ui/Event.h"

#include <map>
#include <optional>

namespace platform {

class ViewPeer;

struct ViewID {
    Code signature = 0;
    int32_t id = 0;
    bool operator==(const ViewID&) const = default;
};

struct ViewKind {
    Code signature = 0, kind = 0;
    bool operator==(const ViewKind&) const = default;
};

struct FontStyle {
    std::optional<Font> font;    // else the system font
    std::optional<Color> color;  // else the window's text color
    TextAlign align = TextAlign::Left;
    bool operator==(const FontStyle&) const = default;
};

enum ViewFeature : uint32_t {
    kFeatureEmbedding = 2,
    kFeatureFocus = 4,
    kFeatureTracking = 0x20,
    kFeatureFocusOnClick = 0x100,
    kFeatureRadio = 0x800,
    kFeatureDragAndDrop = 0x1000,
    kFeatureClickActivation = 0x400000,
};

/// The edges of the superview to which a view keeps its distance when that is resized; with both of a pair it
/// stretches. Left and top unless something else is said.
enum Anchor : uint32_t {
    kAnchorLeft = 1,
    kAnchorRight = 2,
    kAnchorCenterX = 4,
    kAnchorTop = 8,
    kAnchorBottom = 16,
    kAnchorCenterY = 32,
    kAnchorAll = kAnchorLeft | kAnchorRight | kAnchorTop | kAnchorBottom,
};

/// Buttons, check boxes and popups are reached by Tab and pressed by Space without further ado. Screen
/// readers pass over a view without a role.
enum class Role {
    kNone,
    kGroup,
    kButton,
    kLink,
    kCheckBox,
    kPopup,
    kText,
    kImage,
    kList,
    kListItem,
    kColumnHeader,
    kSlider,  // these three tell the view's value and limits
    kScrollBar,
    kProgress,
};

/// What a screen reader is told about a view, or about something that a view draws.
struct Accessible {
    Role role = Role::kNone;
    std::string name, description;
    bool isSelected = false, isChecked = false;
    Rect frame;                        // of a child, in the view's coordinates
    std::function<void()> press;       // of a child
    std::vector<Accessible> children;  // those that are no views
};

class View : public EventTarget {
public:
    /// A visible, empty view: a group, or whatever its handlers make of it.
    static Ref<View> Create(const Rect& frame = {});

    /// The function puts handlers on the new view; a status other than 0 fails the creation.
    static void RegisterClass(const std::string& classID, std::function<EventStatus(View&)> construct);
    /// Calls `prepare`, then the class's function, then sends kEventControlInitialize and
    /// kEventObjectInitialize. Null, with the status, when the class is unknown or one of them fails.
    static Ref<View> CreateOfClass(const std::string& classID, EventStatus& status,
                                   const std::function<void(View&)>& prepare = {});

    /// Null when the view is no such control.
    template <class Control>
    Control* As() {
        return dynamic_cast<Control*>(this);
    }

    // The tree. A view holds its subviews.
    View* GetSuperview() const { return superview_; }
    Window* GetWindow() const { return window_; }
    const std::vector<Ref<View>>& GetSubviews() const { return subviews_; }  // the frontmost first
    void AddSubview(Ref<View> view);                                         // in front
    void RemoveFromSuperview();
    /// In front of a sibling, or with null of all.
    void PlaceAbove(View* sibling = nullptr);
    void PlaceBelow(View* sibling = nullptr);
    bool Contains(const View* view) const;  // itself or a descendant
    /// Among all descendants, the nearest first.
    View* FindByID(ViewID id) const;

    ViewID GetID() const { return id_; }
    void SetID(ViewID id) { id_ = id; }
    ViewKind GetKind() const { return kind_; }
    void SetKind(ViewKind kind) { kind_ = kind; }
    uint32_t GetFeatures() const { return features_; }
    void AddFeatures(uint32_t features) { features_ |= features; }
    Code GetCommandID() const { return commandID_; }
    void SetCommandID(Code command) { commandID_ = command; }
    intptr_t GetReference() const { return reference_; }
    void SetReference(intptr_t reference) { reference_ = reference; }
    /// Whatever the program hangs on the view.
    Parameters& GetData() { return data_; }
    /// What the layout file says under a tag.
    void SetProperty(Code tag, std::string value) { properties_[tag] = std::move(value); }
    std::optional<std::string> GetProperty(Code tag) const;
    std::optional<int32_t> GetIntegerProperty(Code tag) const;
    std::optional<Color> GetColorProperty(Code tag) const;  // "#RRGGBB" or "#RRGGBBAA"

    // Place. Frames lie in the superview; on the screen they are rounded to whole points.
    Rect GetFrame() const { return frame_; }
    Rect GetBounds() const { return {0, 0, frame_.width, frame_.height}; }
    void SetFrame(const Rect& frame);
    void MoveBy(double dx, double dy);
    uint32_t GetAnchors() const { return anchors_; }
    void SetAnchors(uint32_t anchors) { anchors_ = anchors; }
    /// To a view of the same tree; null means its root.
    Point ConvertTo(const View* other, Point point) const;
    Rect ConvertTo(const View* other, const Rect& rect) const;
    /// Without a window these count from the root.
    Point ConvertToGlobal(Point point) const;
    Point ConvertFromGlobal(Point point) const;
    /// What the ancestors leave of the bounds; empty when one of them is hidden.
    Rect GetVisibleRect() const;
    /// What the view answers to kEventControlGetOptimalBounds; its size when it doesn't.
    Size GetOptimalSize();

    // State.
    void SetVisible(bool visible);
    bool IsLatentlyVisible() const { return isVisible_; }  // its own flag
    bool IsVisible() const;                                // and those of its ancestors
    void SetEnabled(bool enabled);
    bool IsEnabled() const;  // itself and its ancestors
    bool IsActive() const;   // unless its window is inactive
    Part GetHilite() const;  // kPartDisabled and kPartInactive come first
    void SetHilite(Part part);
    const std::string& GetTitle() const { return title_; }
    void SetTitle(std::string title);
    /// What a field holds; for all others the title.
    virtual std::string GetText() const { return title_; }
    virtual void SetText(std::string text) { SetTitle(std::move(text)); }
    /// The value is kept within the limits.
    int32_t GetValue() const { return value_; }
    int32_t GetMinimum() const { return minimum_; }
    int32_t GetMaximum() const { return maximum_; }
    int32_t GetViewSize() const { return viewSize_; }  // a scroll bar's page
    void SetValue(int32_t value);
    void SetMinimum(int32_t minimum);
    void SetMaximum(int32_t maximum);
    void SetViewSize(int32_t size);
    const FontStyle& GetFontStyle() const { return fontStyle_; }
    void SetFontStyle(const FontStyle& style);
    /// Painted before the view draws.
    void SetBackground(Color color, double cornerRadius = 0);
    void SetHelpText(std::string text) { helpText_ = std::move(text); }  // the tooltip
    const std::string& GetHelpText() const { return helpText_; }

    // Drawing: collected, and done once per pass of the main loop.
    void Invalidate();
    void Invalidate(const Rect& rect);
    void Render();  // now
    /// After the answer to kEventControlGetPartRegion has changed.
    void RegionChanged();
    /// The view and its subviews on a transparent ground, at the screen's density; also when it isn't shown.
    Image CreateSnapshot();

    // The mouse.
    /// The mouse passes such a view and its subviews. Static text is one unless it has a command or a link.
    void SetClickThrough(bool through) { isClickThrough_ = through; }
    /// The frontmost visible subview whose clickable region holds the point, or its deepest such descendant.
    View* GetSubviewHit(Point point, bool deep);
    Part GetPartHit(Point point);
    /// The view below this one that gets the click at the event's global mouse: the deepest that is hit, or
    /// the ancestor that intercepts it.
    Ref<View> GetViewForMouseEvent(const Event& mouseEvent);
    /// What ends a click: kEventControlHit, then the view's command if it has one.
    virtual void SendHit(Part part = kPartButton);

    // The keyboard.
    /// For views that neither answer kEventControlSetFocusPart nor have the role of a button.
    void SetFocusable(bool focusable) { isFocusable_ = focusable; }
    bool IsPressable();  // by its role
    bool IsFocusable();  // by this flag, its role or kFeatureFocus
    /// Else the window draws a ring around it when the keyboard brings the focus.
    void SetDrawsOwnFocus(bool draws) { drawsOwnFocus_ = draws; }
    void SetFocusRingRadius(double radius) { focusRingRadius_ = radius; }
    bool HasFocus() const;

    // Screen readers. The name is the first there is of: the one set, the label's text, the tooltip.
    void SetRole(Role role) { role_ = role; }
    void SetAccessibleName(std::string name);
    void SetLabel(Ref<View> label);
    /// The above, as kEventAccessibleDescribe changes it.
    Accessible Describe();
    /// Has screen readers ask again; with a child's position, that child is the one in focus.
    void AccessibleChanged(std::optional<int> focusedChild = {});
    /// For a row of the list that has the focus: screen readers read it as if the focus had come to it.
    void AnnounceAsCurrent();

    ViewPeer& GetPeer() const { return *peer_; }  // for this folder and its neighbours

protected:
    explicit View(std::unique_ptr<ViewPeer> peer, Code kind);
    ~View() override;
    EventTarget* GetParentTarget() const override;
    EventStatus HandleByDefault(Event& event) override;
    void WillDie() override;
    /// For controls: the title, the value, a limit, the hilite, the font style or being enabled has changed.
    virtual void StateChanged();
    /// An animated view is redrawn again and again while it is on the screen.
    void SetAnimated(bool animated);
    virtual bool IsClickThrough() const { return isClickThrough_; }

private:
    friend class ViewPeer;
    friend class Window;
    friend class WindowPeer;

    void SetWindow(Window* window);
    void SendToTree(EventType type, bool View::*inheritedFlag = nullptr);
    void SetField(int32_t View::*field, int32_t value);
    void Restack(View* sibling, bool above);
    void FollowSuperview(Size previous, Size current);
    void PlaceWidget();
    void GiveUpFocus(bool forGood = false);
    void NameQtControl();
    bool IsClickableAt(Point point);
    EventStatus TrackByHitTest(Event& event);
    EventStatus TakeFocusPart(Event& event);
    EventStatus PressByKey(const Event& event);

    std::unique_ptr<ViewPeer> peer_;
    View* superview_ = nullptr;
    Window* window_ = nullptr;
    std::vector<Ref<View>> subviews_;
    ViewID id_;
    ViewKind kind_;
    uint32_t features_ = 0, anchors_ = 0;
    Code commandID_ = 0;
    intptr_t reference_ = 0;
    Parameters data_;
    std::map<Code, std::string> properties_;
    Rect frame_;
    int outset_ = 0;  // by which the structure region exceeds the bounds
    std::string title_, helpText_, accessibleName_;
    int32_t value_ = 0, minimum_ = 0, maximum_ = INT32_MAX, viewSize_ = 0;
    Part hilite_ = kPartNone;
    FontStyle fontStyle_;
    Color background_ = kTransparent;
    double cornerRadius_ = 0, focusRingRadius_ = 8;
    Role role_ = Role::kNone;
    Ref<View> label_;
    EventHandler labelWatcher_;
    bool isVisible_ = true, isEnabled_ = true, isClickThrough_ = false;
    bool isFocusable_ = false, drawsOwnFocus_ = false;
};

/// While it lives, the view gets kEventMouseEntered and kEventMouseExited as the mouse crosses the region,
/// which lies in the view's coordinates and counts only where the view is visible. It must not outlive the
/// view.
class TrackingRegion {
public:
    TrackingRegion(View& view, Region region);
    ~TrackingRegion();
    TrackingRegion(const TrackingRegion&) = delete;
    /// Also tells the view when the resting mouse is now on the other side.
    void Change(Region region);

private:
    friend class MouseRouter;
    void Update();

    View& view_;
    Region region_;
    bool isInside_ = false;
};

}  // namespace platform
