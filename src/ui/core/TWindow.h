// The program's objects behind windows, and the layouts ("nibs") that they are made from.
#pragma once

#include "core/text/TCFString.h"
#include "platform/ui/Layout.h"
#include "ui/core/CHIView.h"

class CBundle;

/// A layout file while it is used. What is wrong with it goes to stderr.
class StNibReference {
public:
    [[nodiscard]] OSStatus Open(const TCFString& nibName, const CBundle* bundle = nullptr);
    [[nodiscard]] OSStatus CreateWindow(const TCFString& windowName,
                                        platform::Ref<platform::Window>& window) const;

private:
    std::optional<platform::Layout> layout_;
};

// Layouts of the application folder are read once. Both throw an LException that says what is wrong.
platform::Ref<platform::Window> CreateWindowFromNibCached(const TCFString& nibName,
                                                          const TCFString& windowName,
                                                          const CBundle* bundle = nullptr);
/// The view gets the frame and the views of that window's content. Answers the window's title.
TCFString LoadNibWindowContentIntoView(const CHIView& target, const TCFString& nibName,
                                       const TCFString& windowName, const CBundle* bundle = nullptr);

/// A window is made in four steps: construct, CreateFromNib, FinishCreate, Show.
class TWindow : public HIF::TEventHandler {
public:
    TWindow() = default;
    ~TWindow() override;  // disposes of the window
    TWindow(const TWindow&) = delete;

    OSStatus CreateFromNib(const TCFString& windowName, const TCFString& nibName);
    OSStatus AttachWindowRef(platform::Ref<platform::Window> window);
    /// Null for a window that other code made.
    static TWindow* FromWindowRef(WindowRef window);
    /// Null before it is attached and after it was disposed of.
    WindowRef GetWindowRef() const { return window_.get(); }
    /// For a window that nobody keeps: Close then deletes it.
    static void KeepUntilClosed(std::unique_ptr<TWindow> window);

    virtual void Show();
    virtual void Hide();
    /// Hides the window, and deletes the object if it was given to KeepUntilClosed.
    virtual void Close();
    bool IsVisible() const;
    void Select();
    CHIView FindControl(HIViewID id) const;  // null when there is none
    CHIView GetControl(HIViewID id) const { return FindControl(id); }

    virtual void DrawContent() {}
    virtual void Activated() {}
    virtual void Deactivated() {}
    virtual void Moved() {}
    virtual void Resized() {}
    // Of the content; a size with a zero leaves it to the layout.
    virtual HISize GetIdealSize() { return {}; }
    virtual HISize GetMinimumSize() { return {}; }
    virtual HISize GetMaximumSize() { return {}; }
    // True ends the command's way.
    virtual bool UpdateCommandStatus(const HICommand& command);
    virtual bool ProcessCommand(const HICommand&, TCarbonEvent&) { return false; }

protected:
    platform::EventTarget& GetEventTarget() override { return GetWindow(); }
    OSStatus HandleEvent(TCarbonEvent& event) override;
    platform::Window& GetWindow() const;  // throws kErrNullPointer when there is none

private:
    platform::Ref<platform::Window> window_;
    std::unique_ptr<TWindow> self_;
};

/// The base of the program's windows.
class TWindowPlus : public TWindow {
public:
    virtual void FinishCreate();
    CHIView FindSubview(HIViewID id, bool mustExist = true) const;
    HIRect GetStructureBounds() const { return GetWindow().GetStructureBounds(); }
    virtual void SetStructureBounds(const HIRect& bounds, bool animate);
    virtual void SetHeight(double height, bool animate);  // with the title strip
    virtual ClickActivation GetClickActivation(const TCarbonEvent& event);
    bool UpdateCommandStatus(const HICommand& command) override;

protected:
    OSStatus HandleEvent(TCarbonEvent& event) override;
};
