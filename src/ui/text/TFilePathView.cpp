/*
 * Turns a title into a row of path elements and keeps that row within the view's width.
 * TitleChanged builds and measures the elements, then FitToWidth shortens or hides them and stores
 * their hit rectangles. ArrangePieces is the one place that computes positions; fitting, hit
 * testing and drawing all rest on it, so they agree. A click travels from HitTest as a part number
 * to ControlHit and Reveal, while the keyboard reaches Reveal through focusedElement_. Any change
 * to names, font or size needs a new fit before the hit rectangles are right again.
 */
#include "ui/text/TFilePathView.h"

#include "platform/base/ApplicationFolder.h"
#include "platform/base/Volumes.h"
#include "platform/desktop/Desktop.h"
#include "platform/ui/Window.h"
#include "ui/draw/CATSUITextBox.h"
#include "ui/draw/SkinImages.h"

#include <cmath>
#include <filesystem>

using namespace platform;
namespace fs = std::filesystem;

namespace {

constexpr double kGap = 5, kIconSize = 16, kIconRoom = 20, kSeparatorWidth = 5, kFadeWidth = 8;
constexpr double kMinNameWidth = 6;
constexpr const char* kEllipsis = "…";

// Compares whole components, so /Users/anna2 is not inside /Users/anna, as a comparison of strings
// would have it. A path counts as inside itself.
bool IsInside(const fs::path& path, const fs::path& folder) {
    return !folder.empty() &&
           std::mismatch(folder.begin(), folder.end(), path.begin(), path.end()).first == folder.end();
}

// A trailing slash leaves an empty last component, which would become an element without a name:
// /a/b/ turns into /a/b. The root stays as it is, being its own parent.
fs::path Normalized(const std::string& path) {
    const fs::path normal = fs::path(path).lexically_normal();
    return normal.has_filename() ? normal : normal.parent_path();
}

/// Where the bar begins: the desktop, a user's folder, or the volume.
fs::path FindTop(const fs::path& path) {
    const fs::path desktop = Normalized(GetUserFolder(UserFolder::kDesktop));
    const fs::path home = Normalized(GetUserFolder(UserFolder::kHome)), users = home.parent_path();
    // The desktop usually lies in the home folder, so it has to be tried first, or the bar would
    // begin at home.
    if (IsInside(path, desktop)) return desktop;
    if (IsInside(path, home)) return home;
    // Covers the folders of other users: with /Users as the parent, /Users/ben/Movies begins at
    // /Users/ben. The first test rules out a home directly under the root, whose parent would
    // contain every path; the second rules out the parent itself, which has no component below it.
    if (users.has_relative_path() && path != users && IsInside(path, users))
        return users / *path.lexically_relative(users).begin();
    const fs::path volume = FindVolume(path).mountPoint;
    // The root is the fallback when the mount point is empty or doesn't contain the path.
    return IsInside(path, volume) ? volume : path.root_path();
}

PathElement MakeElement(const fs::path& path) {
    const TFSSpec location(path.string());
    // A missing item has no display name or icon to ask for, so its last component is shown, even
    // if its bytes aren't valid UTF-8.
    if (!location.Exists()) return {TCFString::FromDamagedUTF8(path.filename().string()), path, {}};
    const TCFString name = location.GetDisplayName();
    const bool isFolder = location.IsFolder();
    // Folders get no icon of their own here; DrawElement takes the empty image as the sign to use
    // the bundled one.
    return {name.IsEmpty() ? "/" : name, path, isFolder ? Image() : GetFileIcon(path, int(kIconSize)),
            isFolder};
}

std::vector<PathElement> MakeElements(const TCFString& title, bool isNameOnly) {
    if (title.IsEmpty()) return {};
    // The empty path marks plain text: HasPath is then false, and no room is kept for an icon.
    if (title[0] != '/') return {PathElement{title, {}, {}}};
    const fs::path path = Normalized(title.GetUTF8CString()), top = isNameOnly ? path : FindTop(path);
    std::vector<PathElement> elements{MakeElement(path)};
    // Walks up from the last element, putting each parent in front. For /Users/ben/Movies/a.mov
    // with the top at /Users/ben, the result is ben, Movies, a.mov. The second condition stops at
    // the root, where parent_path would return the same path for ever.
    for (fs::path folder = path; folder != top && folder.has_relative_path();) {
        folder = folder.parent_path();
        elements.insert(elements.begin(), MakeElement(folder));
    }
    return elements;
}

double GetIconRoom(const PathElement& element) {
    return element.path.empty() ? 0 : kIconRoom;
}

}  // namespace

