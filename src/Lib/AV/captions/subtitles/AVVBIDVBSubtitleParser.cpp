#include "Lib/AV/captions/subtitles/AVVBIDVBSubtitleParser.h"

#include <set>
#include <utility>

namespace av {
namespace {

using platform::Color;

constexpr uint8_t kSyncByte = 0x0F;

// Several times what a decoder must hold by the standard.
constexpr int64_t kMaxRegionPixels = 4 << 20;
constexpr size_t kMaxRegions = 64, kMaxObjects = 256, kMaxObjectBytes = 256 << 10;

/// Two bits of the code for each of red, green and blue, with these weights in thousandths.
Color MixDefaultColor(unsigned code, int base, int lowWeight, int highWeight, uint8_t alpha) {
    const auto mix = [&](unsigned bit) {
        return uint8_t((base + lowWeight * int(code >> bit & 1) + highWeight * int(code >> (bit + 4) & 1)) *
                       255 / 1000);
    };
    return {mix(0), mix(1), mix(2), alpha};
}

Color GetDefault8BitColor(unsigned code) {
    const bool isDark = code & 0x08;
    if (code & 0x80) return MixDefaultColor(code, isDark ? 0 : 500, 167, 333, 255);
    if ((code & 0x78) == 0) return MixDefaultColor(code, 0, 1000, 0, code ? 64 : 0);
    return MixDefaultColor(code, 0, 333, 667, isDark ? 128 : 255);
}

}  // namespace

AVVBIDVBSubtitleParser::CLUT AVVBIDVBSubtitleParser::CLUT::MakeDefault() {
    CLUT clut;
    clut.twoBit = {platform::kTransparent, platform::kWhite, platform::kBlack, Color::FromHex(0x7F7F7F)};
    for (unsigned code = 0; code < 16; ++code)
        clut.fourBit[code] = MixDefaultColor(code, 0, code & 8 ? 500 : 1000, 0, code ? 255 : 0);
    for (unsigned code = 0; code < 256; ++code) clut.eightBit[code] = GetDefault8BitColor(code);
    return clut;
}

std::span<Color> AVVBIDVBSubtitleParser::CLUT::GetColors(int depth) {
    if (depth == 2) return twoBit;
    return depth == 4 ? std::span<Color>(fourBit) : eightBit;
}

bool AVVBIDVBSubtitleParser::Parse(std::span<const uint8_t> unit) {
    bool hasChanged = false;
    for (ByteReader in(unit); in.U8() == kSyncByte;) {
        const uint8_t type = in.U8();
        const uint16_t pageID = in.BE16();
        const ByteReader segment = in.Take(in.BE16());
        if (!in.IsGood()) break;
        if (type == kDisplay || type == kPage) SelectPage(pageID);
        if (type == kDisplay) ParseDisplayDefinition(segment);
        if (type == kPage) ParsePageComposition(segment);
        if (type == kRegion) ParseRegionComposition(segment);
        if (type == kCLUT) ParseCLUTDefinition(segment);
        if (type == kObject) ParseObjectData(segment);
        hasChanged |= type >= kPage && type <= kObject;
    }
    if (!hasChanged) return false;
    for (auto& [id, region] : regions_) RenderRegion(region);
    PurgeUnusedObjects();
    Render();
    return true;
}

void AVVBIDVBSubtitleParser::SelectPage(uint16_t pageID) {
    if (pageID_ != pageID) Reset();
    pageID_ = pageID;
}

void AVVBIDVBSubtitleParser::ParseDisplayDefinition(ByteReader in) {
    const bool hasWindow = in.U8() & 0x08;
    const int width = (in.BE16() & ~1) + 2, height = (in.BE16() & ~1) + 2;
    if (std::max(width, height) > SubtitleCanvas::kMaxSize) return;
    constexpr Display kStandard;
    display_ = {std::max(width, kStandard.width), std::max(height, kStandard.height)};
    if (hasWindow) {
        display_.windowX = in.BE16();
        in.Skip(2);  // its right edge
        display_.windowY = in.BE16();
    }
    hasDisplayDefinition_ = true;
}

void AVVBIDVBSubtitleParser::ParsePageComposition(ByteReader in) {
    constexpr int kAcquisitionPoint = 1, kModeChange = 2;
    if (!std::exchange(hasDisplayDefinition_, false)) display_ = {};
    timeout_ = in.U8();
    if (const int state = in.U8() >> 2 & 3; state == kAcquisitionPoint || state == kModeChange)
        for (auto& [id, region] : regions_) region.bitmap.pixels.clear();
    page_.clear();
    while (in.GetLeft() >= 6) {
        const uint8_t regionID = in.U8();
        in.Skip(1);
        page_[regionID] = {in.BE16(), in.BE16()};
    }
}

void AVVBIDVBSubtitleParser::ParseRegionComposition(ByteReader in) {
    const uint8_t id = in.U8();
    const bool isFilled = in.U8() & 0x08;
    Region region;
    DVBBitmap& bitmap = region.bitmap;
    bitmap.width = in.BE16();
    bitmap.height = in.BE16();
    const int depthCode = in.U8() >> 2 & 7;
    bitmap.depth = depthCode == 1 ? 2 : depthCode == 2 ? 4 : 8;
    region.clutID = in.U8();
    const uint16_t codes = in.BE16();
    if (isFilled)
        region.fillCode = bitmap.depth == 8   ? codes >> 8
                          : bitmap.depth == 4 ? codes >> 4 & 15
                                              : codes >> 2 & 3;
    while (in.GetLeft() >= 6 && region.objects.size() < kMaxObjects) {
        const uint16_t objectID = in.BE16(), typeAndX = in.BE16();
        region.objects[objectID] = {typeAndX & 0xFFF, in.BE16() & 0xFFF};
        if (const int type = typeAndX >> 14; type == 1 || type == 2) in.Skip(2);  // colors of characters
    }

    if (auto old = regions_.extract(id)) {
        DVBBitmap& kept = old.mapped().bitmap;
        if (kept.width == bitmap.width && kept.height == bitmap.height && kept.depth == bitmap.depth)
            bitmap = std::move(kept);
    }
    // Regions of earlier epochs give way.
    const auto isTooMuch = [&] {
        int64_t pixels = int64_t(bitmap.width) * bitmap.height;
        for (const auto& [otherID, other] : regions_) pixels += other.bitmap.width * other.bitmap.height;
        return pixels > kMaxRegionPixels || regions_.size() >= kMaxRegions;
    };
    if (isTooMuch()) std::erase_if(regions_, [&](const auto& other) { return !page_.contains(other.first); });
    if (in.IsGood() && !isTooMuch()) regions_[id] = std::move(region);
}

void AVVBIDVBSubtitleParser::ParseCLUTDefinition(ByteReader in) {
    CLUT& clut = cluts_.try_emplace(in.U8(), CLUT::MakeDefault()).first->second;
    in.Skip(1);  // version
    while (in.GetLeft() >= 4) {
        const uint8_t entry = in.U8(), flags = in.U8();
        std::array<int, 4> values;  // Y, Cr, Cb, T
        if (const bool isFullRange = flags & 1; isFullRange) {
            for (int& value : values) value = in.U8();
        } else {
            const int word = in.BE16();
            values = {word >> 8 & 0xFC, word >> 2 & 0xF0, word << 2 & 0xF0, word << 6 & 0xC0};
        }
        const Color color =
            ColorFromYCrCb(values[0], values[1], values[2], values[0] ? uint8_t(255 - values[3]) : 0);
        for (const auto& [flag, depth] : {std::pair(0x80, 2), {0x40, 4}, {0x20, 8}})
            if ((flags & flag) && entry < 1 << depth) clut.GetColors(depth)[entry] = color;
    }
}

void AVVBIDVBSubtitleParser::ParseObjectData(ByteReader in) {
    const uint16_t id = in.BE16();
    const uint8_t flags = in.U8();
    objects_.erase(id);
    if (const bool isPixels = (flags & 0x0C) == 0; !isPixels) return;

    // Those of earlier units are drawn already, and give way: every region may have each one decoded again.
    size_t storedBytes = 0;
    for (const auto& [otherID, other] : objects_)
        storedBytes += other.topField.size() + other.bottomField.size();
    if (storedBytes > kMaxObjectBytes || objects_.size() >= kMaxObjects)
        std::erase_if(objects_, [](const auto& other) { return !other.second.isNew; });
    if (objects_.size() >= kMaxObjects) return;

    const uint16_t topSize = in.BE16(), bottomSize = in.BE16();
    const std::span<const uint8_t> top = in.Bytes(topSize), bottom = bottomSize ? in.Bytes(bottomSize) : top;
    objects_[id] = {{top.begin(), top.end()}, {bottom.begin(), bottom.end()}, bool(flags & 0x02)};
}

/// Without the fill flag a region keeps its pixels, so that live subtitles can add a word at a time.
void AVVBIDVBSubtitleParser::RenderRegion(Region& region) const {
    DVBBitmap& bitmap = region.bitmap;
    const bool isNew = std::exchange(region.isNew, false);
    bitmap.pixels.resize(size_t(bitmap.width * bitmap.height));
    if (isNew && region.fillCode) std::ranges::fill(bitmap.pixels, *region.fillCode);
    for (const auto& [id, place] : region.objects) {
        const auto found = objects_.find(id);
        if (found == objects_.end() || !(isNew || found->second.isNew)) continue;
        const Object& object = found->second;
        DecodePixelData(object.topField, place.x, place.y, object.isNonModifying, bitmap);
        DecodePixelData(object.bottomField, place.x, place.y + 1, object.isNonModifying, bitmap);
    }
}

void AVVBIDVBSubtitleParser::PurgeUnusedObjects() {
    std::set<uint16_t> used;
    for (const auto& [regionID, region] : regions_)
        for (const auto& [id, place] : region.objects) used.insert(id);
    std::erase_if(objects_, [&](const auto& object) { return !used.contains(object.first); });
    for (auto& [id, object] : objects_) object.isNew = false;
}

void AVVBIDVBSubtitleParser::Render() {
    if (page_.empty()) return Hide();
    SubtitleCanvas& canvas = Show(display_.width, display_.height, timeout_ * kTicksPerSecond);
    for (const auto& [id, place] : page_) {
        const auto region = regions_.find(id);
        if (region == regions_.end()) continue;
        const DVBBitmap& bitmap = region->second.bitmap;
        CLUT& clut = cluts_.try_emplace(region->second.clutID, CLUT::MakeDefault()).first->second;
        const std::span<const Color> colors = clut.GetColors(bitmap.depth);
        const int left = display_.windowX + place.x, top = display_.windowY + place.y;
        for (int y = 0; y < bitmap.height; ++y) {
            const uint8_t* row = bitmap.pixels.data() + y * bitmap.width;
            for (int x = 0, end = 0; x < bitmap.width; x = end) {
                while (end < bitmap.width && row[end] == row[x]) ++end;
                canvas.PutRun(left + x, top + y, end - x, colors[row[x]]);
            }
        }
    }
}

}  // namespace av
