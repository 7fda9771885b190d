// The program's objects behind views: each event of the view becomes a virtual operation.
#pragma once

#include "core/Errors.h"
#include "platform/ui/Drag.h"
#include "ui/core/CHIView.h"

/// Belongs to its view, and is deleted when that dies.
class TObject {
public:
    using Constructor = std::function<std::unique_ptr<TObject>(platform::View&)>;

    virtual ~TObject() = default;
    TObject(const TObject&) = delete;

    /// Layouts and CreateOfClass then make views of this class. An LException fails the creation.
    static void RegisterSubclass(const std::string& classID, Constructor construct);
    /// Throws the status of a failed creation.
    static CHIView CreateOfClass(const std::string& classID);
    /// Null for a plain view.
    static TObject* FromHIView(const CHIView& view);

    /// The layout's values are set by now.
    virtual OSStatus Initialize(TCarbonEvent&) { return noErr; }
    virtual void PrintDebugInfo() const;

protected:
    explicit TObject(platform::View& view);

    platform::View& view_;

private:
    OSStatus ObjectEventProc(TCarbonEvent& event);

    TEventHandler<TObject> objectHandler_{this, &TObject::ObjectEventProc};
};

/// A view is held while one of its operations is called by an event, so the object outlives the call.
/// Operations with a status answer kErrNotHandled to let the next handler try.
class TView : public TObject {
public:
    /// Changes after which the view redraws by itself.
    enum AutoInvalidate : uint32_t {
        kAutoInvalidateOnActivate = 1,
        kAutoInvalidateOnHilite = 2,
        kAutoInvalidateOnEnable = 4,
        kAutoInvalidateOnValueChange = 8,
        kAutoInvalidateOnTitleChange = 16,
    };
    enum Interface : OSType { kDragAndDrop = 1, kKeyboardFocus = 2 };

    CHIView GetView() const { return &view_; }
    void PrintDebugInfo() const override;

    virtual ControlKind GetKind() const = 0;
    virtual uint32_t GetBehaviors() const { return 0; }  // platform::ViewFeature
    /// The drag operations, and those of focus and text, are called only after their interface is activated.
    virtual OSStatus ActivateInterface(OSType interface);

    virtual void Draw(const platform::Region& /*dirty*/, platform::Canvas&) {}
    virtual Part HitTest(HIPoint) { return kPartNone; }
    /// The first is asked first.
    virtual std::optional<platform::Region> GetPartShape(Part) { return {}; }
    virtual OSStatus GetRegion(Part, platform::Region&) { return kErrNotHandled; }
    virtual OSStatus GetSizeConstraints(HISize& /*minimum*/, HISize& /*maximum*/) { return kErrNotHandled; }
    virtual OSStatus GetOptimalBounds(HISize&, double& /*baseline*/) { return kErrNotHandled; }

    virtual void ActivateStateChanged() {}
    virtual void BoundsChanged(uint32_t /*attributes*/, const HIRect& /*previous*/,
                               const HIRect& /*current*/) {}
    virtual void EnabledStateChanged() {}
    virtual void HiliteChanged(Part /*previous*/, Part /*current*/) {}
    virtual void OwningWindowChanged(WindowRef /*previous*/, WindowRef /*current*/) {}
    virtual void VisibilityChanged() {}
    virtual void TitleChanged() {}
    virtual void ValueFieldChanged() {}

    virtual OSStatus ControlHit(Part, Modifiers) { return kErrNotHandled; }
    /// A part other than kPartNone counts as hit.
    virtual OSStatus Track(TCarbonEvent&, Part& /*hit*/) { return kErrNotHandled; }
    virtual OSStatus SetFocusPart(Part /*desired*/, Part& /*taken*/) { return kErrNotHandled; }
    virtual OSStatus TextInput(TCarbonEvent&) { return kErrNotHandled; }
    virtual bool DragEnter(platform::Drag&) { return false; }
    virtual bool DragWithin(platform::Drag&) { return false; }
    virtual bool DragLeave(platform::Drag&) { return false; }
    virtual OSStatus DragReceive(platform::Drag&) { return kErrDragNotAccepted; }
    virtual OSStatus ProcessCommand(const HICommand&) { return kErrNotHandled; }
    virtual OSStatus UpdateCommandStatus(const HICommand&) { return kErrNotHandled; }

