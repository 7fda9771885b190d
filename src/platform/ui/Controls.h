// The standard controls. Each is a View: titles, values and commands are set there. A control that the user
// works sends kEventControlHit and then its command. Whoever handles kEventControlDraw draws it instead.
#pragma once

#include "platform/ui/Menu.h"
#include "platform/ui/View.h"

namespace platform {

constexpr Code kStandardControl = FourCC("ctrl");  // the signature of these kinds
enum : Code {
    kKindGroup = FourCC("grup"),
    kKindButton = FourCC("push"),
    kKindCheckBox = FourCC("cbox"),
    kKindPopup = FourCC("popb"),
    kKindStaticText = FourCC("stxt"),
    kKindEditText = FourCC("eutx"),
    kKindScrollBar = FourCC("sbar"),
    kKindScrollView = FourCC("scrl"),
    kKindProgress = FourCC("prgb"),
    kKindBusy = FourCC("carr"),
    kKindImage = FourCC("imag"),
    kKindMenuBar = FourCC("mbar"),
};

/// The window's default button is drawn as the main one.
class Button : public View {
public:
    static Ref<Button> Create(const Rect& frame, std::string title);

private:
    Button();
    EventStatus HandleByDefault(Event& event) override;
    void Draw(Canvas& canvas);

    TrackingRegion tracking_;
    bool isUnderMouse_ = false;
};

/// Its value is 0 or 1; a click toggles it before the command is sent.
class CheckBox : public View {
public:
    static Ref<CheckBox> Create(const Rect& frame, std::string title);
    void SendHit(Part part = kPartButton) override;

private:
    CheckBox();
    EventStatus HandleByDefault(Event& event) override;
    void Draw(Canvas& canvas);
};

/// Shows the item of its menu that the value names, from 1; the maximum follows the number of items. A choice
/// sets the value, then sends the item's command if it has one, else the button's.
class PopupButton : public View {
public:
    static Ref<PopupButton> Create(const Rect& frame);
    Menu& GetMenu() const { return *menu_; }
    void SetMenu(Ref<Menu> menu);
    std::string GetText() const override;  // of the current item
    /// The same when it is cut, else nothing.
    std::string GetHiddenText() const;

private:
    PopupButton();
    EventStatus HandleByDefault(Event& event) override;
    Rect GetTextBox() const;
    void Draw(Canvas& canvas);
    void Open();
    void Step(int direction);
    void Choose(const Command& choice);

    Ref<Menu> menu_;
    EventHandler menuWatcher_;
};

/// One line, centred vertically and cut with an ellipsis; or wrapped lines from the top. Never markup.
class StaticText : public View {
public:
    static Ref<StaticText> Create(const Rect& frame, std::string text);
    void SetTruncation(Truncation truncation);  // at the end unless told otherwise
    Truncation GetTruncation() const { return truncation_; }
    void SetWraps(bool wraps);
    double GetHeightForWidth(double width) const;  // wrapped
    /// These words are shown as a link, and the text opens the address in the browser.
    void SetLink(std::string words, std::string address);
    /// The whole text when it is cut, else nothing.
    std::string GetHiddenText() const;

private:
    StaticText();
    EventStatus HandleByDefault(Event& event) override;
    bool IsClickThrough() const override;
    TextLayout LayOut(const std::string& text, double width) const;
    void Draw(Canvas& canvas) const;

    Truncation truncation_ = Truncation::End;
    bool wraps_ = false;
    std::string linkWords_, linkAddress_;
};

/// A text field. The user's changes are announced by kEventTextShouldChange and kEventTextDidChange,
/// SetText's are not. It carries out the edit commands. Return in a single line climbs to the window.
class EditText : public View {
public:
    enum class Style { kLine, kPassword, kArea };
    static Ref<EditText> Create(const Rect& frame, Style style = Style::kLine);

    virtual void SetReadOnly(bool readOnly) = 0;
    virtual void SelectAll() = 0;
    virtual void SelectAllIfSingleLine() = 0;  // as Tab does
    virtual void SetPlaceholder(const std::string& text) = 0;
    /// An area keeps the runs' fonts; their colors are ignored.
    virtual void SetStyledText(const std::vector<TextRun>& runs) = 0;

protected:
    using View::View;
};

/// Dragging and the arrows set the value. It hilites the part that is pressed.
class ScrollBar : public View {
public:
    static Ref<ScrollBar> Create(bool vertical);
    void SetLineSize(int32_t size) { lineSize_ = size; }

private:
    explicit ScrollBar(bool vertical);
    EventStatus HandleByDefault(Event& event) override;
    ScrollBarGeometry GetGeometry();
    Part HitTest(Point point);
    void DragThumb(Point start);
    void Repeat(Part part, Point start);
    void Draw(Canvas& canvas);
    double Along(Point point) const { return isVertical_ ? point.y : point.x; }
    double Along(Size size) const { return isVertical_ ? size.height : size.width; }

    bool isVertical_;
    int32_t lineSize_ = 16;
};

/// Scrolls the one subview that is added to it, which it keeps as large as the room beside the bars and talks
/// to by the scrollable events. The wheel works anywhere in it. The bars are subviews too.
class ScrollView : public View {
public:
    enum Option : uint32_t { kVertical = 1, kHorizontal = 2 };
    static Ref<ScrollView> Create(uint32_t options, bool smallBars = false);
    bool AutoHidesScrollBars() const { return autoHides_; }
    void SetAutoHidesScrollBars(bool hides);
    ScrollBar* GetVerticalBar() const { return bars_[1].get(); }
    ScrollBar* GetHorizontalBar() const { return bars_[0].get(); }

private:
    ScrollView(uint32_t options, bool smallBars);
    EventStatus HandleByDefault(Event& event) override;
    View* GetContent() const;
    ScrollInfo AskContent() const;
    void Arrange();
    void PlaceViews();
    void UpdateBars(const ScrollInfo& info);
    void ScrollToBars();
    EventStatus ScrollByWheel(const Event& event);

    Ref<ScrollBar> bars_[2];  // horizontal, vertical
    EventHandler barWatchers_[2];
    double barWidth_;
    Point wheelRest_;
    bool autoHides_ = false, isArranging_ = false;
};

/// From 0 to 100 unless told otherwise. An indeterminate one redraws itself while it is on the screen.
class ProgressBar : public View {
public:
    static Ref<ProgressBar> Create(const Rect& frame);
    bool IsIndeterminate() const { return isIndeterminate_; }
    void SetIndeterminate(bool indeterminate);

private:
    ProgressBar();
    EventStatus HandleByDefault(Event& event) override;

    bool isIndeterminate_ = false;
};

/// Turns while it is on the screen.
class BusyIndicator : public View {
public:
    static Ref<BusyIndicator> Create(const Rect& frame);

private:
    BusyIndicator();
    EventStatus HandleByDefault(Event& event) override;
};

/// A picture, stretched over the bounds or fitted into them.
class ImageView : public View {
public:
    static Ref<ImageView> Create(const Rect& frame, Image image = {});
    const Image& GetImage() const { return image_; }
    void SetImage(Image image);
    double GetAlpha() const { return alpha_; }
    void SetAlpha(double alpha);
    void SetKeepsAspect(bool keeps);

private:
    ImageView();
    EventStatus HandleByDefault(Event& event) override;

    Image image_;
    double alpha_ = 1;
    bool keepsAspect_ = false;
};

}  // namespace platform
