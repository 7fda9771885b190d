/*
 * Passes a view's events to virtual operations for clicks, menus, commands and screen readers, and
 * carries a drop from the drag to a command. Initialize installs the handler, which leads through
 * EventHandlerThunk to HandleEvent. A drop passes DragEnter, DragWithin and DragReceive; for a
 * view with accepted flavors, or one that takes any drag, ReceiveDrop then copies the data and
 * posts DeliverDrop, which sends kCommandDrop. The highlight and the drop target are kept between
 * these calls and read by DrawDropFeedback. In a view that embeds others, a covering subview makes
 * that drawing call.
 */
#include "ui/core/TViewPlus.h"

#include "platform/ui/Window.h"
#include "ui/attachments/MouseAttachments.h"
#include "ui/core/Utilities.h"

#include <utility>

using platform::Canvas;
using platform::Drag;
using platform::Region;

// The bytes of each item are taken as the text of a path. A drop of another flavor gives an empty
// list.
std::vector<TFSSpec> CDropData::GetFiles() const {
    std::vector<TFSSpec> files;
    if (itemType != platform::kFlavorFile) return files;
    for (const auto& path : items) files.emplace_back(std::string(path.begin(), path.end()));
    return files;
}

TViewPlus* TViewPlus::FromHIView(const CHIView& view, bool mustExist) {
    return ViewObject<TViewPlus>(view, mustExist);
}

// The view itself is left out. A subview has its turn before its own subviews are listed, so those
// it adds to itself are reached too; below a plain view the walk goes on.
void TViewPlus::ApplyNibPropertiesInTree(const CHIView& view) {
    for (const CHIView& subview : view.GetSubviews()) {
        if (TViewPlus* object = FromHIView(subview, false)) object->ApplyNibProperties();
        ApplyNibPropertiesInTree(subview);
    }
}

OSStatus TViewPlus::Initialize(TCarbonEvent& event) {
    // Installed before FinishInitialize, because a subclass may call AddEventType from there.
    handler_.Install(view_, {kEventControlGetClickActivation, kEventControlInterceptSubviewClick,
                             kEventControlClick, kEventControlContextualMenuClick, kEventControlAddedSubview,
                             kEventCommandProcess, kEventAccessibleDescribe, kEventAccessibleChildAtPoint});
    FinishInitialize(event);
    return noErr;
}

OSStatus TViewPlus::ActivateInterface(OSType interface) {
    TView::ActivateInterface(interface);
    const CHIView view = GetView();
    // Subviews lie over what their host draws, so an embedding view needs the enabler in front of
    // them to show drop feedback. The call comes back here with kPostDraw.
    if (interface == kDragAndDrop && (GetBehaviors() & platform::kFeatureEmbedding))
        return ActivateInterface(kPostDraw);
    // The search keeps a second activation from adding another enabler.
    if (interface == kPostDraw && !view.FindSubviewByID(TPostDrawEnablerView::kID, false))
        view.AddSubview(TPostDrawEnablerView::Create(Bounds()));
    if (interface == kMouseTracking &&
        !HIViewAttachment::Find<HIMouseTrackingAttachment>(view, HIMouseTrackingAttachment::kKey))
        Attach<HIMouseTrackingAttachment>(view, this);
    return noErr;
}

// Only kPostDraw can be taken back. It is no error when the enabler is already gone.
OSStatus TViewPlus::DeactivateInterface(OSType interface) {
    if (interface != kPostDraw) return kErrBadParameter;
    if (const CHIView enabler = GetView().FindSubviewByID(TPostDrawEnablerView::kID, false))
        enabler.RemoveFromSuperview();
    return noErr;
}

OSStatus TViewPlus::EventHandlerThunk(TCarbonEvent& event) {
    return AnswerEventOrCode(
        "view", [&] { return HandleEvent(event); }, kErrNotHandled);
}

OSStatus TViewPlus::HandleEvent(TCarbonEvent& event) {
    switch (event.GetType()) {
        case kEventCommandProcess:
            return HandleCommand(event.Get(kParamCommand), event);
        case kEventControlContextualMenuClick:
            return ContextualMenuClick(event);
        case kEventControlClick:
            return Click(event);
        case kEventControlAddedSubview:
            return SubviewAdded(event);
        case kEventControlInterceptSubviewClick:
        // Initialize does not install kEventMouseDown; a class that wants it here adds it with
        // AddEventType.
        case kEventMouseDown:
            return MouseDown(event);
        case kEventControlGetClickActivation:
            event.Set(kParamClickActivation, GetClickActivation(event));
            return noErr;
        case kEventAccessibleDescribe:
            Describe(*event.Get(kParamAccessible));
            return noErr;
        case kEventAccessibleChildAtPoint:
            // The answer is an index for GetAccessibleChild. With no child at the point the event
            // stays unhandled.
            if (const auto child = HitTestAccessibleChild(event.Get(kParamMouse))) {
                event.Set(kParamPosition, *child);
                return noErr;
            }
            [[fallthrough]];
        default:
            return kErrNotHandled;
    }
}

