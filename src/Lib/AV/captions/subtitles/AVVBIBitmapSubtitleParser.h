// What the parsers of bitmap subtitles share: a canvas of the display's size, onto which they paint runs.
#pragma once

#include "Lib/AV/captions/subtitles/AVVBISubtitleParser.h"
#include "core/MediaTime.h"
#include "platform/graphics/Image.h"

#include <vector>

namespace av {

enum class ColorMatrix { kBT601, kBT709 };
/// From video range.
platform::Color ColorFromYCrCb(int y, int cr, int cb, uint8_t alpha,
                               ColorMatrix matrix = ColorMatrix::kBT601);

class SubtitleCanvas {
public:
    static constexpr int kMaxSize = 4096;

    int GetWidth() const { return width_; }
    int GetHeight() const { return height_; }
    /// Leaves it transparent; neither side above kMaxSize.
    void Clear(int width, int height);
    /// To the right from that pixel; what lies outside is left out.
    void PutRun(int x, int y, int length, platform::Color color);
    bool Draw(platform::Canvas& canvas, const platform::Rect& video) const;

private:
    int width_ = 0, height_ = 0;
    std::vector<std::vector<uint32_t>> rows_;  // premultiplied; one that nothing was painted on is empty
    platform::Rect visible_;
};

class AVVBIBitmapSubtitleParser : public AVVBISubtitleParser {
public:
    int64_t GetDuration() const override { return duration_; }
    platform::Size GetSize() const override;
    bool Draw(platform::Canvas& canvas, const platform::Rect& video) const override {
        return duration_ > 0 && canvas_.Draw(canvas, video);
    }

protected:
    /// For subtitles that stay until the next one.
    static constexpr int64_t kOpenEndedDuration = 10 * kTicksPerSecond;

    /// Answers the empty canvas.
    SubtitleCanvas& Show(int width, int height, int64_t duration);
    void Hide() { duration_ = 0; }

private:
    SubtitleCanvas canvas_;
    int64_t duration_ = 0;
};

}  // namespace av
