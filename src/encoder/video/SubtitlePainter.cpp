#include "encoder/video/SubtitlePainter.h"

#include <algorithm>
#include <cmath>

namespace {

/// Where a line of pixels goes that a cut would leave outside: as little inwards as possible.
int MoveInside(int position, int length, int start, int end) {
    return std::max(start, std::min(position, end - length));
}

/// The visible strips of a subtitle's picture, with more than the gap between them.
std::vector<SubtitlePicture> SplitAtGaps(const SubtitlePicture& part, int gap) {
    struct Strip {
        int left, top, right, bottom;
    };
    std::vector<Strip> strips;
    const platform::Image& image = part.image;
    for (int y = 0; y < image.GetHeight(); ++y) {
        const auto isVisible = [&](int x) { return !image.HasAlpha() || image.GetRow(y)[x * 4 + 3] > 0; };
        int left = 0, right = image.GetWidth();
        while (left < right && !isVisible(left)) ++left;
        while (left < right && !isVisible(right - 1)) --right;
        if (left == right) continue;
        if (strips.empty() || y > strips.back().bottom + gap) strips.push_back({left, y, right, y});
        Strip& strip = strips.back();
        strip = {std::min(strip.left, left), strip.top, std::max(strip.right, right), y + 1};
    }
    std::vector<SubtitlePicture> pictures;
    for (const auto& [left, top, right, bottom] : strips)
        pictures.push_back(
            {part.x + left, part.y + top, image.Cropped(left, top, right - left, bottom - top)});
    return pictures;
}

bool AreSideBySide(const SubtitlePicture& one, const SubtitlePicture& other) {
    return one.x + one.image.GetWidth() <= other.x || other.x + other.image.GetWidth() <= one.x;
}

/// Lines that lie together move by one distance, so that they don't end up on each other. A sign and a line
/// beside it move alone, so that neither jumps when the other appears, and so do lines that have too little
/// room, so that none is lost.
void MoveLinesInside(std::vector<SubtitlePicture>& parts, int top, int bottom, int gap) {
    std::ranges::stable_sort(parts, {}, &SubtitlePicture::y);
    for (auto first = parts.begin(); first != parts.end();) {
        auto next = first;
        int end = first->y;
        bool areLines = false;
        for (; next != parts.end() && next->y <= end + gap; ++next) {
            end = std::max(end, next->y + next->image.GetHeight());
            areLines |= next != first && !AreSideBySide(*std::prev(next), *next);
        }
        const int height = end - first->y, distance = MoveInside(first->y, height, top, bottom) - first->y;
        const bool moveTogether = areLines && height <= bottom - top;
        for (; first != next; ++first)
            first->y = moveTogether ? first->y + distance
                                    : MoveInside(first->y, first->image.GetHeight(), top, bottom);
    }
}

void Blend(uint8_t* row, const uint8_t* color, const uint8_t* alpha, int count) {
    for (int i = 0; i < count; ++i) row[i] = uint8_t(color[i] + (row[i] * (255 - alpha[i]) + 127) / 255);
}

}  // namespace

