#include "app/mainwindow/TKavelTableCell.h"

#include "app/mainwindow/RowDisplay.h"
#include "app/mainwindow/TKavelTable.h"
#include "conversion/items/SourceDescriptions.h"
#include "core/text/Trimmed.h"
#include "preview/MainLayout.h"
#include "ui/attachments/HIViewFadeAttachment.h"
#include "ui/attachments/MouseAttachments.h"
#include "ui/core/TWindow.h"
#include "ui/draw/ImageUtilities.h"
#include "ui/draw/SkinImages.h"
#include "ui/skin/ProgressBars.h"
#include "ui/skin/T6Button.h"
#include "ui/skin/T6Picture.h"

#include <cmath>

namespace {

constexpr double kEditButtonFadeTime = 0.1, kMargin = 24;

platform::Color GetDarkColor(platform::ThemeColor which) {
    return GetThemeColor(which, platform::Appearance::kDark);
}

void DrawSelection(platform::Canvas& canvas, const HIRect& rect) {
    constexpr double kRadius = 12;
    platform::Path frame;
    frame.AddRoundedRect(rect.Inset(0.5, 0.5), kRadius);
    canvas.FillPath(frame, GetDarkColor(platform::ThemeColor::kSelection));
    canvas.StrokePath(frame, GetDarkColor(platform::ThemeColor::kSelectionEdge));
}

HIRect CenterOnWholePoints(HISize size, const HIRect& area) {
    return HIRect::At({area.x + std::floor((area.width - size.width) / 2),
                       area.y + std::floor((area.height - size.height) / 2)},
                      size);
}

}  // namespace

bool CanBeEdited(const KavelAssetGroup& group) {
    return group.GetSourceKind() != KavelAsset::kNotAnalysed &&
           group.GetSourceKind() != KavelAsset::kElementaryStream;
}

CHIView TKavelTableCell::CreateFromNib() {
    const CHIView view = Create();
    LoadNibWindowContentIntoView(view, "main", "KavelTableCell");
    ApplyNibPropertiesInTree(view);
    const TKavelTableCell& cell = *FromHIView(view);
    Attach<HIPopupButtonCustomDrawAttachment>(cell.GetPresetPopup(), HIPopupButtonCustomDrawAttachment::kKey,
                                              "popupleft", "popupmiddle", "popupright")
        .SetTextColor(platform::Color::FromGray(0.8));
    Attach<HIProgressbarCustomDrawAttachment>(cell.Find(ids::kProgress));
    SetUpPresetPopup(cell.GetPresetPopup(), true);
    return view;
}

void TKavelTableCell::CellAttached() {
    pictureArea_ = Find(ids::kPicture).GetFrame();
    Attach<HIMouseTrackingAttachment>(Find(ids::kPicture), this);
    T6Button::FromHIView(Find(ids::kEditButton))->SetStretchImage(true);
}

/// The scroll bar lies in the right margin, so that nothing moves when it comes.
void TKavelTableCell::CellPlaced() {
    SetFrame(HIRect::At(Frame().GetOrigin(), {GetTable().GetScrollView().GetFrame().width, Frame().height}));
}

TKavelTable& TKavelTableCell::GetTable() const {
    return *TKavelTable::FromHIView(GetView().GetSuperview());
}

bool TKavelTableCell::IsPrimary() const {
    return !GetTable().IsJoinMode() || GetRow() == 1;
}

bool TKavelTableCell::IsLocked() const {
    return GetTable().IsLocked() || !GetGroup() || GetGroup()->IsLocked() || GetGroup()->IsConverting();
}

