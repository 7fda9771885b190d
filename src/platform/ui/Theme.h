// The look of the standard controls, for views that draw something like them.
#pragma once

#include "platform/graphics/Canvas.h"

namespace platform {

class View;

/// Films stand on a dark stage, forms lie on paper.
enum class Appearance { kPaper, kDark };
/// That of its window; paper without one.
Appearance GetAppearance(const View& view);

enum ThemeFontID : uint16_t {
    kThemeSystemFont = 0,  // 13 points
    kThemeSmallSystemFont = 1,
    kThemeSmallEmphasizedSystemFont = 2,
    kThemeViewsFont = 3,
    kThemeEmphasizedSystemFont = 4,
    kThemeApplicationFont = 5,
    kThemeLabelFont = 6,
    kThemeMenuTitleFont = 100,
    kThemeMenuItemFont = 101,
    kThemePushButtonFont = 105,
    kThemeMiniSystemFont = 109,
};
Font GetThemeFont(ThemeFontID id);
/// The theme's family. Weights: 400 regular, 500 medium, 600 semibold.
Font GetThemeFont(double size, int weight = 400);

enum class ThemeColor {
    kGround,
    kField,
    kMenu,
    kLine,
    kFieldEdge,
    kButtonEdge,
    kText,
    kSecondText,
    kDisabledText,
    kLink,
    kButton,
    kButtonRollover,
    kButtonPressed,
    kDisabledEdge,
    kMainButton,
    kMainButtonRollover,
    kMainButtonPressed,
    kMainButtonEdge,
    kMainButtonText,
    kProgress,
    kTrack,
    kSelection,
    kInactiveSelection,
    kSelectionEdge,  // also the frame around a view that would take a drop
    kFocus,
};
Color GetThemeColor(ThemeColor color, Appearance appearance);

constexpr double kThemeScrollBarWidth = 15;
constexpr double kThemeSmallScrollBarWidth = 11;
constexpr double kThemeListHeaderHeight = 24;
constexpr double kThemeDisclosureWidth = 13;
constexpr double kThemeLargeProgressHeight = 12;
constexpr double kThemePopupInset = 12;

enum class SortArrow { kNone, kUp, kDown };
void DrawThemeHeaderButton(Canvas& canvas, const Rect& rect, Appearance appearance, bool selected,
                           bool pressed, SortArrow arrow = SortArrow::kNone);
/// 0 points to the right, 1 down.
void DrawThemeDisclosure(Canvas& canvas, const Rect& rect, Appearance appearance, double openness,
                         bool pressed = false);
/// The ground and edge of a text field.
void DrawThemeTextFrame(Canvas& canvas, const Rect& rect, Appearance appearance, bool focused = false,
                        bool enabled = true);
/// A 2-point line inside the rectangle.
void DrawThemeFocusRing(Canvas& canvas, const Rect& rect, Appearance appearance, double radius = 8);
/// A negative fraction is indeterminate, and moves with the time.
void DrawThemeProgress(Canvas& canvas, const Rect& rect, Appearance appearance, double fraction);

}  // namespace platform
