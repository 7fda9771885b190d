// The events of views, windows and the application, and what they carry. Behind each type: its parameters,
// and after an arrow what a handler sets.
#pragma once

#include "platform/base/FourCC.h"
#include "platform/graphics/Geometry.h"

#include <cstdint>
#include <string>

namespace platform {

class Canvas;
class Drag;
class Event;
class Menu;
class Region;
class TrackingRegion;
class View;
class Window;
struct Accessible;

using Code = OSType;

using EventStatus = int32_t;

/// The name and the type of a parameter.
template <class T>
struct Key {
    Code name;
};

struct Command {
    Code commandID = 0;
    View* view = nullptr;  // the control that sent it, or
    Menu* menu = nullptr;  // the menu,
    int menuItem = 0;      // with its item, from 1
};

/// The layers above take these names over with a using-directive.
inline namespace events {

constexpr EventStatus kEventHandled = 0;
constexpr EventStatus kEventNotHandled = -9874;

enum EventType : uint64_t;
constexpr uint64_t EventNumber(const char (&eventClass)[5], uint32_t kind) {
    return uint64_t(FourCCOfText(eventClass)) << 32 | kind;
}
/// For events of one's own.
constexpr EventType MakeEventType(const char (&eventClass)[5], uint32_t kind) {
    return EventType(EventNumber(eventClass, kind));
}

enum EventType : uint64_t {
    kEventObjectInitialize = EventNumber("hiob", 2),  // a view of a registered class has its layout's values
    kEventObjectDestruct = EventNumber("hiob", 3),    // the last event of every target
    kEventObjectPrintDebugInfo = EventNumber("hiob", 5),

    kEventCommandProcess = EventNumber("cmds", 1),       // command, modifiers
    kEventCommandUpdateStatus = EventNumber("cmds", 2),  // command; handlers call EnableMenuCommand

    kEventControlHit = EventNumber("cntl", 1),                   // part, modifiers; before the view's command
    kEventControlHitTest = EventNumber("cntl", 3),               // mouse -> part
    kEventControlDraw = EventNumber("cntl", 4),                  // canvas, region (what needs drawing)
    kEventControlSetFocusPart = EventNumber("cntl", 7),          // part -> part (kPartNone refuses)
    kEventControlActivate = EventNumber("cntl", 9),              //
    kEventControlDeactivate = EventNumber("cntl", 10),           //
    kEventControlContextualMenuClick = EventNumber("cntl", 12),  // as kEventControlClick
    kEventControlClick = EventNumber("cntl", 13),  // mouse, global mouse, button, click count, modifiers
    /// As kEventControlClick, with the view that was hit. Ancestors are asked from the outside in; the first
    /// that handles it gets the click instead.
    kEventControlInterceptSubviewClick = EventNumber("cntl", 16),
    kEventControlGetClickActivation = EventNumber("cntl", 17),  // modifiers -> click activation
    kEventControlDragEnter = EventNumber("cntl", 18),    // drag -> accepts drop; a refusal asks the superview
    kEventControlDragWithin = EventNumber("cntl", 19),   // drag; also every 50 ms while the mouse rests
    kEventControlDragLeave = EventNumber("cntl", 20),    // drag; also before a drop
    kEventControlDragReceive = EventNumber("cntl", 21),  // drag
    /// As kEventControlClick, when nobody handled that -> part. Unhandled, the view is tracked by its hit
    /// test.
    kEventControlTrack = EventNumber("cntl", 51),
    kEventControlGetPartRegion = EventNumber("cntl", 101),       // part; fill the region
    kEventControlGetSizeConstraints = EventNumber("cntl", 105),  // -> minimum size, maximum size
    kEventControlValueFieldChanged = EventNumber("cntl", 151),   // the value, a limit or the view size
    kEventControlAddedSubview = EventNumber("cntl", 152),        // view
    kEventControlRemovingSubview = EventNumber("cntl", 153),     // view
    kEventControlBoundsChanged = EventNumber("cntl", 154),  // attributes, previous and current bounds: frames
    kEventControlVisibilityChanged = EventNumber("cntl", 157),    // its own flag or an ancestor's
    kEventControlTitleChanged = EventNumber("cntl", 158),         // also when the text is the same
    kEventControlOwningWindowChanged = EventNumber("cntl", 159),  // previous window, window
    kEventControlHiliteChanged = EventNumber("cntl", 160),        // previous part, part
    kEventControlEnabledStateChanged = EventNumber("cntl", 161),  // its own flag or an ancestor's
    kEventControlInitialize = EventNumber("cntl", 1000),          // -> features
    kEventControlDispose = EventNumber("cntl", 1001),             // view
    kEventControlGetOptimalBounds = EventNumber("cntl", 1003),    // -> size, baseline

    kEventWindowDrawContent = EventNumber("wind", 2),
    kEventWindowActivated = EventNumber("wind", 5),
    kEventWindowDeactivated = EventNumber("wind", 6),
    kEventWindowGetClickActivation = EventNumber("wind", 7),  // modifiers -> click activation
    kEventWindowBoundsChanged = EventNumber("wind", 27),   // attributes, previous and current bounds: content
    kEventWindowClose = EventNumber("wind", 72),           // the user asks; unhandled, the window hides
    kEventWindowGetIdealSize = EventNumber("wind", 80),    // -> size; these three when it is first shown
    kEventWindowGetMinimumSize = EventNumber("wind", 81),  // -> size
    kEventWindowGetMaximumSize = EventNumber("wind", 82),  // -> size
    kEventWindowConstrain = EventNumber("wind", 83),       // a screen has gone or changed
    kEventWindowDispose = EventNumber("wind", 1005),

    /// To the dispatcher, then to the window: window, global mouse, button, click count, modifiers.
    kEventMouseDown = EventNumber("mous", 1),
    kEventMouseMoved = EventNumber("mous", 5),    // to the view under it: global mouse, modifiers
    kEventMouseEntered = EventNumber("mous", 8),  // tracking region
    kEventMouseExited = EventNumber("mous", 9),   // tracking region
    kEventMouseWheel = EventNumber("mous", 10),   // global mouse, wheel lines or wheel points, modifiers

    // A key goes to the dispatcher and climbs from the focus. Unhandled, it is looked up in the menu bar, and
    // then takes the same way as kEventTextInput. All three: character, text, modifiers.
    kEventRawKeyDown = EventNumber("keyb", 1),
    kEventRawKeyRepeat = EventNumber("keyb", 2),
    kEventTextInput = EventNumber("text", 2),

    kEventTextShouldChange =
        EventNumber("txfd", 2),                    // text (put in), position, proposed text; an error refuses
    kEventTextDidChange = EventNumber("txfd", 3),  // by the user

    kEventScrollableGetInfo = EventNumber("scrl", 1),      // to a scroll view's content -> scroll info
    kEventScrollableInfoChanged = EventNumber("scrl", 2),  // from it to the scroll view
    kEventScrollableScrollTo = EventNumber("scrl", 10),    // origin
    /// To a scroll bar -> scroll bar geometry; for those who draw it themselves.
    kEventScrollBarGetGeometry = EventNumber("scrl", 100),

    kEventAccessibleChildAtPoint = EventNumber("acce", 1),  // mouse -> position (of the child)
    kEventAccessibleDescribe = EventNumber("acce", 22),     // accessible: change it
    /// From a screen reader, or Space on a focused button. Unhandled, it counts as a click.
    kEventAccessiblePress = EventNumber("acce", 42),

    kEventAppearanceChanged = EventNumber("appm", 1),  // to the application
};

/// A part of a view; views number their own.
using Part = int16_t;
enum : Part {
    kPartNone = 0,
    kPartMenu = 1,  // the hilite of a popup button while its menu is open
    kPartButton = 10,
    kPartUpButton = 20,
    kPartDownButton = 21,
    kPartPageUp = 22,
    kPartPageDown = 23,
    kPartIndicator = 129,
    kPartDisabled = 254,  // these two only from View::GetHilite
    kPartInactive = 255,

    kPartFocusNext = -1,  // for kEventControlSetFocusPart
    kPartFocusPrevious = -2,

    kPartStructure = -1,  // for kEventControlGetPartRegion. May be larger than the bounds: a shadow.
    kPartContent = -2,
    kPartClickable = -4,  // the bounds by default; outside it the mouse reaches the views behind
};

using Modifiers = uint32_t;
enum : Modifiers {
    kCommandKey = 0x100,  // Ctrl
    kShiftKey = 0x200,
    kOptionKey = 0x800,    // Alt
    kControlKey = 0x1000,  // Super
};

/// The characters of keys that write nothing.
enum : char32_t {
    kKeyHome = 1,
    kKeyEnter = 3,
    kKeyEnd = 4,
    kKeyBackspace = 8,
    kKeyTab = 9,
    kKeyPageUp = 11,
    kKeyPageDown = 12,
    kKeyReturn = 13,
    kKeyEscape = 27,
    kKeyLeft = 28,
    kKeyRight = 29,
    kKeyUp = 30,
    kKeyDown = 31,
    kKeyDelete = 127,
    kKeyF1 = 0xF704,  // F2 to F12 follow
};

enum : uint32_t { kBoundsSizeChanged = 4, kBoundsOriginChanged = 8 };
enum class MouseButton { kPrimary, kSecondary, kMiddle };
/// For a click in a window that isn't active. The desktop activates it whatever is answered.
enum class ClickActivation { kActivateAndHandle, kActivateAndIgnore, kHandleOnly, kIgnore };

struct ScrollInfo {
    Size imageSize, viewSize, lineSize;
    Point origin;
};
struct ScrollBarGeometry {
    Rect track, thumb, upArrow, downArrow;
};

constexpr Key<Command> kParamCommand{FourCC("hcmd")};
constexpr Key<View*> kParamView{FourCC("view")};
constexpr Key<Window*> kParamWindow{FourCC("wind")};
constexpr Key<Window*> kParamPreviousWindow{FourCC("coow")};
constexpr Key<Point> kParamMouse{FourCC("mloc")};  // in the coordinates of the view that it is sent to
constexpr Key<Point> kParamGlobalMouse{FourCC("gloc")};
constexpr Key<MouseButton> kParamButton{FourCC("mbtn")};
constexpr Key<int> kParamClickCount{FourCC("ccnt")};
constexpr Key<Modifiers> kParamModifiers{FourCC("kmod")};
constexpr Key<Point> kParamWheelLines{FourCC("mwdl")};   // positive towards the top and the left
constexpr Key<Point> kParamWheelPoints{FourCC("mwpt")};  // from touch pads
constexpr Key<Part> kParamPart{FourCC("cprt")};
constexpr Key<Part> kParamPreviousPart{FourCC("copc")};
constexpr Key<Canvas*> kParamCanvas{FourCC("cntx")};
constexpr Key<Region*> kParamRegion{FourCC("rgnh")};
constexpr Key<uint32_t> kParamAttributes{FourCC("attr")};
constexpr Key<Rect> kParamPreviousBounds{FourCC("prct")};
constexpr Key<Rect> kParamCurrentBounds{FourCC("crct")};
constexpr Key<Size> kParamSize{FourCC("dims")};
constexpr Key<Size> kParamMinimumSize{FourCC("mnsz")};
constexpr Key<Size> kParamMaximumSize{FourCC("mxsz")};
constexpr Key<double> kParamBaseline{FourCC("cobo")};
constexpr Key<uint32_t> kParamFeatures{FourCC("cftr")};
constexpr Key<ClickActivation> kParamClickActivation{FourCC("clac")};
constexpr Key<Drag*> kParamDrag{FourCC("drag")};
constexpr Key<bool> kParamAcceptsDrop{FourCC("cldg")};
constexpr Key<const TrackingRegion*> kParamTrackingRegion{FourCC("mtrf")};
constexpr Key<char32_t> kParamCharacter{FourCC("kchr")};        // with Ctrl too the plain letter
constexpr Key<std::string> kParamText{FourCC("tstx")};          // UTF-8; empty for keys that write nothing
constexpr Key<std::string> kParamProposedText{FourCC("prop")};  // the whole text as it would be
constexpr Key<int> kParamPosition{FourCC("txsl")};
constexpr Key<ScrollInfo> kParamScrollInfo{FourCC("sinf")};
constexpr Key<Point> kParamOrigin{FourCC("orgn")};
constexpr Key<ScrollBarGeometry> kParamScrollBarGeometry{FourCC("sgeo")};
constexpr Key<Accessible*> kParamAccessible{FourCC("acce")};

// Commands that text fields and windows know by themselves.
enum : Code {
    kCommandUndo = FourCC("undo"),
    kCommandCut = FourCC("cut "),
    kCommandCopy = FourCC("copy"),
    kCommandPaste = FourCC("past"),
    kCommandClear = FourCC("clea"),
    kCommandSelectAll = FourCC("sall"),
    kCommandClose = FourCC("clos"),
};

}  // namespace events
}  // namespace platform
