#include "ui/table/CDragTask.h"

#include "platform/ui/Theme.h"
#include "ui/draw/ImageUtilities.h"
#include "ui/draw/ViewGeometry.h"

using namespace platform;

CDragTask::CDragTask(CHIView source, MouseDown mouseDown) : source_(std::move(source)) {
    drag_.mouse = mouseDown.global;
    drag_.modifiers = drag_.modifiersAtStart = mouseDown.modifiers;
    drag_.isInsideSenderWindow = true;
}

void CDragTask::AddFlavor(uint32_t item, OSType flavor, std::vector<uint8_t> data) {
    drag_.GetItem(item).flavors[flavor] = std::move(data);
}

void CDragTask::AddItemOutline(uint32_t item, const Region& region) {
    const HIPoint content = ConvertViewPointToGlobal(ConvertWindowContentPointToView({}, source_), source_);
    const Region ring = region.Subtracted(region.Inset(1, 1)).Offset(content.x, content.y);
    outline_ = outline_.United(ring);
    drag_.GetItem(item).bounds = ring.GetBounds();
}

void CDragTask::ShowOutlineAsImage() {
    const HIRect bounds = outline_.GetBounds();
    StCGBitmapContext bitmap(int(bounds.width), int(bounds.height));
    bitmap.GetContext().FillRegion(outline_.Offset(-bounds.x, -bounds.y),
                                   GetThemeColor(ThemeColor::kText, GetAppearance(*source_)));
    drag_.image = bitmap.CopyImage(true).image;
    drag_.imageOffset = bounds.GetOrigin() - drag_.mouse;
}

OSStatus CDragTask::Perform() {
    WillAddFlavors(drag_);
    if (CountItems() == 0) return noErr;
    WillTrack(drag_, outline_);
    if (!drag_.image && !outline_.IsEmpty()) ShowOutlineAsImage();
    return drag_.Track(*source_) ? noErr : kErrCancelled;
}

std::optional<TFSSpec> CDragTask::ResolveDropFolder() const {
    const std::optional<TFSSpec> location = GetDropLocation();
    if (!location || !location->Exists()) return {};
    return location->IsFolder() ? *location : location->GetParentFSRef();
}

bool CDragTask::WasDroppedOnTrash() const {
    const std::optional<TFSSpec> folder = ResolveDropFolder();
    return folder && *folder == FindFolder(FourCC("trsh"), false);
}
