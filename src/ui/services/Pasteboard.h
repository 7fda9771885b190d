// Files and pictures on the clipboard (platform::ReadClipboard) or in a drag.
#pragma once

#include "core/TCGImage.h"
#include "core/files/TFSSpec.h"
#include "platform/ui/Drag.h"

#include <optional>

/// The item's file, or the first of a TV recorder's recordings.
std::optional<TFSSpec> GetPasteboardItemSourceFile(const platform::PasteboardItem& item);

/// The first item is a picture file or a picture.
bool PasteboardHasImage(const platform::Pasteboard& pasteboard);
TCGImage CopyImageFromPasteboard(const platform::Pasteboard& pasteboard);
/// Onto the clipboard; no picture clears it.
void WriteImageToPasteboard(const TCGImage& image);