OSStatus RevealItemsInFinder(std::span<const TFSSpec> locations, bool open) {
    if (locations.empty()) return kErrBadParameter;
    for (const TFSSpec& location : locations) {
        // Items before a missing one have already been passed on when this returns.
        if (!location.Exists()) return kErrNotFound;
        const TFSSpec image = location.GetDiscImage();  // the desktop doesn't look inside
        (open ? OpenWithDesktop : ShowInFileManager)((image.IsValid() ? image : location).GetPOSIXPath());
    }
    return noErr;
}

TFilePathView::TFilePathView(View& view) : TViewPlus(view) {
    ChangeAutoInvalidateFlags(kAutoInvalidateOnHilite | kAutoInvalidateOnActivate | kAutoInvalidateOnEnable,
                              0);
    view.SetDrawsOwnFocus(true);
}

void TFilePathView::FinishInitialize(TCarbonEvent&) {
    ActivateInterface(kKeyboardFocus);
    // Builds the elements for the title the view starts with.
    TitleChanged();
}

void TFilePathView::ApplyNibProperties() {
    if (const auto style = GetView()->GetProperty(FourCC("BORD")))
        SetBorderStyle(style == "0" ? kNoBorder : style == "SIMP" ? kSimpleBorder : kThemeBorder);
    if (const auto isNameOnly = GetView()->GetIntegerProperty(FourCC("NAME"))) {
        SetNameOnly(*isNameOnly);
        // SetNameOnly just stores the flag, so the elements have to be built again.
        TitleChanged();
    }
}

void TFilePathView::SetBorderStyle(BorderStyle style) {
    borderStyle_ = style;
    Invalidate();
}

Font TFilePathView::GetFont() const {
    return GetFontStyle().font.value_or(GetThemeFont(12));
}

void TFilePathView::TitleChanged() {
    elements_ = MakeElements(GetView().GetTitle(), isNameOnly_);
    // Widths are rounded up so that a name shown whole isn't cut by a fraction of a point.
    // FitToWidth reads them, so they must be set before it runs.
    for (PathElement& element : elements_)
        element.fullWidth = std::ceil(MeasureText(element.displayName.GetUTF8CString(), GetFont()));
    FitToWidth(true);
    GetView()->SetFocusable(HasPath());
    GetView()->SetHelpText(HasPath() ? GetView()->GetTitle() : std::string());
}

void TFilePathView::BoundsChanged(uint32_t attributes, const HIRect&, const HIRect&) {
    // Begins from the full widths, as otherwise a view that grows would never get its names back.
    if (attributes & kBoundsSizeChanged) FitToWidth(true);
}

std::vector<TFilePathView::Piece> TFilePathView::ArrangePieces() const {
    std::vector<Piece> pieces;
    // Each piece is followed by one gap. Two elements with names 40 wide stand at 5 and 80, each
    // 60 wide with its icon, and the separator between them at 70.
    double x = kGap;
    const auto add = [&](Piece::Kind kind, size_t element, double width) {
        pieces.push_back({kind, element, x, width});
        x += width + kGap;
    };
    for (size_t i = 0; i < elements_.size(); ++i) {
        const PathElement& element = elements_[i];
        const bool continuesHiddenRun = i > 0 && !elements_[i - 1].isVisible;
        // A run of hidden elements yields one ellipsis, placed at its first member. In the
        // collapsed state even that is dropped, leaving the last element alone.
        if (!element.isVisible && (isCollapsed_ || continuesHiddenRun)) continue;
        if (!pieces.empty()) add(Piece::kSeparator, i, kSeparatorWidth);
        if (element.isVisible)
            add(Piece::kElement, i, GetIconRoom(element) + element.drawnWidth);
        else
            add(Piece::kEllipsis, i, std::ceil(MeasureText(kEllipsis, GetFont())));
    }
    return pieces;
}

double TFilePathView::EstimateWidth() const {
    const std::vector<Piece> pieces = ArrangePieces();
    // The closing gap is included, so the two elements above come to 145.
    return pieces.empty() ? kGap : pieces.back().x + pieces.back().width + kGap;
}

/// Leaves the element as much of its name as there is room for; it is hidden when not even its icon fits.
void TFilePathView::Shorten(PathElement& element) {
    const double excess = EstimateWidth() - Bounds().width;
    if (excess <= 0) return;
    // A name 40 wide with an excess of 30 keeps 10. With an excess of 36 only 4 would be left, too
    // little to read, so the icon stands alone; with 50 the result is negative and the element is
    // hidden.
    const double room = std::floor(element.drawnWidth - excess);
    element.drawnWidth = room < kMinNameWidth ? 0 : room;
    element.isVisible = room >= 0;
}

