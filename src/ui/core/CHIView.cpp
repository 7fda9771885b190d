/*
 * Gives a handle that may be empty the lookups, text access, geometry and commands of a view.
 * Lookups by id end in Found, which returns an empty handle or throws, as mustExist asks. Static
 * text is read and written through a CStaticTextKeeper if the view has one, otherwise through the
 * title. Title, text, visibility and Render calls ignore an empty handle, whereas operator*
 * throws.
 */
#include "ui/core/CHIView.h"

#include "core/Errors.h"
#include "platform/ui/Window.h"
#include "ui/attachments/HIViewBinder.h"
#include "ui/core/TViewPlus.h"
#include "ui/core/Utilities.h"

using platform::View;

namespace {

CHIView Found(View* view, HIViewID id, bool mustExist) {
    if (view || !mustExist) return view;
    throw LException(kErrUnknownControl,
                     TCFString::Format("no view '%s' %d", GetFourCCText(id.signature).c_str(), id.id));
}

template <class Control>
Control& As(const CHIView& view) {
    // A view of another kind throws, so callers such as SelectAllText and GetMenuRef must know
    // what they hold.
    Control* control = view->As<Control>();
    if (!control) ThrowLException(kErrBadParameter);
    return *control;
}

CStaticTextKeeper* FindTextKeeper(const CHIView& view) {
    return HIViewAttachment::Find<CStaticTextKeeper>(view, CStaticTextKeeper::kKey);
}

}  // namespace

View& CHIView::operator*() const {
    if (!view_) ThrowLException(kErrNullPointer);
    return *view_;
}

CHIView CHIView::FindSubview(HIViewID id, bool mustExist) const {
    return Found(view_ ? view_->FindByID(id) : nullptr, id, mustExist);
}

// Searches the direct subviews only, and the first match wins if an id occurs twice. An empty
// handle counts as nothing found.
CHIView CHIView::FindSubviewByID(HIViewID id, bool mustExist) const {
    if (view_) {
        for (const auto& subview : view_->GetSubviews())
            if (subview->GetID() == id) return subview;
    }
    return Found(nullptr, id, mustExist);
}

CHIView CHIView::FindSiblingByID(HIViewID id, bool mustExist) const {
    // The view is among its superview's children, so it can be the answer itself.
    return CHIView(view_ ? view_->GetSuperview() : nullptr).FindSubviewByID(id, mustExist);
}

CHIView CHIView::GetContentView(WindowRef window, bool mustExist) {
    return Found(window ? &window->GetContentView() : nullptr, platform::kContentViewID, mustExist);
}

CHIView CHIView::GetRoot(WindowRef window) {
    return window ? &window->GetRootView() : nullptr;
}

std::vector<CHIView> CHIView::GetSubviews() const {
    // A copy, so the caller may add or remove subviews while going through it.
    return {(*this)->GetSubviews().begin(), (*this)->GetSubviews().end()};
}

CHIView CHIView::GetFirstSubview() const {
    return (*this)->GetSubviews().empty() ? nullptr : view_->GetSubviews().front();
}

CHIView CHIView::GetLastSubview() const {
    return (*this)->GetSubviews().empty() ? nullptr : view_->GetSubviews().back();
}

CHIView CHIView::GetNeighbor(int step) const {
    if (!(*this)->GetSuperview()) return {};
    const auto& siblings = view_->GetSuperview()->GetSubviews();
    // In a row of three, the middle view has index 1: step 1 gives 2, the last one, and step -1
    // gives 0, the first. From the last one, step 1 gives 3, which is outside, so the answer is an
    // empty handle and doesn't wrap round.
    const ptrdiff_t index = std::ranges::find(siblings, view_) - siblings.begin() + step;
    return index >= 0 && index < std::ssize(siblings) ? siblings[index] : nullptr;
}

TCFString CHIView::GetTitle() const {
    return view_ ? view_->GetTitle() : TCFString();
}

void CHIView::SetTitle(const TCFString& title) const {
    if (view_) view_->SetTitle(title.GetUTF8CString());
}

TCFString CHIView::GetText() const {
    if (!view_) return {};
    // Static text takes its own path because a keeper may hold its text.
    return view_->As<platform::StaticText>() ? GetStaticText() : view_->GetText();
}

void CHIView::SetText(const TCFString& text) const {
    if (view_)
        view_->As<platform::StaticText>() ? SetStaticText(text) : view_->SetText(text.GetUTF8CString());
}

// Must choose between keeper and title just as SetStaticText does, or a text that was set would
// not be read back.
TCFString CHIView::GetStaticText() const {
    const CStaticTextKeeper* keeper = FindTextKeeper(*this);
    return keeper ? keeper->GetText() : GetTitle();
}

void CHIView::SetStaticText(const TCFString& text) const {
    CStaticTextKeeper* keeper = FindTextKeeper(*this);
    keeper ? keeper->SetText(text) : SetTitle(text);
}

