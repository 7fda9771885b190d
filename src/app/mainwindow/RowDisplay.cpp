#include "app/mainwindow/RowDisplay.h"

#include "core/Texts.h"
#include "ui/draw/SkinImages.h"

TCFString DescribeRowLength(const KavelAssetGroup& row, double seconds) {
    const TCFString length = FormatDuration(seconds, true);
    return row.GetCount() > 1
               ? length + " (" + TCFString::Format(GetText(texts::kClipCount), row.GetCount()) + ")"
               : length;
}

TCGImage GetRowPicture(KavelAssetGroup& row) {
    if (const TCGImage picture = row.GetPreviewImage(false)) return picture;
    return GetCachedBundleImage(row.HasPreview() ? "PlaceholderThumbnail_loading.png"
                                                 : "PlaceholderThumbnail.png");
}

TFSSpec GetShownLocation(const KavelAsset& item) {
    TFSSpec folder;
    return item.IsRecording() && item.GetSourceSpec().TryGetParentFSRef(folder) ? folder
                                                                                : item.GetSourceSpec();
}