void SubtitlePainter::Paint(const std::shared_ptr<const SubtitleContent>& subtitle, AVFrame& picture,
                            const PictureShape& shape, int sourceWidth, int sourceHeight, int left, int top) {
    if (drawn_ != subtitle) {
        drawn_ = subtitle;
        layers_.clear();
        const double scaleX = double(shape.width) / shape.cropWidth,
                     scaleY = double(shape.height) / shape.cropHeight;
        const int wholeWidth = int(std::lround(sourceWidth * scaleX));
        const int wholeHeight = int(std::lround(sourceHeight * scaleY));
        const int wholeLeft = left - int(std::lround(shape.left * scaleX));
        const int wholeTop = top - int(std::lround(shape.top * scaleY));
        const int gap = wholeHeight / 10;  // more than between the lines of a text
        std::vector<SubtitlePicture> parts;
        for (SubtitlePicture& part : drawn_->Draw(wholeWidth, wholeHeight)) {
            part.x += wholeLeft;
            part.y += wholeTop;
            const bool fits = part.image.GetWidth() <= shape.width && part.image.GetHeight() <= shape.height;
            if (fits)
                parts.push_back(std::move(part));
            else
                std::ranges::move(SplitAtGaps(part, gap), std::back_inserter(parts));
        }
        MoveLinesInside(parts, top, top + shape.height, gap);
        for (const SubtitlePicture& part : parts) {
            const int x = MoveInside(part.x, part.image.GetWidth(), left, left + shape.width);
            layers_.push_back(MakeLayer(part, x, part.y, picture.colorspace == AVCOL_SPC_BT709));
        }
    }
    for (const Layer& layer : layers_) {
        const int width = std::min(layer.width, picture.width - layer.left);
        const int height = std::min(layer.height, picture.height - layer.top);
        for (int y = 0; y < height; ++y) {
            const size_t at = size_t(y) * layer.width;
            Blend(picture.data[0] + ptrdiff_t(layer.top + y) * picture.linesize[0] + layer.left,
                  &layer.luma[at], &layer.lumaAlpha[at], width);
        }
        for (int plane : {1, 2}) {
            for (int y = 0; y < height / 2; ++y) {
                const size_t at = size_t(y) * layer.width / 2;
                Blend(picture.data[plane] + ptrdiff_t(layer.top / 2 + y) * picture.linesize[plane] +
                          layer.left / 2,
                      &layer.chroma[plane - 1][at], &layer.chromaAlpha[at], width / 2);
            }
        }
    }
}

SubtitlePainter::Layer SubtitlePainter::MakeLayer(const SubtitlePicture& part, int left, int top,
                                                  bool isHD) const {
    const platform::Image& image = part.image;
    Layer layer;
    layer.left = left & ~1;
    layer.top = top & ~1;
    const int insetX = left - layer.left, insetY = top - layer.top;
    layer.width = (insetX + image.GetWidth() + 1) & ~1;
    layer.height = (insetY + image.GetHeight() + 1) & ~1;

    const size_t pixels = size_t(layer.width) * layer.height;
    layer.luma.resize(pixels);
    layer.lumaAlpha.resize(pixels);
    for (auto* plane : {&layer.chroma[0], &layer.chroma[1], &layer.chromaAlpha}) plane->resize(pixels / 4);

    const float red = isHD ? 0.2126f : 0.299f, blue = isHD ? 0.0722f : 0.114f, green = 1 - red - blue;
    std::vector<float> sums(size_t(layer.width) / 2 * 3);  // of the blue and red differences and of the alpha
    for (int y = 0; y < layer.height; ++y) {
        if (y % 2 == 0) std::ranges::fill(sums, 0.f);
        const int imageY = y - insetY;
        for (int x = 0; x < image.GetWidth() && imageY >= 0 && imageY < image.GetHeight(); ++x) {
            const uint8_t* pixel = image.GetRow(imageY) + x * 4;
            const float alpha = image.HasAlpha() ? pixel[3] : 255;
            const float bright = red * pixel[2] + green * pixel[1] + blue * pixel[0];
            const size_t at = size_t(y) * layer.width + x + insetX;
            layer.luma[at] = uint8_t((16 * alpha + 219 * bright) / 255 + 0.5f);
            layer.lumaAlpha[at] = uint8_t(alpha);
            float* sum = &sums[size_t(x + insetX) / 2 * 3];
            sum[0] += (pixel[0] - bright) / (2 - 2 * blue);
            sum[1] += (pixel[2] - bright) / (2 - 2 * red);
            sum[2] += alpha;
        }
        if (y % 2 == 0) continue;
        for (int x = 0; x < layer.width / 2; ++x) {
            const size_t at = size_t(y / 2) * (layer.width / 2) + x;
            const float* sum = &sums[size_t(x) * 3];
            for (int plane : {0, 1}) {
                const float value = (128 * sum[2] + 224 * sum[plane]) / (4 * 255);
                layer.chroma[plane][at] = uint8_t(std::clamp(value + 0.5f, 0.f, 255.f));
            }
            layer.chromaAlpha[at] = uint8_t(sum[2] / 4);
        }
    }
    return layer;
}
