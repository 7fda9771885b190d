/*
 * Makes windows and view contents from layouts, and ties a window to the TWindow that answers its
 * events. CreateFromNib opens a layout, creates the window and hands it to AttachWindowRef, which
 * registers the events and stores the object in the window's data, where FromWindowRef finds it.
 * HandleEvent turns events into calls of the object's operations; TWindowPlus takes a few first
 * and leaves the others to TWindow. The tie is cut by the destructor or by the dispose event,
 * whichever comes first. An object given to KeepUntilClosed owns itself until Close.
 */
#include "ui/core/TWindow.h"

#include "core/Errors.h"
#include "core/SystemInfo.h"
#include "ui/core/TViewPlus.h"
#include "ui/core/Utilities.h"

#include <map>
#include <utility>

using platform::Layout;
using platform::Ref;
using platform::Window;

namespace {

// Holds a plain pointer that owns nothing, so it must be cleared before the object dies.
constexpr platform::Key<TWindow*> kWindowObject{FourCC("twin")};

// For callers that expect exceptions: a LayoutError becomes an LException with its text kept, and
// other exceptions pass through. ReportLayoutFault serves those that expect a status.
template <class Function>
auto WithLayout(const Function& use) {
    try {
        return use();
    } catch (const platform::LayoutError& error) {
        throw LException(kErrLayoutNotFound, error.what());
    }
}

OSStatus ReportLayoutFault(const std::function<void()>& use) {
    return CatchAndReport("reading a layout", use) ? OSStatus(noErr) : kErrLayoutNotFound;
}

Layout OpenLayout(const TCFString& name, const CBundle* bundle) {
    return Layout::Open(name.GetUTF8CString(), bundle ? bundle->GetFolder().GetPOSIXPath() : "");
}

// The cache is keyed by name alone, so a layout from a bundle bypasses it; otherwise two bundles
// with the same layout name would share one entry. If opening throws, nothing is stored and the
// next call tries again.
Layout GetCachedLayout(const TCFString& name, const CBundle* bundle) {
    static std::map<TCFString, Layout> cache;
    if (bundle) return OpenLayout(name, bundle);
    if (!cache.contains(name)) cache.emplace(name, OpenLayout(name, nullptr));
    return cache.at(name);
}

// An empty size means that the object sets none, and leaves the question to the next handler.
OSStatus AnswerSize(TCarbonEvent& event, HISize size) {
    if (size.IsEmpty()) return kErrNotHandled;
    event.Set(kParamSize, size);
    return noErr;
}

}  // namespace

OSStatus StNibReference::Open(const TCFString& nibName, const CBundle* bundle) {
    // Dropped first, so that after a failed Open CreateWindow answers kErrBadParameter instead of
    // using the earlier layout.
    layout_.reset();
    return ReportLayoutFault([&] { layout_ = GetCachedLayout(nibName, bundle); });
}

// When the layout throws, `window` keeps its former value.
OSStatus StNibReference::CreateWindow(const TCFString& windowName, Ref<Window>& window) const {
    if (!layout_) return kErrBadParameter;
    return ReportLayoutFault([&] { window = layout_->CreateWindow(windowName.GetUTF8CString()); });
}

Ref<Window> CreateWindowFromNibCached(const TCFString& nibName, const TCFString& windowName,
                                      const CBundle* bundle) {
    return WithLayout(
        [&] { return GetCachedLayout(nibName, bundle).CreateWindow(windowName.GetUTF8CString()); });
}

TCFString LoadNibWindowContentIntoView(const CHIView& target, const TCFString& nibName,
                                       const TCFString& windowName, const CBundle* bundle) {
    return WithLayout(
        [&] { return GetCachedLayout(nibName, bundle).FillView(windowName.GetUTF8CString(), *target); });
}

// The handler goes first, so that the dispose event does not reach an object being destroyed.
// Clearing the data makes FromWindowRef answer null for anyone who still holds the window. After a
// dispose event window_ is already null and nothing is left to do.
TWindow::~TWindow() {
    RemoveHandler();
    if (!window_) return;
    window_->GetData().Set(kWindowObject, nullptr);
    window_->Dispose();
}

