#include "ui/services/Pasteboard.h"

#include "core/files/UnseenLocation.h"
#include "platform/base/PropertyList.h"
#include "platform/graphics/ImageFile.h"

namespace {

/// A property list whose "recordings" hold an alias under "file".
constexpr OSType kFlavorRecordings = FourCC("Gorv");

TFSSpec FindFirstRecording(const std::vector<uint8_t>& bytes) {
    const auto list = platform::ParsePropertyList(bytes);
    const platform::PropertyValue* value = list ? list->Find("recordings") : nullptr;
    const auto* recordings = value ? value->As<platform::PropertyArray>() : nullptr;
    value = recordings && !recordings->empty() ? recordings->front().Find("file") : nullptr;
    const auto* alias = value ? value->As<platform::PropertyData>() : nullptr;
    return alias ? TFSSpec::FromAlias(*alias) : TFSSpec();
}

}  // namespace

std::optional<TFSSpec> GetPasteboardItemSourceFile(const platform::PasteboardItem& item) {
    const auto* recordings = item.Find(kFlavorRecordings);
    const TFSSpec file =
        item.GetPath().empty() && recordings ? FindFirstRecording(*recordings) : LocateUnseen(item.GetPath());
    return file.IsValid() ? std::optional(file) : std::nullopt;
}

bool PasteboardHasImage(const platform::Pasteboard& pasteboard) {
    if (pasteboard.items.empty()) return false;
    const platform::PasteboardItem& item = pasteboard.items.front();
    const auto* bytes = item.Find(platform::kFlavorImage);
    return platform::IsImageFile(item.GetPath()) ||
           (bytes && !platform::ReadImageInfo(*bytes).format.empty());
}

TCGImage CopyImageFromPasteboard(const platform::Pasteboard& pasteboard) {
    if (pasteboard.items.empty()) return {};
    const platform::PasteboardItem& item = pasteboard.items.front();
    if (platform::IsImageFile(item.GetPath())) return TCGImage(platform::ReadImageFile(item.GetPath()));
    const auto* bytes = item.Find(platform::kFlavorImage);
    return bytes ? TCGImage(platform::ReadImage(*bytes)) : TCGImage();
}

void WriteImageToPasteboard(const TCGImage& image) {
    platform::WriteImageToClipboard(image.image);
}
