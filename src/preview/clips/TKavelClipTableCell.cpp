#include "preview/clips/TKavelClipTableCell.h"

#include "conversion/items/KavelAsset.h"
#include "preview/MainLayout.h"
#include "ui/attachments/HIViewFadeAttachment.h"
#include "ui/attachments/MouseAttachments.h"
#include "ui/core/TWindow.h"
#include "ui/draw/ImageUtilities.h"
#include "ui/draw/SkinImages.h"
#include "ui/skin/T6Picture.h"

#include <cmath>

using platform::Color;

namespace {

constexpr double kFadeSeconds = 0.2;

}  // namespace

void FillVerticalGradient(platform::Canvas& canvas, const HIRect& rect, Color top, Color bottom) {
    canvas.FillGradient(platform::Path().AddRect(rect),
                        {rect.GetOrigin(), {rect.x, rect.GetBottom()}, {{0, top}, {1, bottom}}});
}

CHIView MakeClipTableCell() {
    const CHIView cell = TKavelClipTableCell::Create();
    LoadNibWindowContentIntoView(cell, "main", "KavelClipTableCell");
    TViewPlus::ApplyNibPropertiesInTree(cell);
    return cell;
}

void TKavelClipTableCell::CellAttached() {
    Attach<HIMouseTrackingAttachment>(GetView(), this);
}

void TKavelClipTableCell::Refresh() {
    auto* const item = static_cast<KavelAsset*>(GetRowValue());
    TCGImage thumbnail = item ? item->GetPreviewImage(false) : TCGImage();
    if (!thumbnail) {
        const bool isComing = item && item->HasPreview();
        thumbnail =
            GetCachedBundleImage(isComing ? "PlaceholderThumbnail_loading.png" : "PlaceholderThumbnail.png");
    }
    SetThumbnail(thumbnail);
    Find(ids::kLength).SetText(item ? FormatDuration(item->GetEffectiveDuration(), true) : TCFString());
    Find(ids::kRemoveButton)->SetReference(GetRow());
}

void TKavelClipTableCell::SetThumbnail(const TCGImage& image) {
    GetT6PictureFromView(Find(ids::kPicture))->SetImage(image, true, true, false);
    const CHIView button = Find(ids::kRemoveButton);
    const HIRect thumbnail = GetThumbnailRect();
    const HIPoint center = button.GetFrame().GetCenter();
    button.MoveBy(thumbnail.GetRight() - center.x, thumbnail.y - center.y);
    Invalidate();
}

HIRect TKavelClipTableCell::GetThumbnailRect() const {
    const CHIView picture = Find(ids::kPicture);
    const HIRect image = GetT6PictureFromView(picture)->GetImageRect(), frame = picture.GetFrame();
    return {frame.x + std::round(image.x), frame.y + std::round(image.y), std::round(image.width),
            std::round(image.height)};
}

/// The picture view only holds the picture and says where it lies, since shadow and frame reach beyond it.
void TKavelClipTableCell::DrawBackground(platform::Canvas& canvas) {
    const HIRect thumbnail = GetThumbnailRect();
    if (IsSelected())
        FillVerticalGradient(canvas, Bounds(), Color::FromFloats(0, 0.433, 1),
                             Color::FromFloats(0, 0.33, 0.764));
    {
        const platform::CanvasStateSaver saved(canvas);
        canvas.SetShadow({{3, 3}, 3, platform::kBlack.WithAlpha(0.3)});
        canvas.FillRect(IsSelected() ? thumbnail.Inset(-2, -2) : thumbnail,
                        IsSelected() ? platform::kWhite : platform::kBlack);
    }
    canvas.DrawImage(GetT6PictureFromView(Find(ids::kPicture))->GetImage().image, thumbnail);
}

/// At both sides of the picture the line stays visible that shows where the clip will go.
TCGImage TKavelClipTableCell::CreateDragImage() const {
    StCGBitmapContext bitmap(int(Bounds().width), int(Bounds().height));
    bitmap.GetContext().DrawImage(GetT6PictureFromView(Find(ids::kPicture))->GetImage().image,
                                  GetThumbnailRect());
    return bitmap.CopyImage(true);
}

void TKavelClipTableCell::MouseEntered(TCarbonEvent&, int32_t) {
    HIViewFadeAttachment::FadeView(Find(ids::kRemoveButton), HIViewFadeAttachment::kFadeIn, kFadeSeconds);
}

void TKavelClipTableCell::MouseExited(TCarbonEvent&, int32_t) {
    HIViewFadeAttachment::FadeView(Find(ids::kRemoveButton), HIViewFadeAttachment::kFadeOut, kFadeSeconds);
}

TCFString TKavelClipTableCell::GetAccessibilityTitle() const {
    const auto* const item = static_cast<const KavelAsset*>(GetRowValue());
    return item ? item->GetDisplayName() + ", " + Find(ids::kLength).GetText() : TCFString();
}