void TFilePathView::FitToWidth(bool reset) {
    Invalidate();
    if (elements_.empty()) return;
    if (reset) {
        isCollapsed_ = false;
        for (PathElement& element : elements_)
            element.drawnWidth = element.fullWidth, element.isVisible = true;
    }
    // Elements give way from the middle outwards, since both ends of a path tell the most. With
    // five, the order is 2, 1, 3, 0; the last one is left out of this loop. Each call measures the
    // bar anew, so once it fits the rest stay whole.
    const size_t last = elements_.size() - 1, middle = last / 2;
    for (size_t distance = 0; distance <= middle && last > 0; ++distance) {
        Shorten(elements_[middle - distance]);
        if (distance > 0 && middle + distance < last) Shorten(elements_[middle + distance]);
    }
    // Not even the ellipsis fits, so just the last element stays. In a view 100 wide, its name of
    // 90 makes the bar 120 wide and is cut to 70. The clamp keeps the width from falling below 0.
    if (EstimateWidth() > Bounds().width) {
        isCollapsed_ = true;
        for (size_t i = 0; i < last; ++i) elements_[i].isVisible = false;
        elements_[last].drawnWidth -=
            std::clamp(EstimateWidth() - Bounds().width, 0.0, elements_[last].drawnWidth);
    }
    // Hidden elements have no piece, so without this they would keep an old rectangle and still
    // take clicks.
    for (PathElement& element : elements_) element.hitRect = {};
    for (const Piece& piece : ArrangePieces()) {
        if (piece.kind == Piece::kElement)
            elements_[piece.element].hitRect = {piece.x, 0, piece.width, Bounds().height};
    }
    // The last element is never hidden, so the focus starts on something that can be seen.
    focusedElement_ = last;
}

int TFilePathView::FindElementAt(HIPoint point) const {
    for (size_t i = 0; i < elements_.size() && Bounds().Contains(point); ++i) {
        if (elements_[i].hitRect.Contains(point)) return int(i);
    }
    return -1;
}

void TFilePathView::DrawBorder(Canvas& canvas) const {
    if (borderStyle_ == kNoBorder) return;
    const Appearance appearance = GetAppearance(*GetView());
    const bool isSimple = borderStyle_ == kSimpleBorder;
    Path edge;
    edge.AddRoundedRect(Bounds().Inset(0.5, 0.5), isSimple ? 0 : 6);
    canvas.FillPath(edge, GetThemeColor(ThemeColor::kField, appearance));
    canvas.StrokePath(edge, GetThemeColor(isSimple ? ThemeColor::kText : ThemeColor::kLine, appearance));
}

void TFilePathView::DrawElement(Canvas& canvas, size_t index, double baseline) const {
    const PathElement& element = elements_[index];
    const Appearance appearance = GetAppearance(*GetView());
    const HIRect around = element.hitRect.Inset(-3, 2);
    if (GetHilite() == kPartFirstElement + Part(index))
        canvas.FillPath(Path().AddRoundedRect(around, 4),
                        GetThemeColor(ThemeColor::kButtonPressed, appearance));
    if (index == focusedElement_ && GetView().HasFocus() && GetOwner()->ShowsFocus())
        DrawThemeFocusRing(canvas, around, appearance, 4);
    if (!element.path.empty()) {
        // Whatever has an element after it must be a folder, even when it doesn't exist;
        // SetIsFolder matters just for the last one.
        const bool isFolder = index + 1 < elements_.size() || isFolder_ || element.isFolder;
        const Image icon = element.icon
                               ? element.icon
                               : GetCachedBundleImage(isFolder ? "place_folder.png" : "place_film.png").image;
        canvas.DrawImage(
            icon, {element.hitRect.x, std::ceil((Bounds().height - kIconSize) / 2), kIconSize, kIconSize});
    }
    const Color color =
        GetThemeColor(IsEnabled() ? ThemeColor::kText : ThemeColor::kDisabledText, appearance);
    // A whole name gets the width of the view so that it doesn't fade at its end; only a shortened
    // one is held to drawnWidth.
    const double width = element.drawnWidth < element.fullWidth ? element.drawnWidth : Bounds().width;
    CATSUITextBox({GetFont(), color}, &canvas)
        .DrawFitted(element.displayName,
                    {element.hitRect.x + GetIconRoom(element), baseline, width, kIconSize}, kFadeWidth);
}