void CHIView::SetTruncation(platform::Truncation truncation) const {
    As<platform::StaticText>(*this).SetTruncation(truncation);
    // Text that wraps goes on to another line instead of being cut.
    As<platform::StaticText>(*this).SetWraps(false);
}

void CHIView::SelectAllText() const {
    As<platform::EditText>(*this).SelectAll();
}

platform::Menu& CHIView::GetMenuRef() const {
    return As<platform::PopupButton>(*this).GetMenu();
}

int32_t CHIView::GetValue() const {
    // An edit field has its value in its text: "42" gives 42.
    return (*this)->As<platform::EditText>() ? GetText().ToLong() : view_->GetValue();
}

void CHIView::SetValue(int32_t value) const {
    if ((*this)->As<platform::EditText>() || view_->As<platform::StaticText>())
        return SetText(std::to_string(value));
    view_->SetValue(value);
}

// Each offset moves one edge, positive ones down or right. A frame at x 10, y 20 of 100 by 50 with
// top 5, left 0, bottom 5 and right 10 ends at x 10, y 25 with 110 by 50.
void CHIView::OffsetFrameEdges(double top, double left, double bottom, double right) const {
    const HIRect frame = GetFrame();
    SetFrame({frame.x + left, frame.y + top, frame.width + right - left, frame.height + bottom - top});
}

void CHIView::FillSuperview(bool horizontally, bool vertically) const {
    // The superview must exist. Its bounds are used, not its frame, because the view's frame is
    // measured inside them. In a direction that isn't filled, position and length stay those of
    // the frame.
    const HIRect room = GetSuperview()->GetBounds(), frame = GetFrame();
    const HIRect &across = horizontally ? room : frame, &down = vertically ? room : frame;
    SetFrame({across.x, down.y, across.width, down.height});
}

// The last argument is handed on as the binder's leader, so a view given here is one to move along
// with.
void CHIView::BindToSuperview(int32_t moveFlags, int32_t sizeFlags, const CHIView& superview) const {
    HIViewBinder::Bind(*this, moveFlags, sizeFlags, superview);
}

void CHIView::SetVisible(bool visible) const {
    if (view_) view_->SetVisible(visible);
}

void CHIView::Render(bool invalidate) const {
    if (!view_) return;
    // Marked first, so that Render finds the whole view in need of drawing.
    if (invalidate) view_->Invalidate();
    view_->Render();
}

void CHIView::RemoveFromSuperview(bool drop) {
    RemoveFromSuperview();
    // Leaves this handle empty, which is why this overload can't be const; other handles to the
    // view keep theirs.
    if (drop) view_.reset();
}

void CHIView::SetZOrder(ZOrder order, const CHIView& sibling) const {
    order == ZOrder::kAbove ? (*this)->PlaceAbove(sibling.Get()) : (*this)->PlaceBelow(sibling.Get());
}

bool CHIView::IsInSheet() const {
    return GetOwner() && IsSheetWindow(GetOwner());
}

bool CHIView::IsInDrawer() const {
    return IsDrawerWindow(GetOwner());
}

bool CHIView::IsVisibleOnScreen() const {
    if (!IsVisible()) return false;
    // The content view goes by its window's visibility. For others only the direct superview's
    // bounds are compared, so clipping further up doesn't count.
    if (*this == GetContentView(GetOwner(), false)) return GetOwner()->IsVisible();
    return GetFrame().Intersects(GetSuperview().GetBounds());
}

HIRect CHIView::GetVisibleRect() const {
    // A view without a window, or outside its window's content view, gets an empty rectangle.
    return GetOwner() && GetOwner()->GetContentView().Contains(Get()) ? view_->GetVisibleRect() : HIRect();
}

bool CHIView::IsInteractive() const {
    using namespace platform;
    if (!view_) return false;
    // One of these features is enough. Without them the view still counts as interactive, unless
    // its kind or id signature is one of those excluded below.
    if (GetFeatures() & (kFeatureTracking | kFeatureFocusOnClick | kFeatureRadio | kFeatureClickActivation))
        return true;
    const OSType kind = GetKind().kind;
    return kind != FourCC("T6Pi") && kind != kKindStaticText && GetID().signature != FourCC("C3LL");
}

TViewPlus* CHIView::GetViewPlus(bool mustExist) const {
    return TViewPlus::FromHIView(*this, mustExist);
}

void CHIView::SendCommand(OSType command) const {
    if (command == kOwnCommand) command = GetCommandID();
    // The command falls back in two steps: kOwnCommand becomes the view's command id, and if that
    // is 0 or again kOwnCommand, the signature of its id is sent. A 0 passed in goes straight to
    // the signature.
    if (command == 0 || command == kOwnCommand) command = GetID().signature;
    (*this)->SendCommand({.commandID = command, .view = Get()});
}

void CHIView::SetFocus() const {
    // Does nothing without a window, or when the view has the focus already.
    if (GetOwner() && !HasFocus()) GetOwner()->SetFocus(Get());
}
