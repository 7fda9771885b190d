#include "encoder/video/PictureShape.h"

#include <algorithm>
#include <cmath>

namespace {

int NearestEven(double value) {
    return std::max(2, int(std::lround(value / 2)) * 2);
}

}  // namespace

PictureShape FitPicture(const KavelParams& params, int sourceWidth, int sourceHeight, double pixelRatio) {
    PictureShape shape{.cropWidth = sourceWidth, .cropHeight = sourceHeight};
    if (sourceWidth <= 0 || sourceHeight <= 0) return shape;
    if (params.sourceAspect > 0) pixelRatio = params.sourceAspect * sourceWidth / sourceHeight;
    if (!(pixelRatio > 0)) pixelRatio = 1;

    // The same rounding as the item's preview picture, so that both show the same part.
    const double aspect = sourceHeight * pixelRatio / sourceWidth;
    const double target = params.aspectRatio;
    if (target > 0 && aspect < target) {
        shape.cropWidth =
            std::clamp(int(std::lround(sourceHeight / target * pixelRatio)) & ~1, 2, sourceWidth);
        shape.left = (sourceWidth - shape.cropWidth) / 2 & ~1;
    } else if (target > 0 && aspect > target) {
        shape.cropHeight =
            std::clamp(int(std::lround(sourceWidth * target / pixelRatio)) & ~1, 2, sourceHeight);
        shape.top = (sourceHeight - shape.cropHeight) / 2 & ~1;
    }

    // The number of lines is kept: only the width follows the shape of the pixels.
    const double width = shape.cropWidth / pixelRatio, height = shape.cropHeight;
    double boxWidth = params.width, boxHeight = params.height;
    if (height > width) std::swap(boxWidth, boxHeight);
    double scale = 1;
    if (boxWidth > 0 && boxHeight > 0) scale = std::min({1.0, boxWidth / width, boxHeight / height});
    shape.width = NearestEven(width * scale);
    shape.height = NearestEven(height * scale);
    if (scale < 1) return shape;

    // Scaled by a single pixel, letters would be blurred. An odd line or column is left out instead.
    if (shape.cropHeight > 2) shape.height = shape.cropHeight &= ~1;
    if (shape.cropWidth > 2 && std::lround(width) == shape.cropWidth) shape.width = shape.cropWidth &= ~1;
    return shape;
}