OSStatus TWindow::CreateFromNib(const TCFString& windowName, const TCFString& nibName) {
    StNibReference nib;
    Ref<Window> window;
    OSStatus status = nib.Open(nibName);
    if (status == noErr) status = nib.CreateWindow(windowName, window);
    return status == noErr ? AttachWindowRef(window) : status;
}

OSStatus TWindow::AttachWindowRef(Ref<Window> window) {
    if (!window) return kErrBadParameter;
    window_ = std::move(window);
    AddEventTypes({kEventWindowClose, kEventWindowActivated, kEventWindowDeactivated, kEventWindowDispose,
                   kEventWindowDrawContent, kEventWindowBoundsChanged, kEventWindowGetIdealSize,
                   kEventWindowGetMinimumSize, kEventWindowGetMaximumSize, kEventCommandProcess,
                   kEventCommandUpdateStatus});
    window_->GetData().Set(kWindowObject, this);
    return noErr;
}

TWindow* TWindow::FromWindowRef(WindowRef window) {
    return window ? window->GetData().Get(kWindowObject) : nullptr;
}

// The object holds its own unique_ptr, and so lives until Close takes that out. The pointer must
// not be null.
void TWindow::KeepUntilClosed(std::unique_ptr<TWindow> window) {
    TWindow& kept = *window;
    kept.self_ = std::move(window);
}

// Throws before a window is attached and again after it was disposed of; the operations that test
// window_ themselves do nothing then.
Window& TWindow::GetWindow() const {
    if (!window_) ThrowLException(kErrNullPointer);
    return *window_;
}

void TWindow::Show() {
    if (!window_) return;
    window_->Show();
    // Focus advances only if nothing has it, so showing the window again does not move it.
    if (!window_->GetFocus()) window_->AdvanceFocus();
}

void TWindow::Hide() {
    if (window_) window_->Hide();
}

void TWindow::Close() {
    // A kept object is deleted when this local goes out of scope, after Hide. Callers must not
    // touch the object afterwards. One that is not kept is merely hidden and can be shown again.
    const auto self = std::move(self_);
    Hide();
}

bool TWindow::IsVisible() const {
    return window_ && window_->IsVisible();
}

void TWindow::Select() {
    // The qualified name runs this class's Show even if a subclass has its own.
    TWindow::Show();
    if (window_) window_->Select();
}

// Searches from the root view, so it also finds views outside the content view, where
// TWindowPlus::FindSubview starts.
CHIView TWindow::FindControl(HIViewID id) const {
    return CHIView::GetRoot(GetWindowRef()).FindSubview(id, false);
}

bool TWindow::UpdateCommandStatus(const HICommand& command) {
    if (command.commandID != kCommandClose) return false;
    platform::EnableMenuCommand(kCommandClose);
    return true;
}

OSStatus TWindow::HandleEvent(TCarbonEvent& event) {
    // Lets the remaining handlers run before the operation. The local reference keeps the window
    // alive meanwhile, and its data tells whether this object is still attached: the pointers are
    // compared without reading a member, since the object may be deleted by then.
    const auto afterTheOthers = [&](void (TWindow::*operation)()) {
        const Ref<Window> window = window_;
        event.CallNextHandler();
        if (FromWindowRef(window.get()) == this) (this->*operation)();  // one of them may have closed it
        return noErr;
    };
    switch (event.GetType()) {
        case kEventCommandUpdateStatus:
            return UpdateCommandStatus(event.Get(kParamCommand)) ? noErr : kErrNotHandled;
        case kEventCommandProcess:
            return ProcessCommand(event.Get(kParamCommand), event) ? noErr : kErrNotHandled;
        case kEventWindowDrawContent:
            return afterTheOthers(&TWindow::DrawContent);
        case kEventWindowActivated:
            return afterTheOthers(&TWindow::Activated);
        case kEventWindowDeactivated:
            return afterTheOthers(&TWindow::Deactivated);
        case kEventWindowBoundsChanged:
            // A change of both size and position calls Resized alone.
            event.Get(kParamAttributes) & kBoundsSizeChanged ? Resized() : Moved();
            return noErr;
        case kEventWindowClose:
            // May delete this object, so only the return follows.
            Close();
            return noErr;
        case kEventWindowGetIdealSize:
            return AnswerSize(event, GetIdealSize());
        case kEventWindowGetMinimumSize:
            return AnswerSize(event, GetMinimumSize());
        case kEventWindowGetMaximumSize:
            return AnswerSize(event, GetMaximumSize());
        case kEventWindowDispose:
            RemoveHandler();
            // Emptying window_ keeps the destructor from disposing of the window a second time.
            // The event then goes on unhandled, so that other handlers see it too.
            std::exchange(window_, nullptr)->GetData().Set(kWindowObject, nullptr);
            [[fallthrough]];
        default:
            return kErrNotHandled;
    }
}

