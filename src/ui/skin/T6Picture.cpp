/*
 * Draws a picture in the way that the files found under the view's title call for: at its own
 * size, scaled, centred, in nine parts, or as a row or column with a tiled middle. LoadSkin stops
 * at the first single picture it finds, and GetImage, GetImageRect and DrawSkin ask in a matching
 * order, so a new way has to fit into all of them. SetImage puts in a picture without a title.
 * Draw turns and fades the skin and its decoration together.
 */
#include "ui/skin/T6Picture.h"

#include "platform/ui/Window.h"
#include "ui/draw/SkinImages.h"
#include "ui/services/Cursors.h"
#include "ui/services/Pasteboard.h"

#include <cmath>

using namespace platform;

namespace {

constexpr Shadow kShadow{{2.5, 2.5}, 1.25, kBlack.WithAlpha(0.3)};
constexpr double kRoomAround = 6;  // for the shadow and the focus ring
constexpr Color kPressedColor = kBlack.WithAlpha(0.3), kDropFrameColor = Color::FromFloats(0.3, 0.6, 0.8);

Rect FitAspect(const Rect& room, Size image) {
    // An empty image would divide by zero below.
    if (image.IsEmpty() || room.IsEmpty()) return room;
    // Compares the two shapes without a division. An image of 200 by 100 in a room of 100 by 100
    // is limited by the width: it becomes 100 by 50, with 25 left above and below.
    if (room.height * image.width > image.height * room.width)
        return room.Inset(0, (room.height - std::trunc(room.width * image.height / image.width)) / 2);
    return room.Inset((room.width - std::trunc(room.height * image.width / image.height)) / 2, 0);
}

}  // namespace

T6Picture::T6Picture(View& view) : TViewPlus(view) {
    ChangeAutoInvalidateFlags(kAutoInvalidateOnActivate | kAutoInvalidateOnHilite | kAutoInvalidateOnEnable,
                              0);
}

void T6Picture::FinishInitialize(TCarbonEvent&) {
    LoadSkinImages();
    // The view's value holds bit flags. This one is read only here, while GetImageRect looks up
    // kFlushLeft each time.
    if (GetValue() & kNeverDarkens) SetDarkensWhenPressed(false);
}

T6Picture::Skin T6Picture::LoadSkin(const TCFString& title) {
    Skin skin;
    if (title.IsEmpty()) return skin;
    // "dial" leads to "dial.png", and a title that already has the ending isn't given a second
    // one.
    const TCFString extension = title.EndsWithNoCase(".png") ? "" : ".png";
    const auto load = [&](const char* suffix) { return GetCachedBundleImage(title + suffix + extension); };
    skin.disabled = load(".disabled");
    // A plain picture ends the search, so it can have a disabled version but no other variants
    // beside it.
    if ((skin.plain = load(""))) return skin;
    skin.scaled = load(".fscaled");
    // ".fscaled" comes before ".scaled" and differs from it only in keeping the picture's shape.
    skin.fitsAspect = bool(skin.scaled);
    if (skin.scaled || (skin.scaled = load(".scaled")) || (skin.centered = load(".centered"))) return skin;
    skin.parts = {load(".topleft"),    load(".top"),    load(".topright"),  //
                  load(".left"),       load(".htile"),  load(".right"),     //
                  load(".bottomleft"), load(".bottom"), load(".bottomright")};
    skin.verticalTile = load(".vtile");
    skin.disabledRow = {load(".disabledleft"), load(".disabledhtile"), load(".disabledright")};
    return skin;
}

void T6Picture::LoadSkinImages() {
    skin_ = LoadSkin(GetView().GetText());
    // The reduced copy and the rotation centre belong to the old picture.
    reduced_ = {};
    rotationCenter_.reset();
    LookChanged();
}

void T6Picture::SetImage(const TCGImage& image, bool asScaled, bool aspectFit, bool fillBackground) {
    const TCGImage shown = image;  // the caller's may be our own
    // When the same picture is set again, its reduced copy is kept and needn't be computed anew.
    const Image reduced = shown.image == GetImage().image ? reduced_ : Image();
    // Must come before the new picture is stored, because loading a skin replaces skin_ and
    // empties reduced_.
    GetView().SetTitle({});
    reduced_ = reduced;
    (asScaled ? skin_.scaled : skin_.plain) = shown;
    skin_.fitsAspect = aspectFit;
    fillsBackground_ = fillBackground;
    LookChanged();
}

void T6Picture::LookChanged() {
    GetView().RegionChanged();
    Invalidate();
}

TCGImage T6Picture::GetImage() const {
    return skin_.plain ? skin_.plain : skin_.scaled ? skin_.scaled : skin_.centered;
}

