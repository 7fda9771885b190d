// A text to read, in a scroll container: as wide as that, and as high as its lines.
#pragma once

#include "core/text/TCFString.h"
#include "ui/core/TScrollingView.h"

class TTextView : public TScrollingView, public LPeriodical {
    VIEW_CLASS(TTextView, "com.ostrev.hif.TTextView", "OsVk", "TxtV")
    explicit TTextView(platform::View& view);

    void SetText(const TCFString& text);  // shows its beginning
    TCFString GetText() const { return text_; }
    const platform::TextLayout& GetTXNObject();
    void SelectAllAndCopy() const;
    /// The superview's bounds in the window's content view.
    HIRect GetTextFrame() const;
    /// Both break the lines anew; the first also scrolls to the beginning.
    void FitToText();
    void Relayout();

    void FinishInitialize(TCarbonEvent&) override { ActivateInterface(kKeyboardFocus); }
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    /// The arrows, the page keys, Home and End scroll.
    OSStatus TextInput(TCarbonEvent& event) override;
    OSStatus ProcessCommand(const HICommand& command) override;
    OSStatus UpdateCommandStatus(const HICommand& command) override;
    platform::Role GetAccessibilityRole() const override { return platform::Role::kText; }
    TCFString GetAccessibilityTitle() const override { return text_; }
    void Tick() override { Relayout(); }

private:
    /// Many changes of the size between two idle ticks cost one layout.
    OSStatus SuperviewBoundsChanged(TCarbonEvent& event);
    HISize GetVisibleSize() const;

    TCFString text_;
    std::optional<platform::TextLayout> layout_;
    TEventHandler<TTextView> superviewHandler_{this, &TTextView::SuperviewBoundsChanged};
};
