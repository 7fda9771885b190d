#include "import/atoms/PictureSize.h"

#include <algorithm>
#include <cmath>

namespace {

int MakeEven(double size) {
    return int(std::lround(size)) / 2 * 2;
}

}  // namespace

Fraction NearestFraction(double value, int largestNumerator, int largestDenominator) {
    if (std::abs(value) <= largestNumerator && value == std::round(value)) return {int(value), 1, true};
    Fraction nearest;
    double error = 1 - value;
    for (int denominator = 1; denominator <= std::abs(largestDenominator); ++denominator) {
        const double numerator = std::round(value * denominator);
        if (numerator > largestNumerator) break;
        const double nextError = numerator / denominator - value;
        if (!(std::abs(nextError) < std::abs(error))) continue;
        nearest = {int(numerator), denominator, nextError == 0};
        error = nextError;
        if (nearest.isExact) break;
    }
    return nearest;
}

FittedSize FitPictureSize(const BasicVideoInfo& video, double shape, int largestWidth, int largestHeight) {
    double width = video.width, height = video.height;
    double ratio = width / height / video.pixelRatio;
    if (shape > 0) {
        const double ownShape = height / width * video.pixelRatio;
        if (shape > ownShape) width = MakeEven(height / shape * video.pixelRatio);
        if (shape < ownShape) height = MakeEven(width * shape / video.pixelRatio);
        ratio = 1 / shape;
    }
    double fitted = std::round(height * ratio);
    if (fitted > width) {
        height = std::round(width / ratio);
        fitted = width;
    }
    if (largestWidth != 0 && fitted > largestWidth) {
        height = std::round(largestWidth / ratio);
        fitted = largestWidth;
    }
    if (largestHeight != 0 && height > largestHeight) {
        fitted = std::round(largestHeight * ratio);
        height = largestHeight;
    }
    return {std::max(MakeEven(fitted), 2), std::max(MakeEven(height), 2), ratio};
}