void TFilePathView::Draw(const Region&, Canvas& canvas) {
    DrawBorder(canvas);
    // Centers ascent and descent together: in a height of 24 with ascent 12 and descent 4, the
    // baseline is 16, and the text runs from 4 to 20.
    const FontMetrics metrics = GetFontMetrics(GetFont());
    const double middle = Bounds().height / 2,
                 baseline = std::round(middle + (metrics.ascent - metrics.descent) / 2);
    const Color gray = GetThemeColor(ThemeColor::kFieldEdge, GetAppearance(*GetView()));
    for (const Piece& piece : ArrangePieces()) {
        if (piece.kind == Piece::kElement) {
            DrawElement(canvas, piece.element, baseline);
        } else if (piece.kind == Piece::kEllipsis) {
            CATSUITextBox({GetFont(), gray}, &canvas).Draw(kEllipsis, piece.x, baseline);
        } else {
            canvas.FillPath(Path()
                                .MoveTo({piece.x, middle - 3.5})
                                .LineTo({piece.x + piece.width, middle})
                                .LineTo({piece.x, middle + 3.5}),
                            gray);
        }
    }
}

Part TFilePathView::HitTest(HIPoint point) {
    if (!Bounds().Contains(point)) return kPartNone;
    // Gaps, separators, the ellipsis and a title without a path still count as the view, but not
    // as an element.
    const int index = HasPath() ? FindElementAt(point) : -1;
    return index < 0 ? Part(kPartButton) : Part(kPartFirstElement + index);
}

void TFilePathView::Reveal(size_t index, Modifiers modifiers) const {
    if (!HasPath() || index >= elements_.size()) return;  // the title may have changed during the click
    const TFSSpec location(elements_[index].path);
    // A folder is opened, or selected in its parent when Command is held; a file is always
    // selected.
    RevealInFinder(location, location.IsFolder() && !(modifiers & kCommandKey));
}

OSStatus TFilePathView::ControlHit(Part part, Modifiers modifiers) {
    if (part >= kPartFirstElement) Reveal(size_t(part - kPartFirstElement), modifiers);
    return noErr;
}

OSStatus TFilePathView::SetFocusPart(Part, Part&) {
    // The focus ring is drawn in Draw, so a change of focus has to repaint the view.
    Invalidate();
    return kErrNotHandled;
}

void TFilePathView::MoveFocus(int step) {
    // The index is signed so that a step left of 0 ends the loop. Hidden elements are skipped, and
    // if there is no visible one that way the focus stays where it is.
    for (int index = int(focusedElement_) + step; index >= 0 && index < std::ssize(elements_);
         index += step) {
        if (!elements_[size_t(index)].isVisible) continue;
        focusedElement_ = size_t(index);
        GetView()->AccessibleChanged(index);
        return Invalidate();
    }
}

OSStatus TFilePathView::TextInput(TCarbonEvent& event) {
    switch (event.Get(kParamCharacter)) {
        case kKeyLeft:
            MoveFocus(-1);
            return noErr;
        case kKeyRight:
            MoveFocus(1);
            return noErr;
        case ' ':
            Reveal(focusedElement_, event.Get(kParamModifiers));
            return noErr;
        default:
            return kErrNotHandled;
    }
}

Ref<Menu> TFilePathView::GetContextualMenu() {
    const Ref<Menu> menu = Menu::Create();
    menu->AppendItem({FindBundleText(GetMainBundle(), "Localizable", "Reveal in Finder"), kCommandReveal});
    return menu;
}

OSStatus TFilePathView::UpdateCommandStatus(const HICommand& command) {
    if (command.commandID != kCommandReveal) return kErrNotHandled;
    EnableMenuCommand(kCommandReveal, HasPath());
    return noErr;
}

OSStatus TFilePathView::HandleCommand(const HICommand& command, TCarbonEvent&) {
    if (command.commandID != kCommandReveal) return kErrNotHandled;
    // The menu command stands for the whole path, so it selects the last element and doesn't open
    // it, even if it is a folder.
    if (HasPath()) RevealInFinder(TFSSpec(elements_.back().path), false);
    return noErr;
}

Accessible TFilePathView::GetAccessibleChild(int index) {
    Accessible child;
    child.role = Role::kButton;
    // The index must be below CountAccessibleChildren, as it isn't checked here. The press action
    // runs later, perhaps after a new title, and relies on the check in Reveal.
    child.name = elements_[size_t(index)].displayName.GetUTF8CString();
    child.frame = elements_[size_t(index)].hitRect;
    child.press = [this, index] { Reveal(size_t(index), 0); };
    return child;
}