/// What the layout says comes first.
void TViewPlus::Describe(platform::Accessible& accessible) {
    if (accessible.role == platform::Role::kNone) accessible.role = GetAccessibilityRole();
    if (accessible.name.empty()) accessible.name = GetAccessibilityTitle().GetUTF8CString();
    // Children are appended, so those already in the description stay.
    for (int index = 0, count = CountAccessibleChildren(); index < count; ++index)
        accessible.children.push_back(GetAccessibleChild(index));
}

std::optional<int> TViewPlus::HitTestAccessibleChild(HIPoint point) {
    for (int index = 0, count = CountAccessibleChildren(); index < count; ++index)
        if (GetAccessibleChild(index).frame.Contains(point)) return index;
    return {};
}

// Without a menu the event goes on to the next handler and the focus stays where it was. A click
// at (10, 20) in the view opens the menu at (11, 21).
OSStatus TViewPlus::ContextualMenuClick(TCarbonEvent& event) {
    const auto menu = GetContextualMenu();
    if (!menu) return kErrNotHandled;
    GetView().SetFocus();
    menu->PopUp(view_, GlobalPointToView(event.Get(kParamGlobalMouse)) + HIPoint{1, 1});
    return noErr;
}

// A new subview may land above the enabler and hide the feedback, so the enabler is moved to the
// front again. The event is left unhandled for the other handlers.
OSStatus TViewPlus::SubviewAdded(TCarbonEvent&) {
    if (const CHIView enabler = GetView().FindSubviewByID(TPostDrawEnablerView::kID, false))
        enabler.BringToFront();
    return kErrNotHandled;
}

ClickActivation TViewPlus::GetClickActivation(const TCarbonEvent& event) {
    return IsCommandKeyDown(&event) ? ClickActivation::kHandleOnly : ClickActivation::kActivateAndHandle;
}

void TViewPlus::SendCommand(OSType command) {
    TCarbonEvent event(kEventCommandProcess);
    SendCommandEvent(event, command);
}

// Overwrites the command and the modifiers and leaves other parameters alone, so DeliverDrop can
// set its own first. The modifiers are read at sending; for a drop, CDropData::isCopy keeps what
// the drag had.
void TViewPlus::SendCommandEvent(TCarbonEvent& event, OSType command) {
    event.Set(kParamCommand, {.commandID = command, .view = &view_});
    event.Set(kParamModifiers, GetKeyModifiers());
    view_.Send(event);
}

HIPoint TViewPlus::GetMouseLocation() const {
    return GlobalPointToView(platform::GetGlobalMouse());
}

void TViewPlus::SetDragHilite(bool hilite) {
    if (std::exchange(hasDragHilite_, hilite) != hilite) Invalidate();
}

// A view that names no flavors accepts what comes and gets it item by item in ReceiveDragItem.
bool TViewPlus::CanAcceptDrag(Drag& drag) {
    return !IsCocoaModalUp() && (acceptsAnyDrag_ || acceptedFlavors_.empty() || FindAcceptedFlavor(drag));
}

bool TViewPlus::DragEnter(Drag& drag) {
    if (!AcceptsDrops() || !CanAcceptDrag(drag)) return false;
    drag_ = &drag;
    SetDragHilite(true);
    return true;
}

bool TViewPlus::DragWithin(Drag& drag) {
    TrackDrag(drag);
    return true;
}

bool TViewPlus::DragLeave(Drag&) {
    drag_ = nullptr;
    dropTarget_ = 0;
    hasDragHilite_ = false;
    Invalidate();
    return true;
}

OSStatus TViewPlus::DragReceive(Drag& drag) {
    const OSStatus status = AnswerEventOrCode(
        "drop", [&] { return ReceiveDrag(drag); }, kErrDragNotAccepted);
    // The highlight goes after the drop whether it was taken or refused.
    SetDragHilite(false);
    return status;
}

// Runs on each DragWithin unless TrackDrag is overridden, but redraws only on a change: from 0,
// the targets 3, 3, 5 redraw twice.
void TViewPlus::UpdateDropTarget(Drag& drag) {
    const uint32_t target = GetDropTarget(drag);
    if (std::exchange(dropTarget_, target) != target) Invalidate();
}

