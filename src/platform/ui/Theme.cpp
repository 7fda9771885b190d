/*
 * Gives controls their standard colours, fonts and shapes. One table holds a light and a dark
 * value for each ThemeColor, and GetThemeColor() picks between them by Appearance. The drawing
 * functions paint with these colours on the caller's canvas and keep no state between calls. For
 * what Qt draws itself, the same colours go out as a palette and as a style sheet for menus.
 */
#include "platform/ui/Theme.h"

#include "platform/graphics/QtGraphics.h"
#include "platform/ui/Internals.h"

#include <QPalette>
#include <charconv>
#include <cmath>
#include <numbers>

namespace platform {
namespace {

// One colour as 0xRRGGBB for each Appearance.
struct PaletteRow {
    ThemeColor color;
    uint32_t paper, dark;
};

using enum ThemeColor;
// GetThemeColor() uses the enum's value as the index, so a new colour needs its row at the same
// place as in ThemeColor.
constexpr PaletteRow kPalette[] = {
    {kGround, 0xF7F6F3, 0x202227},
    {kField, 0xFFFFFF, 0x101114},
    {kMenu, 0xFFFFFF, 0x2A2D33},
    {kLine, 0xE0DED9, 0x2D3036},
    {kFieldEdge, 0x888C94, 0x767C87},
    {kButtonEdge, 0xC4C3BF, 0x41454D},
    {kText, 0x1C1E22, 0xF2F3F5},
    {kSecondText, 0x595E67, 0xA9AFB9},
    {kDisabledText, 0x6A6F78, 0x959BA6},
    {kLink, 0x0054C3, 0x8AB8FF},
    {kButton, 0xFFFFFF, 0x30333A},
    {kButtonRollover, 0xEFEDE8, 0x3C4048},
    {kButtonPressed, 0xE0DED9, 0x26282E},
    {kDisabledEdge, 0xCFCDC8, 0x41454D},
    {kMainButton, 0xFFB86B, 0xFFB86B},
    {kMainButtonRollover, 0xFFCA8F, 0xFFCA8F},
    {kMainButtonPressed, 0xE89F50, 0xE89F50},
    {kMainButtonEdge, 0xC9822F, 0xFFB86B},
    {kMainButtonText, 0x24170A, 0x24170A},
    {kProgress, 0x1C1E22, 0xFFB86B},
    {kTrack, 0xE0DED9, 0x3A3E46},
    {kSelection, 0xE3EDFF, 0x1A2A44},
    {kInactiveSelection, 0xE0DED9, 0x2A2D33},
    {kSelectionEdge, 0x0060E0, 0x3D8BFF},
    {kFocus, 0x0060E0, 0x8AB8FF},
};
// A row in the wrong place would silently give out another colour. A missing row fails as well,
// since a constant expression can't read past the array. The loop ends at kFocus, which therefore
// has to stay the last enumerator.
static_assert([] {
    for (int row = 0; row <= int(kFocus); ++row)
        if (int(kPalette[row].color) != row) return false;
    return true;
}());

/// Points down from the middle when the angle is 0.
void FillTriangle(Canvas& canvas, Point middle, double angle, Color color) {
    // Undoes the shift and the turn on return, so the caller's next shape isn't affected.
    const CanvasStateSaver saver(canvas);
    canvas.Translate(middle.x, middle.y);
    canvas.Rotate(angle);
    canvas.FillPath(Path().MoveTo({-4, -2.5}).LineTo({4, -2.5}).LineTo({0, 3.5}).Close(), color);
}

}  // namespace

Appearance GetAppearance(const View& view) {
    return view.GetWindow() ? view.GetWindow()->GetAppearance() : Appearance::kPaper;
}

Font GetThemeFont(double size, int weight) {
    Font font;
    font.family = "Inter";
    font.size = size;
    font.weight = weight;
    return font;
}

Font GetThemeFont(ThemeFontID id) {
    switch (id) {
        case kThemeSmallSystemFont:
            return GetThemeFont(11.0);
        case kThemeSmallEmphasizedSystemFont:
            return GetThemeFont(11.0, 600);
        case kThemeViewsFont:
            return GetThemeFont(12.0);
        case kThemeEmphasizedSystemFont:
            return GetThemeFont(13.0, 600);
        case kThemeLabelFont:
            return GetThemeFont(10.0);
        case kThemePushButtonFont:
            return GetThemeFont(13.0, 500);
        case kThemeMiniSystemFont:
            return GetThemeFont(9.0);
        // The system, application and menu fonts come here, as does an id that isn't in the enum.
        default:
            return GetThemeFont(13.0);
    }
}

Color GetThemeColor(ThemeColor color, Appearance appearance) {
    // The index isn't checked, so the colour has to be one of the named enumerators.
    const PaletteRow& row = kPalette[int(color)];
    return Color::FromHex(appearance == Appearance::kDark ? row.dark : row.paper);
}

// Takes #RRGGBB, or #RRGGBBAA with the alpha last; other text, the empty one included, gives no
// colour. For #FF800080 the value is shifted right by 8 to 0xFF8000, and the alpha is 0x80 / 255,
// about 0.5.
std::optional<Color> ParseColor(std::string_view text) {
    if (!text.starts_with('#') || (text.size() != 7 && text.size() != 9)) return {};
    uint32_t value = 0;
    // Parsing stops at the first character that is no hex digit, so only a stop at the very end
    // means that all of them were digits.
    if (std::from_chars(text.data() + 1, text.data() + text.size(), value, 16).ptr !=
        text.data() + text.size())
        return {};
    return text.size() == 7 ? Color::FromHex(value) : Color::FromHex(value >> 8, (value & 0xFF) / 255.0);
}

QPalette MakePalette(Appearance appearance) {
    const auto color = [appearance](ThemeColor name) { return ToQt(GetThemeColor(name, appearance)); };
    QPalette palette(color(kButton), color(kGround));
    for (auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
        // Without a group this sets the colour for all of them, so the one for disabled widgets
        // has to follow.
        palette.setColor(role, color(kText));
        palette.setColor(QPalette::Disabled, role, color(kDisabledText));
    }
    palette.setColor(QPalette::Base, color(kField));
    palette.setColor(QPalette::PlaceholderText, color(kDisabledText));
    // The paper value in both appearances, because the text on it is white, which would stand out
    // less on the lighter blue of the dark one.
    palette.setColor(QPalette::Highlight, ToQt(GetThemeColor(kSelectionEdge, Appearance::kPaper)));
    palette.setColor(QPalette::HighlightedText, Qt::white);
    return palette;
}

// Items and separators have even heights, so that at a scale of 1.5 all lines come out equally thick.
QString MakeMenuStyleSheet(Appearance appearance) {
    const auto color = [appearance](ThemeColor name) { return ToQt(GetThemeColor(name, appearance)).name(); };
    // The arguments below fill %1 to %9 in their order, so a new one in the middle would shift the
    // rest. The last is the items' vertical padding. Items have a transparent border from the
    // start, so the text doesn't move when a selected one gets its coloured border.
    return QString(R"(
        QMenuBar { background: transparent; color: %7; padding: 0; spacing: 0; }
        QMenuBar::item { background: transparent; padding: 6px 8px; border-radius: 6px; }
        QMenuBar::item:selected, QMenuBar::item:pressed { background: %8; color: %2; }
        QMenu { background: %1; color: %2; border: 1px solid %6; padding: 4px; menu-scrollable: 1; }
        QMenu::item { padding: %9px 20px %9px 12px; border: 1px solid transparent; border-radius: 6px; }
        QMenu::item:selected { background: %4; border-color: %5; }
        QMenu::item:disabled { color: %3; background: transparent; border-color: transparent; }
        QMenu::indicator, QMenu::icon { left: 8px; }
        QMenu::separator { height: 1px; background: %6; margin: 4px 8px 5px; })")
        .arg(color(kMenu), color(kText), color(kDisabledText), color(kSelection), color(kSelectionEdge),
             color(kDisabledEdge), color(kSecondText), color(kButtonRollover),
             QString::number(appearance == Appearance::kDark ? 5 : 6));
}

void DrawThemeHeaderButton(Canvas& canvas, const Rect& rect, Appearance appearance, bool selected,
                           bool pressed, SortArrow arrow) {
    // Pressed wins over selected.
    canvas.FillRect(rect, GetThemeColor(pressed    ? kButtonPressed
                                        : selected ? kSelection
                                                   : kGround,
                                        appearance));
    const Color edge = GetThemeColor(kButtonEdge, appearance);
    canvas.FillRect({rect.x, rect.GetBottom() - 1, rect.width, 1}, edge);
    canvas.FillRect({rect.GetRight() - 1, rect.y + 4, 1, rect.height - 8}, edge);
    if (arrow == SortArrow::kNone) return;
    // The triangle points down by itself; half a turn makes it point up.
    FillTriangle(canvas, {rect.GetRight() - 10, rect.GetCenter().y},
                 arrow == SortArrow::kUp ? std::numbers::pi : 0, GetThemeColor(kSecondText, appearance));
}

void DrawThemeDisclosure(Canvas& canvas, const Rect& rect, Appearance appearance, double openness,
                         bool pressed) {
    // Openness 0 turns the downward triangle back by a quarter, which makes it point right; 0.5
    // leaves it halfway, at 45 degrees.
    FillTriangle(canvas, rect.GetCenter(), (openness - 1) * std::numbers::pi / 2,
                 GetThemeColor(pressed ? kText : kSecondText, appearance));
}

void DrawThemeTextFrame(Canvas& canvas, const Rect& rect, Appearance appearance, bool focused, bool enabled) {
    constexpr double kRadius = 6;
    // A disabled field isn't filled, so what lies behind it shows through.
    if (enabled) canvas.FillPath(Path().AddRoundedRect(rect, kRadius), GetThemeColor(kField, appearance));
    if (focused) return DrawThemeFocusRing(canvas, rect, appearance, kRadius);
    canvas.StrokePath(Path().AddRoundedRect(rect.Inset(0.5, 0.5), kRadius - 0.5),
                      GetThemeColor(enabled ? kFieldEdge : kDisabledEdge, appearance));
}

void DrawThemeFocusRing(Canvas& canvas, const Rect& rect, Appearance appearance, double radius) {
    // The path runs 1 point inside, so the 2-point line covers just the outer 2 points of the
    // rectangle. A radius below 1 would turn negative without the limit.
    canvas.StrokePath(Path().AddRoundedRect(rect.Inset(1, 1), std::max(0.0, radius - 1)),
                      GetThemeColor(kFocus, appearance), 2);
}

void DrawThemeProgress(Canvas& canvas, const Rect& rect, Appearance appearance, double fraction) {
    const double radius = rect.height / 2;
    canvas.FillPath(Path().AddRoundedRect(rect, radius), GetThemeColor(kTrack, appearance));
    Rect fill = rect;
    if (fraction < 0) {
        // A third of the track glides to and fro: the cosine term runs from 0 to 1 and back in 2 *
        // pi / 2.5, about 2.5 seconds. In a track of 300 the piece is 100 wide and starts between
        // 0 and 200. It moves only if the caller keeps redrawing.
        fill.width /= 3;
        fill.x += (rect.width - fill.width) * (1 - std::cos(GetCurrentEventTime() * 2.5)) / 2;
    } else {
        fill.width *= std::min(fraction, 1.0);
    }
    if (!fill.IsEmpty())
        canvas.FillPath(Path().AddRoundedRect(fill, radius), GetThemeColor(kProgress, appearance));
}

}  // namespace platform
