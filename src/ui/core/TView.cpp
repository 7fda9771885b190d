/*
 * Ties a C++ object to each view of a registered class and turns the view's events into calls of
 * virtual methods. Registration stores a function that makes the object and puts it into the
 * view's data, where FromHIView finds it again; the destruct event takes it out. Control events
 * pass through ControlEventProc, which deals with exceptions, to HandleControlEvent, which unpacks
 * the parameters, calls the method and writes the results back. Plain notifications go on to
 * HandleChange, which may also invalidate the view.
 */
#include "ui/core/TView.h"

#include "core/Errors.h"

#include <cstdio>

namespace {

// The view's data owns the object through this entry, so the object lives as long as the entry or
// a copy of the pointer does.
constexpr platform::Key<std::shared_ptr<TObject>> kThis{FourCC("This")};

// Writes the value just when the status is noErr and hands the status back, so calls can be
// nested. T is deduced from the key alone; the value is converted to it.
template <class T>
OSStatus Answer(TCarbonEvent& event, platform::Key<T> key, std::type_identity_t<T> value,
                OSStatus status = noErr) {
    if (status == noErr) event.Set(key, std::move(value));
    return status;
}

}  // namespace

TObject::TObject(platform::View& view) : view_(view) {
    objectHandler_.Install(view, {kEventObjectInitialize, kEventObjectDestruct, kEventObjectPrintDebugInfo});
}

// The object is entered after its constructor has returned, so FromHIView doesn't find it from
// within the constructor. An exception becomes the status that CreateOfClass gets back and throws.
void TObject::RegisterSubclass(const std::string& classID, Constructor construct) {
    platform::View::RegisterClass(classID, [construct = std::move(construct)](platform::View& view) {
        return CatchStatus("making a view", [&] { view.GetData().Set(kThis, construct(view)); });
    });
}

CHIView TObject::CreateOfClass(const std::string& classID) {
    OSStatus status = noErr;
    const CHIView view = platform::View::CreateOfClass(classID, status);
    if (!view) ThrowLException(status);
    return view;
}

// Null for a null handle, for a view without such an object, and for one whose object is just
// being destroyed.
TObject* TObject::FromHIView(const CHIView& view) {
    const auto* object = view ? view->GetData().Find(kThis) : nullptr;
    return object ? object->get() : nullptr;
}

void TObject::PrintDebugInfo() const {
    std::puts("TObject");
}

OSStatus TObject::ObjectEventProc(TCarbonEvent& event) {
    if (event.GetType() == kEventObjectInitialize) return Initialize(event);
    if (event.GetType() == kEventObjectPrintDebugInfo) {
        PrintDebugInfo();
        // Not handled, although it printed, so that other handlers of the view can add their part.
        return kErrNotHandled;
    }
    // The copy keeps the object alive while its entry is cleared. When it goes out of scope at the
    // return it may destroy this object, so no member may be touched after the entry is gone.
    const auto self = view_.GetData().Get(kThis);  // nobody finds the object while it is destroyed
    view_.GetData().Set(kThis, nullptr);
    return kErrNotHandled;
}

// Drag, focus and text input events are absent here; a subclass that wants them calls
// ActivateInterface.
TView::TView(platform::View& view) : TObject(view) {
    controlHandler_.Install(
        view, {kEventCommandProcess, kEventCommandUpdateStatus, kEventControlInitialize, kEventControlDraw,
               kEventControlHitTest, kEventControlGetPartRegion, kEventControlGetOptimalBounds,
               kEventControlBoundsChanged, kEventControlTrack, kEventControlGetSizeConstraints,
               kEventControlHit, kEventControlHiliteChanged, kEventControlActivate, kEventControlDeactivate,
               kEventControlValueFieldChanged, kEventControlTitleChanged, kEventControlEnabledStateChanged,
               kEventControlOwningWindowChanged, kEventControlVisibilityChanged});
}

void TView::PrintDebugInfo() const {
    std::puts("TView");
    TObject::PrintDebugInfo();
}

// Adds event types to the handler that is already installed. An interface it doesn't know is
// ignored and still answers noErr.
OSStatus TView::ActivateInterface(OSType interface) {
    if (interface == kDragAndDrop) {
        for (auto type : {kEventControlDragEnter, kEventControlDragLeave, kEventControlDragWithin,
                          kEventControlDragReceive})
            controlHandler_.AddEventType(type);
    } else if (interface == kKeyboardFocus) {
        for (auto type : {kEventControlSetFocusPart, kEventTextInput}) controlHandler_.AddEventType(type);
    }
    return noErr;
}

OSStatus TView::ControlEventProc(TCarbonEvent& event) {
    const EventType type = event.GetType();
    const StBlockMainThreadSwitches guard(type == kEventControlDraw || type == kEventControlDragEnter ||
                                          type == kEventControlDragWithin || type == kEventControlDragLeave);
    // A command that has failed half way must not be carried out by somebody else as well.
    const bool endsOnException = type == kEventCommandProcess || type == kEventCommandUpdateStatus ||
                                 type == kEventControlSetFocusPart;
    // An exception in a command or focus event answers noErr, which ends the event here; in the
    // others kErrNotHandled leaves it to the next handler.
    return AnswerEvent(
        "view", [&] { return HandleControlEvent(event); }, endsOnException ? noErr : kErrNotHandled);
}