    void Invalidate() { view_.Invalidate(); }
    HIRect Frame() const { return view_.GetFrame(); }
    void SetFrame(const HIRect& frame) { view_.SetFrame(frame); }
    HIRect Bounds() const { return view_.GetBounds(); }
    void Show() { view_.SetVisible(true); }
    void Hide() { view_.SetVisible(false); }
    bool IsVisible() const { return view_.IsVisible(); }
    bool IsEnabled() const { return view_.IsEnabled(); }
    bool IsActive() const { return view_.IsActive(); }
    Part GetHilite() const { return view_.GetHilite(); }
    void Hilite(Part part) { view_.SetHilite(part); }
    int32_t GetValue() const { return view_.GetValue(); }
    void SetValue(int32_t value) { view_.SetValue(value); }
    int32_t GetMinimum() const { return view_.GetMinimum(); }
    void SetMinimum(int32_t minimum) { view_.SetMinimum(minimum); }
    int32_t GetMaximum() const { return view_.GetMaximum(); }
    void SetMaximum(int32_t maximum) { view_.SetMaximum(maximum); }
    WindowRef GetOwner() const { return view_.GetWindow(); }
    void ChangeAutoInvalidateFlags(uint32_t set, uint32_t clear) {
        autoInvalidate_ = (autoInvalidate_ | set) & ~clear;
    }

protected:
    explicit TView(platform::View& view);

private:
    OSStatus ControlEventProc(TCarbonEvent& event);
    OSStatus HandleControlEvent(TCarbonEvent& event);
    OSStatus HandleChange(TCarbonEvent& event);

    TEventHandler<TView> controlHandler_{this, &TView::ControlEventProc};
    uint32_t autoInvalidate_ = 0;
};

// A class of views has a constructor from a platform::View&, a kClassID, and, below TViewPlus, a kKind.

/// Before the first layout that names the class is read. Once; later calls do nothing.
template <class T>
void RegisterViewClass() {
    [[maybe_unused]] static const bool isRegistered = [] {
        TObject::RegisterSubclass(T::kClassID, [](platform::View& view) {
            if constexpr (requires { T::kKind; }) view.SetKind(T::kKind);
            return std::make_unique<T>(view);
        });
        return true;
    }();
}

/// The object behind a view. Null, or with `mustExist` kErrNullPointer thrown, when it is no T.
template <class T>
T* ViewObject(const CHIView& view, bool mustExist = true) {
    T* object = dynamic_cast<T*>(TObject::FromHIView(view));
    if (!object && mustExist) ThrowLException(kErrNullPointer);
    return object;
}

/// A new, visible view of the class; with a window, in its content view.
template <class T>
CHIView CreateViewOfClass(const HIRect& frame = {}, WindowRef window = nullptr) {
    RegisterViewClass<T>();
    const CHIView view = TObject::CreateOfClass(T::kClassID);
    if (window) CHIView::GetContentView(window).AddSubview(view);
    view.SetFrame(frame);
    return view;
}

/// Opens the body of a view class, and gives it the operations that every class has:
/// VIEW_CLASS(TKnob, "com.ostrev.hif.TKnob", "OsVk", "Knob").
#define VIEW_CLASS(Class, classID, signature, kind)                               \
public:                                                                           \
    static constexpr const char* kClassID = classID;                              \
    static constexpr ControlKind kKind{FourCC(signature), FourCC(kind)};          \
    static void RegisterClass() {                                                 \
        RegisterViewClass<Class>();                                               \
    }                                                                             \
    static CHIView Create(const HIRect& frame = {}, WindowRef window = nullptr) { \
        return CreateViewOfClass<Class>(frame, window);                           \
    }                                                                             \
    static Class* FromHIView(const CHIView& view, bool mustExist = true) {        \
        return ViewObject<Class>(view, mustExist);                                \
    }
