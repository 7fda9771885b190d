/*
 * Holds the picture that bitmap subtitle parsers paint. A parser calls Show for a cleared canvas
 * of the video's size and fills it with PutRun, using colors from ColorFromYCrCb. Draw then scales
 * the part that has visible pixels onto the video. Rows get memory only when something visible is
 * put in them, which keeps a mostly empty picture small.
 */
#include "Lib/AV/captions/subtitles/AVVBIBitmapSubtitleParser.h"

#include "movies/subtitles/PictureSubtitles.h"
#include "platform/graphics/Canvas.h"

#include <bit>
#include <cstring>

namespace av {

using platform::Color;
using platform::Rect;

Color ColorFromYCrCb(int y, int cr, int cb, uint8_t alpha, ColorMatrix matrix) {
    struct Factors {
        int redCr, greenCr, greenCb, blueCb;  // 16.16
    };
    const Factors factors = matrix == ColorMatrix::kBT601 ? Factors{104597, 53279, 25675, 132201}
                                                          : Factors{117489, 34925, 13975, 138438};
    // Expands luma from 16–235 to 0–255, where 0x8000 is a half for rounding. Without chroma, 235
    // gives 255 and 16 gives 0; the clamp catches what lies outside.
    const auto add = [luma = 76309 * (y - 16) + 0x8000](int chroma) {
        return uint8_t(std::clamp((luma + chroma) >> 16, 0, 255));
    };
    cr -= 128;
    cb -= 128;
    return {add(factors.redCr * cr), add(-factors.greenCr * cr - factors.greenCb * cb),
            add(factors.blueCb * cb), alpha};
}

void SubtitleCanvas::Clear(int width, int height) {
    width_ = std::clamp(width, 0, kMaxSize);
    height_ = std::clamp(height, 0, kMaxSize);
    rows_.assign(size_t(height_), {});
    visible_ = {};
}

void SubtitleCanvas::PutRun(int x, int y, int length, Color color) {
    // A run is cut at the right edge, but one that starts left of the canvas is dropped whole.
    length = std::min(length, width_ - x);
    if (x < 0 || y < 0 || y >= height_ || length <= 0) return;
    std::vector<uint32_t>& row = rows_[size_t(y)];
    // A row without memory is transparent already. In a row that has some, transparent pixels are
    // written, since they may replace earlier ones.
    if (color.alpha == 0 && row.empty()) return;
    row.resize(size_t(width_));
    // Colors are stored multiplied by alpha: 200 at alpha 128 becomes 100.
    const auto multiply = [&](uint8_t value) { return uint8_t((value * color.alpha + 127) / 255); };
    const uint8_t pixel[] = {multiply(color.blue), multiply(color.green), multiply(color.red), color.alpha};
    std::fill_n(row.begin() + x, length, std::bit_cast<uint32_t>(pixel));
    // This box only grows until Clear, even if its pixels are overwritten with transparent ones.
    if (color.alpha > 0) visible_ = visible_.United({double(x), double(y), double(length), 1});
}

bool SubtitleCanvas::Draw(platform::Canvas& canvas, const Rect& video) const {
    if (visible_.IsEmpty()) return false;
    const auto left = size_t(visible_.x), top = size_t(visible_.y);
    const auto rowBytes = size_t(visible_.width) * 4, height = size_t(visible_.height);
    // The buffer starts zeroed, so rows that are skipped below stay transparent.
    std::shared_ptr<uint8_t[]> pixels = std::make_unique<uint8_t[]>(rowBytes * height);
    for (size_t y = 0; y < height; ++y)
        if (const auto& row = rows_[top + y]; !row.empty())
            std::memcpy(&pixels[y * rowBytes], &row[left], rowBytes);
    const platform::Image image(std::move(pixels), platform::PixelLayout::BGRA, int(visible_.width),
                                int(height), int(rowBytes));
    // The visible edges are passed along because the horizontal fit depends on them as well as on
    // the two sizes.
    const auto [x, scaleX, scaleY] =
        FitSubtitleCanvas(width_, height_, visible_.x, visible_.GetRight(), video.width, video.height);
    canvas.DrawImage(image, {video.x + x + visible_.x * scaleX, video.y + visible_.y * scaleY,
                             visible_.width * scaleX, visible_.height * scaleY});
    return true;
}

platform::Size AVVBIBitmapSubtitleParser::GetSize() const {
    if (duration_ == 0) return {};
    return {double(canvas_.GetWidth()), double(canvas_.GetHeight())};
}

SubtitleCanvas& AVVBIBitmapSubtitleParser::Show(int width, int height, int64_t duration) {
    duration_ = duration;
    // The former picture is gone from here on, even if the caller paints nothing.
    canvas_.Clear(width, height);
    return canvas_;
}

}  // namespace av
