// What is dragged, and what is on the clipboard.
#pragma once

#include "platform/graphics/Image.h"
#include "platform/ui/Event.h"

#include <map>

namespace platform {

enum : Code {
    kFlavorFile = FourCC("file"),   // the bytes of its path
    kFlavorImage = FourCC("imag"),  // the bytes of a picture file
    kFlavorText = FourCC("utf8"),
};

struct PasteboardItem {
    uint32_t id = 0;
    std::map<Code, std::vector<uint8_t>> flavors;
    Rect bounds;  // of a dragged item; global

    /// Null when it has no such flavor.
    const std::vector<uint8_t>* Find(Code flavor) const;
    std::string GetPath() const;  // empty when it is no file
};

/// A copy of what another program offers: an item for each local file, else one with a picture or a text.
struct Pasteboard {
    std::vector<PasteboardItem> items;
};

Pasteboard ReadClipboard();
/// As PNG and TIFF; no picture clears it.
void WriteImageToClipboard(const Image& image);
void WriteTextToClipboard(const std::string& text);

class Drag {
public:
    Pasteboard pasteboard;
    Point mouse;  // global
    Modifiers modifiersAtStart = 0, modifiers = 0;
    bool isInsideSenderWindow = false;
    // The picture of a drag of our own, and how far it lies from the mouse.
    Image image;
    Point imageOffset;
    double imageOpacity = 0.65;

    /// Adds to the item with this id, which is made when it is new.
    PasteboardItem& GetItem(uint32_t id);

    /// A drag of our own, inside a click: follows the mouse until its button comes up or Escape is pressed.
    /// It stays in the view's window. True when a view took the drop.
    bool Track(View& source);
};

}  // namespace platform