void TKavelTableCell::Refresh() {
    KavelAssetGroup* const group = GetGroup();
    if (!group) return;  // the spare cell behind the last row is hidden
    const bool isJoining = GetTable().IsJoinMode() && IsPrimary() && group->IsConverting();
    Find(ids::kName).SetText(MakePrintable(group->GetDisplayName()));
    SetDescription(
        DescribeRowLength(*group, isJoining ? GetTable().GetTotalDuration() : group->GetTotalDuration()));
    Find(ids::kFormatName).SetText(group->GetPresetName());
    SelectPresetInPopup(GetPresetPopup(), group->GetPresetCode());
    Find(ids::kWideBox).SetValue(group->GetCustomAspect() > 0);
    SetThumbnail(GetRowPicture(*group));
    ShowControls(*group);
    for (const CHIView& control :
         {Find(ids::kFormatPopup), Find(ids::kRemoveButton), Find(ids::kInfoButton), Find(ids::kName),
          Find(ids::kEditButton), Find(ids::kUploadButton), Find(ids::kWideBox)})
        control->SetReference(GetRow());
}

void TKavelTableCell::ShowControls(const KavelAssetGroup& group) {
    const bool isOpen = !IsLocked(), hasSettings = isOpen && IsPrimary();
    const bool showsProgress = group.IsConverting() && IsPrimary();
    if (!isOpen) HideEditButton();
    Find(ids::kRemoveButton).SetVisible(isOpen);
    Find(ids::kInfoButton).SetVisible(isOpen);
    Find(ids::kUploadButton).SetVisible(hasSettings && group.WantsYouTubeUpload());
    Find(ids::kFormatLabel).SetVisible(IsPrimary());
    Find(ids::kFormatPanel).SetVisible(hasSettings);
    Find(ids::kFormatName).SetVisible(!isOpen && IsPrimary());
    Find(ids::kWideBox).SetVisible(hasSettings && group.HasCustomAspect());
    Find(ids::kWideLabel).SetVisible(hasSettings && group.HasCustomAspect());
    Find(ids::kProgress).SetVisible(showsProgress);
    Find(ids::kDoneMark).SetVisible(GetTable().IsRowDone(GetRow()));
    Find(ids::kFailedMark).SetVisible(GetTable().HasRowFailed(GetRow()));
    const bool isChained = GetTable().IsJoinMode() && !group.IsConverting();
    Find(ids::kLinkToPrevious).SetVisible(isChained && GetRow() > 1);
    Find(ids::kLinkToNext).SetVisible(isChained && GetRow() < GetTable().CountRows());
}

void TKavelTableCell::SetThumbnail(const TCGImage& image) {
    T6Picture& picture = *T6Picture::FromHIView(Find(ids::kPicture));
    if (picture.GetImage().image == image.image && picture.GetImage().scale == image.scale) return;
    picture.SetImage(image, true, false, false);
    LayoutThumbnail(FitSizeWithin(image.GetSize(), pictureArea_.GetSize(), true));
}

void TKavelTableCell::LayoutThumbnail(HISize size) {
    constexpr double kFrameMargin = 8;
    const HIRect frame = CenterOnWholePoints(size, pictureArea_);
    const CHIView disc = Find(ids::kEditButton, 1);
    Find(ids::kPicture).SetFrame(frame);
    Find(ids::kEditButton).SetFrame(frame);
    Find(ids::kPictureFrame).SetFrame(frame.Inset(-kFrameMargin, -kFrameMargin));
    disc.SetFrame(CenterOnWholePoints(disc.GetFrame().GetSize(), HIRect::At({}, size)));
}

HIRect TKavelTableCell::GetThumbnailGlobalRect() const {
    const HIRect frame = Find(ids::kPicture).GetFrame();
    return HIRect::At(GetView()->ConvertToGlobal(frame.GetOrigin()), frame.GetSize());
}

void TKavelTableCell::SetProgress(int percent, bool isIndeterminate) {
    const CHIView bar = Find(ids::kProgress);
    bar.Show();
    bar.SetValue(percent);
    bar->As<platform::ProgressBar>()->SetIndeterminate(isIndeterminate);
}