// The results start out as zero and kPartNone, so a method that succeeds without setting them
// still yields defined values.
OSStatus TView::HandleControlEvent(TCarbonEvent& event) {
    Part part = kPartNone;
    HISize size, maximum;
    double baseline = 0;
    OSStatus status = noErr;
    switch (event.GetType()) {
        case kEventCommandProcess:
            return ProcessCommand(event.Get(kParamCommand));
        case kEventCommandUpdateStatus:
            return UpdateCommandStatus(event.Get(kParamCommand));
        case kEventTextInput:
            return TextInput(event);
        case kEventControlInitialize:
            // The kind is set before the features are answered, so that the view can be recognized
            // by it from initialization on.
            view_.SetKind(GetKind());
            return Answer(event, kParamFeatures, GetBehaviors());
        case kEventControlDraw:
            Draw(*event.Get(kParamRegion), *event.Get(kParamCanvas));
            return noErr;
        case kEventControlHitTest:
            return Answer(event, kParamPart, HitTest(event.Get(kParamMouse)));
        case kEventControlHit:
            return ControlHit(event.Get(kParamPart), event.Get(kParamModifiers));
        case kEventControlGetPartRegion:
            // A shape takes precedence; without one, GetRegion fills the caller's region and its
            // status is the answer.
            if (const auto shape = GetPartShape(event.Get(kParamPart))) {
                *event.Get(kParamRegion) = *shape;
                return noErr;
            }
            return GetRegion(event.Get(kParamPart), *event.Get(kParamRegion));
        case kEventControlGetOptimalBounds:
            status = GetOptimalBounds(size, baseline);
            // The inner call runs first and passes its status outward: on noErr the baseline and
            // then the size are written, on an error neither is. The size constraints below work
            // the same way.
            return Answer(event, kParamSize, size, Answer(event, kParamBaseline, baseline, status));
        case kEventControlGetSizeConstraints:
            status = GetSizeConstraints(size, maximum);
            return Answer(event, kParamMinimumSize, size, Answer(event, kParamMaximumSize, maximum, status));
        case kEventControlTrack:
            status = Track(event, part);
            // If tracking isn't handled, the part isn't written and the status goes back as it is.
            return Answer(event, kParamPart, part, status);
        case kEventControlSetFocusPart:
            status = SetFocusPart(event.Get(kParamPart), part);
            return Answer(event, kParamPart, part, status);
        case kEventControlDragEnter:
            // A refusal writes no parameter at all; it shows in the status kErrNotHandled.
            return Answer(event, kParamAcceptsDrop, true,
                          DragEnter(*event.Get(kParamDrag)) ? noErr : kErrNotHandled);
        case kEventControlDragWithin:
            // The answer of DragWithin is dropped, and the event counts as handled either way.
            DragWithin(*event.Get(kParamDrag));
            return noErr;
        case kEventControlDragLeave:
            DragLeave(*event.Get(kParamDrag));
            return noErr;
        case kEventControlDragReceive:
            return DragReceive(*event.Get(kParamDrag));
        default:
            return HandleChange(event);
    }
}

// Calls the method for the change first and invalidates afterwards, so the redraw sees what the
// method has updated. Changes of bounds, window and visibility leave the flag at 0 and never
// invalidate here.
OSStatus TView::HandleChange(TCarbonEvent& event) {
    uint32_t change = 0;
    switch (event.GetType()) {
        case kEventControlBoundsChanged:
            BoundsChanged(event.Get(kParamAttributes), event.Get(kParamPreviousBounds),
                          event.Get(kParamCurrentBounds));
            break;
        case kEventControlOwningWindowChanged:
            OwningWindowChanged(event.Get(kParamPreviousWindow), event.Get(kParamWindow));
            break;
        case kEventControlVisibilityChanged:
            VisibilityChanged();
            break;
        case kEventControlHiliteChanged:
            HiliteChanged(event.Get(kParamPreviousPart), event.Get(kParamPart));
            change = kAutoInvalidateOnHilite;
            break;
        case kEventControlActivate:
        // Both directions share one method, which has to ask the view for its present state.
        case kEventControlDeactivate:
            ActivateStateChanged();
            change = kAutoInvalidateOnActivate;
            break;
        case kEventControlValueFieldChanged:
            ValueFieldChanged();
            change = kAutoInvalidateOnValueChange;
            break;
        case kEventControlTitleChanged:
            TitleChanged();
            change = kAutoInvalidateOnTitleChange;
            break;
        case kEventControlEnabledStateChanged:
            EnabledStateChanged();
            change = kAutoInvalidateOnEnable;
            break;
        default:
            return kErrNotHandled;
    }
    // With nothing but kAutoInvalidateOnHilite set, a new hilite redraws the view while a new
    // title gives 0 and doesn't.
    if (autoInvalidate_ & change) Invalidate();
    return noErr;
}
