/*
 * Reads the segments of a unit into stored palettes, objects and a composition, which names the
 * palette and objects to show and where. The end segment makes Compose draw them on the canvas of
 * the base class. Palettes and objects outlive a display set, because later ones may refer to
 * them, and go when a composition starts a new epoch. The composition has to come before the
 * others, as its video size limits the objects and selects the color matrix.
 */
#include "Lib/AV/captions/subtitles/AVVBIBDSubtitleParser.h"

namespace av {
namespace {

// What the standard allows a display set and an epoch.
constexpr size_t kMaxPlaces = 2, kMaxStoredObjects = 64;

// Decodes run lengths. A byte other than 0 is one pixel of that color. After a 0, flags give the
// length and whether a color follows: 00 83 07 is three pixels of color 7, 00 41 2C is 300 of
// color 0, and 00 00 ends the line.
void DrawObject(std::span<const uint8_t> runs, int width, int height, int left, int top,
                std::span<const platform::Color> palette, SubtitleCanvas& canvas) {
    ByteReader in(runs);
    for (int x = 0, y = 0; y < height && in.GetLeft() > 0;) {
        uint8_t color = in.U8();
        int length = 1;
        if (color == 0) {
            const uint8_t flags = in.U8();
            length = flags & 0x40 ? (flags & 0x3F) << 8 | in.U8() : flags & 0x3F;
            if (flags & 0x80) color = in.U8();
        }
        // What goes beyond the object's width is dropped, so x stays within it until the line
        // ends.
        const int inside = std::min(length, width - x);
        canvas.PutRun(left + x, top + y, inside, palette[color]);
        x += inside;
        if (length == 0) x = 0, ++y;
    }
}

}  // namespace

bool AVVBIBDSubtitleParser::Parse(std::span<const uint8_t> unit) {
    for (ByteReader in(unit); in.GetLeft() > 0;) {
        const uint8_t type = in.U8();
        const ByteReader segment = in.Take(in.BE16());
        // An end segment before the first usable composition is passed over. Otherwise parsing
        // stops here, and the rest of the unit isn't read.
        if (type == kEnd && videoWidth_ > 0) {
            Compose();
            return true;
        }
        if (!in.IsGood()) break;
        if (type == kPalette) ReadPalette(segment);
        if (type == kObject) ReadObject(segment);
        if (type == kComposition) ReadComposition(segment);
    }
    return false;
}

void AVVBIBDSubtitleParser::ReadPalette(ByteReader in) {
    const ColorMatrix matrix = videoHeight_ > 576 ? ColorMatrix::kBT709 : ColorMatrix::kBT601;
    // A palette sent again changes only the entries it lists. Entries never sent stay transparent.
    const auto [place, isNew] = palettes_.try_emplace(in.U8());
    Palette& palette = place->second;
    if (isNew) palette.fill(platform::kTransparent);
    in.Skip(1);  // version
    while (in.GetLeft() >= 5) {
        const std::span<const uint8_t> entry = in.Bytes(5);
        palette[entry[0]] = ColorFromYCrCb(entry[1], entry[2], entry[3], entry[4], matrix);
    }
}

void AVVBIBDSubtitleParser::ReadObject(ByteReader in) {
    const uint16_t id = in.BE16();
    in.Skip(1);  // version
    if (const bool isFirstFragment = in.U8() & 0x80; isFirstFragment) {
        // Makes room by forgetting all objects, not just one.
        if (objects_.size() >= kMaxStoredObjects) objects_.clear();
        const size_t size = in.BE24();  // counts width and height
        const int width = in.BE16(), height = in.BE16();
        const bool isUsable = in.IsGood() && size >= 4 && width <= videoWidth_ && height <= videoHeight_;
        // The size includes four bytes of width and height, so 1004 means 1000 bytes of runs. An
        // unusable object gets a size of 0, and its fragments then add nothing.
        objects_[id] = {width, height, {}, isUsable ? size - 4 : 0};
    }
    const auto found = objects_.find(id);
    // A later fragment whose first one never came has nowhere to go.
    if (found == objects_.end()) return;
    Object& object = found->second;
    const std::span<const uint8_t> fragment =
        in.Bytes(std::min(in.GetLeft(), object.runsSize - object.runs.size()));
    object.runs.insert(object.runs.end(), fragment.begin(), fragment.end());
}

void AVVBIBDSubtitleParser::ReadComposition(ByteReader in) {
    constexpr uint8_t kStateMask = 0xC0, kEpochStart = 0x80, kIsCropped = 0x80;
    const int width = in.BE16(), height = in.BE16();
    // An implausible size leaves the previous one in force.
    if (std::min(width, height) > 0 && std::max(width, height) <= SubtitleCanvas::kMaxSize) {
        videoWidth_ = width;
        videoHeight_ = height;
    }
    in.Skip(3);  // frame rate, composition number
    if ((in.U8() & kStateMask) == kEpochStart) {
        palettes_.clear();
        objects_.clear();
    }
    in.Skip(1);  // palette update flag
    paletteID_ = in.U8();
    composition_.clear();
    for (size_t count = std::min<size_t>(in.U8(), kMaxPlaces); composition_.size() < count;) {
        const uint16_t objectID = in.BE16();
        in.Skip(1);  // window_id
        const uint8_t flags = in.U8();
        const int x = in.BE16(), y = in.BE16();
        const bool isInside = x <= videoWidth_ && y <= videoHeight_;
        // A place outside the video moves to 0 in both directions, but its object is still drawn.
        composition_.push_back({objectID, isInside ? x : 0, isInside ? y : 0});
        // Skips the cropping rectangle to reach the next place; the object is drawn whole.
        if (flags & kIsCropped) in.Skip(8);
    }
}

void AVVBIBDSubtitleParser::Compose() {
    // A composition without objects is how a subtitle is taken away.
    if (composition_.empty()) return Hide();
    SubtitleCanvas& canvas = Show(videoWidth_, videoHeight_, kOpenEndedDuration);
    const auto palette = palettes_.find(paletteID_);
    // Show has already cleared the canvas, so a missing palette leaves it blank, not with the old
    // picture.
    if (palette == palettes_.end()) return;
    for (const Place& place : composition_) {
        const auto object = objects_.find(place.objectID);
        if (object == objects_.end()) continue;
        const auto& [width, height, runs, runsSize] = object->second;
        DrawObject(runs, width, height, place.x, place.y, palette->second, canvas);
    }
}

}  // namespace av