void TKavelTableCell::SetDescription(const TCFString& text) {
    if (Find(ids::kLength).GetText() != text) Find(ids::kLength).SetText(text);
}

void TKavelTableCell::DrawBackground(platform::Canvas& canvas) {
    const HIRect bounds = Bounds();
    canvas.DrawImage(GetCachedBundleImage("background.scaled.png").image, bounds);
    if (!IsSelected() || GetTable().IsLocked()) {
        canvas.FillRect({kMargin, bounds.height - 1, bounds.width - 2 * kMargin, 1},
                        platform::Color::FromHex(0x24262B));
        return;
    }
    DrawSelection(canvas, bounds.Inset(kMargin / 2, 0));
}

/// Only what names the row: beside it the line stays visible that shows where the row will go.
TCGImage TKavelTableCell::CreateDragImage() const {
    constexpr double kMaxNameWidth = 240;
    const CHIView picture = Find(ids::kPicture), name = Find(ids::kName);
    const platform::Font font =
        name->GetFontStyle().font.value_or(platform::GetThemeFont(platform::kThemeSystemFont));
    const platform::TextLayout text(
        {{platform::TruncateText(name->GetText(), font, kMaxNameWidth, platform::Truncation::End), font,
          GetDarkColor(platform::ThemeColor::kText)}});
    const HIRect bounds = Bounds();
    const double left = name.GetFrame().x, right = left + text.GetWidth() + kMargin;

    StCGBitmapContext bitmap(int(bounds.width), int(bounds.height));
    platform::Canvas& canvas = bitmap.GetContext();
    DrawSelection(canvas, {kMargin / 2, 0, right - kMargin / 2, bounds.height});
    canvas.DrawImage(picture.CreateOffscreenImage().image, picture.GetFrame());
    canvas.DrawText(text, left, (bounds.height - text.GetHeight()) / 2);
    return bitmap.CopyImage(true);
}

/// Without the labels and controls, which are read by themselves.
TCFString TKavelTableCell::GetAccessibilityTitle() const {
    TCFString title = Find(ids::kName).GetText() + ", " + Find(ids::kLength).GetText();
    if (GetGroup() && IsPrimary()) title += ", " + GetGroup()->GetPresetName();
    for (const CHIView& mark : {Find(ids::kDoneMark), Find(ids::kFailedMark)})
        if (mark.IsLatentlyVisible()) title += ", " + TCFString(mark->Describe().name);
    return title;
}

void TKavelTableCell::MouseEntered(TCarbonEvent&, int32_t) {
    if (IsLocked() || !CanBeEdited(*GetGroup())) return HideEditButton();
    HIViewFadeAttachment::FadeView(Find(ids::kEditButton), HIViewFadeAttachment::kFadeIn,
                                   kEditButtonFadeTime);
}

void TKavelTableCell::MouseExited(TCarbonEvent&, int32_t) {
    HIViewFadeAttachment::FadeView(Find(ids::kEditButton), HIViewFadeAttachment::kFadeOut,
                                   kEditButtonFadeTime);
}

OSStatus TKavelTableCell::DoubleClick(TCarbonEvent& event) {
    const bool isOnName =
        Find(ids::kName).GetFrame().Contains(GlobalPointToView(event.Get(kParamGlobalMouse)));
    return isOnName ? BeginEditing() : kErrNotHandled;
}

OSStatus TKavelTableCell::BeginEditing() {
    if (IsLocked()) return kErrNotHandled;
    BeginEdit(ids::kName, Find(ids::kName).GetFrame().Inset(-8, -4), GetGroup()->GetDisplayName());
    return noErr;
}

void TKavelTableCell::ColumnEditCommitted(const TCFString& text, OSType) {
    const TCFString name = Trimmed(text);
    if (name.IsEmpty() || name == GetGroup()->GetDisplayName()) return;
    GetGroup()->SetDisplayName(name, true);
    Find(ids::kName).SetText(name);
}