// The order of the accepted flavors is the order of preference. With A and B accepted, a first
// item that has only B gives B, even if the second item has A.
std::optional<OSType> TViewPlus::FindAcceptedFlavor(const Drag& drag) const {
    if (drag.pasteboard.items.empty()) return {};
    for (const OSType flavor : acceptedFlavors_)
        if (drag.pasteboard.items.front().Find(flavor)) return flavor;
    return {};
}

// With flavors named, or any drag accepted, the whole drop becomes one later command. Otherwise
// the items are handed over at once, during the drag, with their origins converted from global
// coordinates.
OSStatus TViewPlus::ReceiveDrag(Drag& drag) {
    if (acceptsAnyDrag_ || !acceptedFlavors_.empty()) {
        ReceiveDrop(drag);
    } else {
        for (const auto& item : drag.pasteboard.items)
            ReceiveDragItem(drag, item,
                            HIRect::At(GlobalPointToView(item.bounds.GetOrigin()), item.bounds.GetSize()));
    }
    return noErr;
}

// The posted call owns its copy of the data, and `held` keeps the view, and with it this object,
// until the call has run.
void TViewPlus::ReceiveDrop(Drag& drag) {
    // The source of the drag waits until this returns, so the work is done later.
    if (auto data = CreateDropData(drag))
        COneShot::Post([this, held = GetView(), data = std::move(*data)] { DeliverDrop(data); });
}

// Gives nothing when there are no items, when no flavor fits and not every drag is accepted, or
// when the fitting flavor is empty in every item.
std::optional<CDropData> TViewPlus::CreateDropData(Drag& drag) {
    const auto flavor = FindAcceptedFlavor(drag);
    if (drag.pasteboard.items.empty() || (!flavor && !acceptsAnyDrag_)) return {};
    CDropData data;
    data.itemType = flavor.value_or(0);
    // Items without the flavor, or with no bytes in it, are skipped, so indexes here need not
    // match those of the pasteboard: of three items where the second lacks it, two remain.
    for (const auto& item : drag.pasteboard.items)
        if (const auto* bytes = item.Find(data.itemType); bytes && !bytes->empty())
            data.items.push_back(*bytes);
    if (flavor && data.items.empty()) return {};

    // Reached only once the drop is known to be usable, so a refused one does not move the focus.
    FocusForDrop();
    data.pasteboard = drag.pasteboard;
    data.isInsideSenderWindow = drag.isInsideSenderWindow;
    data.dropPoint = GetOwner() ? GetOwner()->GetContentView().ConvertFromGlobal(drag.mouse) : drag.mouse;
    data.dropTarget = GetDropTarget(drag);
    // Option counts if it was down at the start of the drag or is down now.
    data.isCopy = (drag.modifiersAtStart | drag.modifiers) & kOptionKey;
    return data;
}

void TViewPlus::DeliverDrop(const CDropData& data) {
    TCarbonEvent event(kEventCommandProcess);
    event.Set(kParamViewPlus, this);
    event.Set(kParamDropData, &data);
    SendCommandEvent(event, kCommandDrop);
}

void TViewPlus::DrawDropFeedback(const Region& dirty, Canvas& canvas) {
    if (hasDragHilite_) DrawDropHilite(dirty, canvas);
    // Drawn after the highlight, so it lies on top. Target 0 means none.
    if (dropTarget_) DrawDropTarget(dirty, canvas, dropTarget_);
}

void TViewPlus::DrawDropHilite(const Region&, Canvas& canvas) {
    DrawDropFrame(canvas, Bounds());
}

void TViewPlus::DrawDropFrame(Canvas& canvas, const HIRect& rect) {
    StrokeDropFrame(canvas, rect,
                    GetThemeColor(platform::ThemeColor::kSelectionEdge, GetAppearance(view_)).WithAlpha(0.9));
}

void TViewPlus::StrokeDropFrame(Canvas& canvas, const HIRect& rect, platform::Color color) {
    // The inset is half the line's width, which keeps the stroke inside: on a width of 100 the
    // left line is centred at 1.5 and covers 0 to 3.
    canvas.StrokeRect(rect.Inset(1.5, 1.5), color, 3);
}

TPostDrawEnablerView::TPostDrawEnablerView(platform::View& view) : TViewPlus(view) {
    view.SetID(kID);
    // Keeps the host covered when its size changes, as the frame is given only once, at creation.
    view.SetAnchors(platform::kAnchorAll);
    view.SetClickThrough(true);
}

// Draws nothing when the superview is not a TViewPlus.
void TPostDrawEnablerView::Draw(const Region& dirty, Canvas& canvas) {
    if (TViewPlus* host = TViewPlus::FromHIView(view_.GetSuperview(), false))
        host->DrawDropFeedback(dirty, canvas);
}
