#include "Lib/AV/captions/subtitles/AVVBIBDSubtitleParser.h"

namespace av {

enum SegmentType : uint8_t { kPalette = 0x14, kObject = 0x15, kComposition = 0x16, kEnd = 0x80 };

std::array<platform::Color, 256> AVVBIBDSubtitleParser::MakeClearPalette() {
    std::array<platform::Color, 256> palette;
    palette.fill(platform::kTransparent);
    return palette;
}

bool AVVBIBDSubtitleParser::Parse(std::span<const uint8_t> unit) {
    for (ByteReader in(unit); in.GetLeft() > 0;) {
        const uint8_t type = in.U8();
        const ByteReader segment = in.Take(in.BE16());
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
    in.Skip(2);  // palette_id, version
    while (in.GetLeft() >= 5) {
        const std::span<const uint8_t> entry = in.Bytes(5);
        palette_[entry[0]] = ColorFromYCrCb(entry[1], entry[2], entry[3], entry[4], matrix);
    }
}

void AVVBIBDSubtitleParser::ReadObject(ByteReader in) {
    in.Skip(3);  // object_id, version
    if (const bool isFirstFragment = in.U8() & 0x80; isFirstFragment) {
        const size_t size = in.BE24();  // counts width and height
        width_ = in.BE16();
        height_ = in.BE16();
        const bool isUsable = in.IsGood() && size >= 4 && width_ <= videoWidth_ && height_ <= videoHeight_;
        runsSize_ = isUsable ? size - 4 : 0;
        runs_.clear();
    }
    const std::span<const uint8_t> fragment = in.Bytes(std::min(in.GetLeft(), runsSize_ - runs_.size()));
    runs_.insert(runs_.end(), fragment.begin(), fragment.end());
}

void AVVBIBDSubtitleParser::ReadComposition(ByteReader in) {
    const int width = in.BE16(), height = in.BE16();
    if (std::min(width, height) > 0 && std::max(width, height) <= SubtitleCanvas::kMaxSize) {
        videoWidth_ = width;
        videoHeight_ = height;
    }
    in.Skip(6);  // frame rate, composition number and state, palette update flag and id
    hasObject_ = in.U8() > 0;
    in.Skip(4);  // object_id, window_id, flags
    x_ = in.BE16();
    y_ = in.BE16();
    if (x_ > videoWidth_ || y_ > videoHeight_) x_ = y_ = 0;
}

void AVVBIBDSubtitleParser::Compose() {
    if (!hasObject_) return Hide();
    SubtitleCanvas& canvas = Show(videoWidth_, videoHeight_, kOpenEndedDuration);
    ByteReader in(runs_);
    for (int x = 0, y = 0; y < height_ && in.GetLeft() > 0;) {
        uint8_t color = in.U8();
        int length = 1;
        if (color == 0) {
            const uint8_t flags = in.U8();
            length = flags & 0x40 ? (flags & 0x3F) << 8 | in.U8() : flags & 0x3F;
            if (flags & 0x80) color = in.U8();
        }
        const int inside = std::min(length, width_ - x);
        canvas.PutRun(x_ + x, y_ + y, inside, palette_[color]);
        x += inside;
        if (length == 0) x = 0, ++y;
    }
}

}  // namespace av