HIRect T6Picture::GetImageRect() const {
    // Stays as it is for a picture scaled without regard to its shape and for skins in parts,
    // which fill the whole room.
    HIRect rect = GetInsetBounds();
    const HISize size = GetImage().GetSize();
    if (skin_.plain)
        rect = HIRect::At(rect.GetOrigin(), size);
    else if (skin_.scaled && skin_.fitsAspect)
        rect = FitAspect(rect, size);
    else if (skin_.centered)
        rect = rect.Inset((rect.width - size.width) / 2, (rect.height - size.height) / 2);
    // Goes to the view's edge even when the bounds are inset.
    if (GetValue() & kFlushLeft) rect.x = 0;
    return rect;
}

double T6Picture::GetImageWidth() const {
    if (const TCGImage image = GetImage()) return image.GetWidth();
    // Skins in nine parts or a row stretch to the view's width; a column is as wide as its tile.
    return skin_.parts.center ? Bounds().width : skin_.verticalTile.GetWidth();
}

double T6Picture::GetImageHeight() const {
    if (const TCGImage image = GetImage()) return image.GetHeight();
    return skin_.parts.center && !skin_.verticalTile ? Bounds().height : skin_.verticalTile.GetHeight();
}

HIPoint T6Picture::GetRotationCenter() const {
    const HISize size = GetImage().GetSize();
    return rotationCenter_.value_or(HIPoint{std::trunc(size.width / 2), std::trunc(size.height / 2)});
}

void T6Picture::Draw(const Region&, Canvas& canvas) {
    const CanvasStateSaver saver(canvas);
    if (rotation_ != 0) {
        const HIPoint center = GetRotationCenter();
        // Moving the origin to the centre and back again keeps that point in place while
        // everything else turns around it.
        canvas.Translate(center.x, center.y);
        canvas.Rotate(rotation_);
        canvas.Translate(-center.x, -center.y);
    }
    canvas.MultiplyAlpha(alpha_);
    DrawSkin(canvas);
    DrawDecoration(canvas);
}

void T6Picture::DrawSkin(Canvas& canvas) {
    // Needed only where the picture leaves part of the room uncovered. It comes before the shadow
    // is set, so the background casts none.
    if (fillsBackground_ && !skin_.plain && GetImageRect() != GetInsetBounds())
        canvas.FillRect(Bounds(), backgroundColor_);
    // Ends the shadow before DrawDecoration runs.
    const CanvasStateSaver saver(canvas);
    if (hasShadow_) canvas.SetShadow(kShadow);
    const NinePartImages& parts = skin_.parts;
    if (skin_.plain) {
        const TCGImage& image = skin_.disabled && LooksDisabled() ? skin_.disabled : skin_.plain;
        canvas.DrawImage(image.image, HIRect::At(GetInsetBounds().GetOrigin(), image.GetSize()));
    } else if (GetImage()) {
        DrawSingleImage(canvas);
    } else if (parts.topLeft) {
        DrawNinePartImage(canvas, GetInsetBounds(), parts, true);
    } else if (parts.left || parts.center || parts.right) {
        DrawRow(canvas);
    } else {
        DrawColumn(canvas);
    }
}

void T6Picture::DrawSingleImage(Canvas& canvas) {
    const HIRect rect = GetImageRect();
    const Image image = GetImage().image;
    // Counted in the canvas's pixels: a rectangle of 100 by 80 at density 2 needs 200 by 160.
    const int width = int(std::lround(rect.width * canvas.GetDensity()));
    const int height = int(std::lround(rect.height * canvas.GetDensity()));
    // A picture that is hardly larger than its place, or smaller in one direction, gains nothing
    // from a reduced copy.
    if (image.GetWidth() <= width + 1 || image.GetHeight() <= height + 1)
        return canvas.DrawImage(image, rect);
    // Only the size is compared here, so whatever changes the picture must also empty reduced_, as
    // LoadSkinImages and SetImage do.
    if (reduced_.GetWidth() != width || reduced_.GetHeight() != height)
        reduced_ = image.Scaled(width, height);
    canvas.DrawImage(reduced_, rect);
}

void T6Picture::DrawRow(Canvas& canvas) const {
    // Chosen for each part by itself, so a skin may bring a disabled version of just one of them.
    const auto choose = [&](const TCGImage& normal, const TCGImage& disabled) {
        return disabled && LooksDisabled() ? disabled : normal;
    };
    const TCGImage left = choose(skin_.parts.left, skin_.disabledRow.start);
    const TCGImage tile = choose(skin_.parts.center, skin_.disabledRow.middle);
    const TCGImage right = choose(skin_.parts.right, skin_.disabledRow.end);
    const double rightEdge = Bounds().width - right.GetWidth();
    canvas.DrawImage(left.image, HIRect::At({}, left.GetSize()));
    // The tiles fill what the ends leave. In a view 200 wide with ends of 10 and 12, they start at
    // 10 and cover 178.
    DrawTiles(canvas, {left.GetWidth(), 0, rightEdge - left.GetWidth(), tile.GetHeight()}, tile,
              tile.GetSize());
    canvas.DrawImage(right.image, HIRect::At({rightEdge, 0}, right.GetSize()));
}

