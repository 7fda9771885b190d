/*
 * Shows a text in a view as wide as its superview and as tall as the text needs, scrolled within
 * that superview. SetText goes through FitToText, which returns to the top and calls Relayout to
 * build the layout and set the frame. When the superview changes size, the view joins the second
 * list, and Relayout takes it off again. Draw paints the stored layout and builds none itself.
 */
#include "ui/text/TTextView.h"

#include "platform/ui/Theme.h"
#include "ui/draw/ViewGeometry.h"

#include <cmath>

using namespace platform;

namespace {

constexpr double kMargin = 5;

}  // namespace

TTextView::TTextView(View& view) : TScrollingView(view) {
    AddFeatures(kFeatureFocus | kFeatureFocusOnClick);
}

void TTextView::SetText(const TCFString& text) {
    text_ = text;
    FitToText();
}

const TextLayout& TTextView::GetTXNObject() {
    // Lays the text out on first use; the next Relayout replaces the object behind the reference.
    if (!layout_) FitToText();
    return *layout_;
}

void TTextView::SelectAllAndCopy() const {
    // Copies the whole stored text and leaves the selection alone; before the first layout it does
    // nothing.
    if (layout_) WriteTextToClipboard(text_.GetUTF8CString());
}

HIRect TTextView::GetTextFrame() const {
    const CHIView superview = GetView().GetSuperview();
    return superview ? ConvertViewRectToWindowContent(superview.GetBounds(), superview) : Frame();
}

HISize TTextView::GetVisibleSize() const {
    return GetTextFrame().GetSize();
}

void TTextView::FitToText() {
    if (const CHIView superview = GetView().GetSuperview())
        superviewHandler_.InstallForEventType(*superview, kEventControlBoundsChanged);
    ScrollTo({});
    Relayout();
}

void TTextView::Relayout() {
    RemoveFromSecondList();
    const double width = GetVisibleSize().width;
    const TextRun run{text_.GetUTF8CString(), GetFontStyle().font.value_or(GetThemeFont(kThemeSystemFont)),
                      GetFontStyle().color.value_or(kBlack)};
    // The margin counts on both sides, so 200 points leave 190 for the text. The lower limit keeps
    // the width positive in a very narrow superview.
    layout_.emplace(std::vector{run}, std::max(width - 2 * kMargin, 1.0), TextAlign::Natural);
    // A layout 33.2 high gives a frame of 44. The old y is kept, so a new width doesn't jump to
    // the top, but it may lie too far down for a text that became shorter, hence ConstrainScroll.
    SetFrame({0, Frame().y, width, std::ceil(layout_->GetHeight()) + 2 * kMargin});
    if (GetView().GetSuperview()) ConstrainScroll();
    Invalidate();
}

OSStatus TTextView::SuperviewBoundsChanged(TCarbonEvent&) {
    AddToSecondList();
    return kErrNotHandled;
}

void TTextView::Draw(const Region& dirty, Canvas& canvas) {
    TScrollingView::Draw(dirty, canvas);
    if (layout_) canvas.DrawText(*layout_, kMargin, kMargin);
}

OSStatus TTextView::TextInput(TCarbonEvent& event) {
    // The end is the last origin that still fills the view: 300 for a text of 500 in a height of
    // 200. It is 0 when everything fits, which also keeps the clamp's limits in order.
    const double page = GetVisibleSize().height, end = std::max(Frame().height - page, 0.0);
    double y = GetScrollOrigin().y;
    switch (event.Get(kParamCharacter)) {
        case kKeyUp:
            y -= GetLineSize().height;
            break;
        case kKeyDown:
            y += GetLineSize().height;
            break;
        case kKeyPageUp:
            y -= page;
            break;
        case kKeyPageDown:
            y += page;
            break;
        case kKeyHome:
            y = 0;
            break;
        case kKeyEnd:
            y = end;
            break;
        default:
            return kErrNotHandled;
    }
    // Page Down from 250 would reach 450 and stops at 300.
    ScrollTo({0, std::clamp(y, 0.0, end)});
    return noErr;
}

OSStatus TTextView::ProcessCommand(const HICommand& command) {
    if (command.commandID != kCommandCopy) return kErrNotHandled;
    SelectAllAndCopy();
    return noErr;
}

OSStatus TTextView::UpdateCommandStatus(const HICommand& command) {
    if (command.commandID != kCommandCopy) return kErrNotHandled;
    EnableMenuCommand(kCommandCopy, !text_.IsEmpty());
    return noErr;
}