// Needs an attached window, as GetWindow throws without one. The views get their turn first, when
// the whole tree stands.
void TWindowPlus::FinishCreate() {
    Window& window = GetWindow();
    TViewPlus::ApplyNibPropertiesInTree(&window.GetRootView());
    // A layout says "fixed" with a maximum one above the minimum.
    const HISize minimum = window.GetMinimumSize();
    HISize maximum = window.GetMaximumSize();
    // Width and height are judged apart: a minimum of 400 x 300 with a maximum of 401 x 900 fixes
    // the width at 400 and leaves the height free up to 900.
    if (maximum.width == minimum.width + 1) maximum.width = minimum.width;
    if (maximum.height == minimum.height + 1) maximum.height = minimum.height;
    window.SetSizeLimits(minimum, maximum);
    // These two are handled in TWindowPlus::HandleEvent, and are asked for only from here on.
    AddEventTypes({kEventWindowGetClickActivation, kEventWindowConstrain});
}

// `mustExist` covers both steps, the content view and the view in it.
CHIView TWindowPlus::FindSubview(HIViewID id, bool mustExist) const {
    return CHIView::GetContentView(GetWindowRef(), mustExist).FindSubview(id, mustExist);
}

void TWindowPlus::SetStructureBounds(const HIRect& bounds, bool animate) {
    animate ? GetWindow().AnimateStructureBounds(bounds) : GetWindow().SetStructureBounds(bounds);
}

// The height is that of the whole structure, not of the content. Origin and width stay.
void TWindowPlus::SetHeight(double height, bool animate) {
    HIRect bounds = GetStructureBounds();
    bounds.height = height;
    SetStructureBounds(bounds, animate);
}

ClickActivation TWindowPlus::GetClickActivation(const TCarbonEvent& event) {
    return IsCommandKeyDown(&event) ? ClickActivation::kHandleOnly : ClickActivation::kActivateAndHandle;
}

// A modal window disables the command whatever it is. If it is modal to the application, true ends
// the search; with another modality false lets the next handler still enable the command.
bool TWindowPlus::UpdateCommandStatus(const HICommand& command) {
    const platform::Modality modality = GetWindow().GetModality();
    if (modality == platform::Modality::kNone) return TWindow::UpdateCommandStatus(command);
    platform::EnableMenuCommand(command.commandID, false);
    return modality == platform::Modality::kApplication;
}

OSStatus TWindowPlus::HandleEvent(TCarbonEvent& event) {
    switch (event.GetType()) {
        case kEventWindowConstrain:
            GetWindow().ConstrainToScreen();
            return noErr;
        case kEventWindowGetClickActivation:
            event.Set(kParamClickActivation, GetClickActivation(event));
            return noErr;
        case kEventCommandUpdateStatus:
            // While a sheet is open the window does not answer for commands, and the next handler
            // is asked.
            if (FindSheetOfWindow(GetWindowRef())) return kErrNotHandled;
            [[fallthrough]];
        default:
            return TWindow::HandleEvent(event);
    }
}