void T6Picture::DrawColumn(Canvas& canvas) const {
    const TCGImage &top = skin_.parts.top, &tile = skin_.verticalTile, &bottom = skin_.parts.bottom;
    // Works like DrawRow, but downwards and without disabled versions.
    const double bottomEdge = Bounds().height - bottom.GetHeight();
    canvas.DrawImage(top.image, HIRect::At({}, top.GetSize()));
    DrawTiles(canvas, {0, top.GetHeight(), tile.GetWidth(), bottomEdge - top.GetHeight()}, tile,
              tile.GetSize());
    canvas.DrawImage(bottom.image, HIRect::At({0, bottomEdge}, bottom.GetSize()));
}

void T6Picture::DrawDecoration(Canvas& canvas) const {
    // At most one decoration shows: being pressed goes before a drag, and a drag before the focus.
    if (darkensWhenPressed_ && GetHilite() == kPartButton)
        canvas.FillRect(GetImageRect(), kPressedColor);
    else if (HasDragHilite())
        canvas.StrokeRect(GetImageRect(), kDropFrameColor, 2);
    else if (isFocusable_ && GetView().HasFocus() && IsActive())
        DrawThemeFocusRing(canvas, GetImageRect().Inset(-4, -4), GetAppearance(*GetView()), 4);
}

Part T6Picture::HitTest(HIPoint point) {
    // A picture that can take neither the focus nor a command lets the click go, even when it is
    // clickable.
    const bool reacts =
        isClickable_ && GetView().IsLatentlyVisible() && (isFocusable_ || GetView().GetCommandID() != 0);
    return reacts && GetImageRect().Contains(point) ? kPartButton : kPartNone;
}

OSStatus T6Picture::GetRegion(Part part, Region& region) {
    // An empty region keeps clicks away from the picture; a clickable one is left to the default
    // handling.
    if (part == kPartClickable && !isClickable_) {
        region = {};
    } else if (part == kPartStructure) {
        // Shadow and focus ring lie outside the picture and would be cut off without this room: a
        // picture of 50 by 50 gets a structure of 62 by 62.
        const double room = hasShadow_ || isFocusable_ ? kRoomAround : 0;
        region = fillsBackground_ ? Bounds() : GetImageRect().Inset(-room, -room);
    } else {
        return kErrNotHandled;
    }
    return noErr;
}

void T6Picture::SetFocusable(bool focusable) {
    ActivateInterface(kKeyboardFocus);
    if (focusable) AddFeatures(kFeatureFocusOnClick);
    GetView()->SetFocusable(focusable);
    // DrawDecoration draws the ring around the picture, so the standard one has to stay away.
    GetView()->SetDrawsOwnFocus(focusable);
    ChangeLook(isFocusable_, focusable);
}

OSStatus T6Picture::SetFocusPart(Part, Part&) {
    // The ring must appear or vanish; the change of focus itself is left to the default handling.
    Invalidate();
    return kErrNotHandled;
}

OSStatus T6Picture::TextInput(TCarbonEvent& event) {
    const char32_t key = event.Get(kParamCharacter);
    if (!isFocusable_ || (key != kKeyBackspace && key != kKeyDelete)) return kErrNotHandled;
    TCarbonEvent command(kEventCommandProcess);
    // Nothing is deleted here. The command carries this picture along, so that its receiver knows
    // which one is meant.
    command.Set(kParamViewPlus, this);
    SendCommandEvent(command, kCommandDeletePicture);
    return noErr;
}

void T6Picture::AcceptImageDrops() {
    ActivateInterface(kDragAndDrop);
    SetAcceptedFlavors({kFlavorFile, kFlavorImage});
}

bool T6Picture::CanAcceptDrag(Drag& drag) {
    // A file flavour alone doesn't tell whether the file is a picture, so the contents of the
    // pasteboard are asked last.
    return TViewPlus::CanAcceptDrag(drag) && FindAcceptedFlavor(drag) && PasteboardHasImage(drag.pasteboard);
}

bool T6Picture::DragEnter(Drag& drag) {
    const bool isAccepted = TViewPlus::DragEnter(drag);
    // Set only once the drag is accepted; DragLeave brings the arrow back in either case.
    if (isAccepted) SetNSCursor(GetCopyArrowCursor());
    return isAccepted;
}

bool T6Picture::DragLeave(Drag& drag) {
    SetNSCursor(GetArrowCursor());
    return TViewPlus::DragLeave(drag);
}

Role T6Picture::GetAccessibilityRole() const {
    // A command outranks the focus, so a picture that has both is announced as a button.
    return GetView().GetCommandID() != 0 ? Role::kButton : isFocusable_ ? Role::kImage : Role::kNone;
}
