// Windows. The desktop draws their frames; inside lies the root view, with a title strip above the content
// view.
#pragma once

#include "platform/ui/Theme.h"
#include "platform/ui/View.h"

namespace platform {

class NestedLoop;
class Timer;
class WindowPeer;

enum class WindowClass {
    kDocument,
    kFloating,  // stays above its parent, by default the main window
    kSheet,     // a dialog that is modal to its parent
    kDrawer,
};

enum class Modality { kNone, kApplication, kWindow };

enum WindowAttribute : uint32_t {
    kWindowCloseBox = 1,  // without it the user's requests to close are ignored
    kWindowResizable = 0x10,
    kWindowToolbar = 0x40,  // only a flag
};

constexpr ViewID kContentViewID{FourCC("wind"), 1};

/// It lives while it is held. Dispose ends it earlier.
class Window : public EventTarget {
public:
    /// Hidden, closable, not resizable.
    static Ref<Window> Create(WindowClass windowClass, Size contentSize,
                              Appearance appearance = Appearance::kPaper);
    /// Hides it, sends kEventWindowDispose and lets its views go; once.
    void Dispose();

    /// Those that aren't disposed of, the one that was last active first.
    static std::vector<Ref<Window>> GetAll();
    static Window* GetFront();  // the first visible one of these

    WindowClass GetClass() const { return class_; }
    Appearance GetAppearance() const { return appearance_; }
    View& GetRootView() const { return *root_; }
    View& GetContentView() const { return *content_; }
    Parameters& GetData() { return data_; }
    std::string GetTitle() const;
    void SetTitle(const std::string& title);
    uint32_t GetAttributes() const { return attributes_; }
    void ChangeAttributes(uint32_t set, uint32_t clear);
    /// Both before it is shown. Without a parent all but documents take the front window.
    void SetParent(Window* parent);
    void SetModality(Modality modality);
    Window* GetParent() const { return parent_.get(); }
    Modality GetModality() const { return modality_; }
    void SetBackground(Color color);

    /// Room above the content view; the window grows by it. Views for it go into the root view.
    void SetTitleStripHeight(double height);
    /// Shows the menu bar in the title strip, in front of what else is there.
    void ShowMenuBar();
    /// Puts a view in front of everything, in the root view's coordinates; the mouse passes it.
    void AddOverlay(Ref<View> view);

    void Show();
    void Hide();
    void Select();  // shows it, brings it to the front and asks for the keyboard
    void Collapse();
    bool IsVisible() const;
    bool IsActive() const { return isActive_; }
    bool IsZoomed() const;      // maximised or full screen: the desktop decides its size
    double GetDensity() const;  // pixels per point
    /// During a mouse-down: the desktop moves the window with the mouse.
    void StartDrag();

    // Global coordinates; under Wayland only the sizes have an effect. The structure is the root view.
    Rect GetContentBounds() const;
    Rect GetStructureBounds() const;
    void SetContentBounds(const Rect& bounds);
    void SetStructureBounds(const Rect& bounds);
    /// Returns at once; the window arrives 0.2 s later. It leaves the mouse behind only once a double click
    /// would be over.
    void AnimateStructureBounds(const Rect& bounds);
    /// Of the content.
    Size GetMinimumSize() const { return minimumSize_; }
    Size GetMaximumSize() const { return maximumSize_; }
    void SetSizeLimits(Size minimum, Size maximum);
    /// Moved as far as it takes to see a window with these bounds whole, and smaller where that isn't enough.
    Rect FitToScreen(Rect bounds) const;
    void ConstrainToScreen();
    Rect GetScreenBounds() const;  // without the desktop's panels
    /// How tall the content can get where the window is before its end is out of sight.
    double GetRoomForContent() const;

    /// Return presses the default button, Escape the cancel button.
    View* GetDefaultButton() const { return defaultButton_.get(); }
    void SetDefaultButton(Ref<View> button);
    void SetCancelButton(Ref<View> button) { cancelButton_ = std::move(button); }

    View* GetFocus() const { return focus_; }
    Part GetFocusPart() const { return focusPart_; }
    /// False when the view refuses; null takes the focus from whoever has it.
    bool SetFocus(View* view, Part part = kPartFocusNext);
    /// Has the focus while the view that it belongs to is hidden or disabled.
    void SetMainView(Ref<View> view) { mainView_ = std::move(view); }
    /// As Tab does: in the order in which the views were added.
    void AdvanceFocus(bool backwards = false);
    /// True from the first use of the keyboard to the next click: whoever draws its own focus shows it then.
    bool ShowsFocus() const;

    /// Shows the window and serves the main loop until QuitModalLoop, which must be this window's, or until
    /// it is disposed of. It blocks other windows only as its modality says.
    void RunModalLoop();
    void QuitModalLoop();

    WindowPeer& GetPeer() const { return *peer_; }  // for this folder and its neighbours

private:
    friend class View;
    friend class WindowPeer;

    Window(WindowClass windowClass, Size contentSize, Appearance appearance);
    ~Window() override;
    EventTarget* GetParentTarget() const override;
    EventStatus HandleByDefault(Event& event) override;
    void WillDie() override { Dispose(); }
    EventStatus HandleKey(const Event& event);
    void AskForSizes();
    void ApplySizeLimits(Size structure);
    void PlaceAt(const Rect& structure);
    void Arrange(const Rect& structure);
    void SetActive(bool active);
    void ChooseParent();
    /// The focus leaves a view that can't have it now. It comes back unless it is moved meanwhile.
    void LendFocus(const View& from, bool returns);
    void ReturnFocus();

    std::unique_ptr<WindowPeer> peer_;
    WindowClass class_;
    Appearance appearance_;
    Modality modality_ = Modality::kNone;
    uint32_t attributes_ = kWindowCloseBox;
    Ref<Window> parent_;
    Ref<View> root_, content_, defaultButton_, cancelButton_, mainView_;
    Ref<View> lender_;  // of the focus
    View* focus_ = nullptr;
    Part focusPart_ = kPartNone;
    Parameters data_;
    Rect structure_;
    double stripHeight_ = 0;
    Size minimumSize_{1, 1}, maximumSize_{32000, 32000};
    std::unique_ptr<Timer> animation_;
    NestedLoop* modalLoop_ = nullptr;
    bool isActive_ = false, hasOwnParent_ = false, isDisposed_ = false, wasShown_ = false;
};

}  // namespace platform
