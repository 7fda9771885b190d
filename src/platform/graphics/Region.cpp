#include "platform/graphics/Region.h"

#include "platform/graphics/QtGraphics.h"

#include <cmath>

namespace platform {

struct Region::Shape {
    QRegion region;
};

struct RegionAccess {
    static QRegion Get(const Region& region) { return region.shape_ ? region.shape_->region : QRegion(); }
    static Region Make(const QRegion& shape) {
        Region region;
        if (!shape.isEmpty()) region.shape_ = std::make_shared<Region::Shape>(Region::Shape{shape});
        return region;
    }
};

namespace {

/// Sums of Qt's whole coordinates must not overflow.
constexpr double kMaxCoordinate = 1 << 29;

QRect Covering(const Rect& rect) {
    constexpr Rect kPlane{-kMaxCoordinate, -kMaxCoordinate, 2 * kMaxCoordinate, 2 * kMaxCoordinate};
    return ToQt(rect.Intersected(kPlane)).toAlignedRect();
}

QRegion Grown(const QRegion& region, int dx, int dy) {
    QRegion result;
    for (const QRect& rect : region) result += rect.adjusted(-dx, -dy, dx, dy);
    return result;
}

}  // namespace

QRegion ToQt(const Region& region) {
    return RegionAccess::Get(region);
}
Region FromQt(const QRegion& region) {
    return RegionAccess::Make(region);
}

Region::Region(const Rect& rect) : Region(FromQt(QRegion(Covering(rect)))) {}

Region Region::FromBitmap(std::span<const uint8_t> bits, int width, int height, int rowBytes) {
    if (width <= 0 || height <= 0 || rowBytes < (width + 7) / 8 ||
        bits.size() / size_t(rowBytes) < size_t(height))
        return {};
    QRegion result;
    for (int y = 0; y < height; ++y) {
        const auto row = bits.subspan(size_t(y) * size_t(rowBytes));
        const auto isSet = [&](int x) { return x < width && (row[size_t(x / 8)] & 0x80 >> x % 8); };
        for (int x = 0; x < width; ++x) {
            const int start = x;
            while (isSet(x)) ++x;
            if (x > start) result += QRect(start, y, x - start, 1);
        }
    }
    return FromQt(result);
}

bool Region::operator==(const Region& other) const {
    return ToQt(*this).xored(ToQt(other)).isEmpty();
}
bool Region::IsEmpty() const {
    return !shape_;
}
bool Region::Contains(Point point) const {
    return GetBounds().Contains(point) &&
           shape_->region.contains(QPoint(int(std::floor(point.x)), int(std::floor(point.y))));
}
Rect Region::GetBounds() const {
    return FromQt(QRectF(ToQt(*this).boundingRect()));
}

std::vector<Rect> Region::GetRects() const {
    std::vector<Rect> rects;
    for (const QRect& rect : ToQt(*this)) rects.push_back(FromQt(QRectF(rect)));
    return rects;
}

Region Region::United(const Region& other) const {
    return FromQt(ToQt(*this) + ToQt(other));
}
Region Region::Intersected(const Region& other) const {
    return FromQt(ToQt(*this) & ToQt(other));
}
Region Region::Subtracted(const Region& other) const {
    return FromQt(ToQt(*this) - ToQt(other));
}
Region Region::Offset(double dx, double dy) const {
    return FromQt(ToQt(*this).translated(int(std::lround(dx)), int(std::lround(dy))));
}

Region Region::Inset(int dx, int dy) const {
    const QRegion grown = Grown(ToQt(*this), std::max(-dx, 0), std::max(-dy, 0));
    // Shrinking is growing what lies outside.
    const QRegion outside = QRegion(grown.boundingRect().adjusted(-1, -1, 1, 1)) - grown;
    return FromQt(grown - Grown(outside, std::max(dx, 0), std::max(dy, 0)));
}

}  // namespace platform
