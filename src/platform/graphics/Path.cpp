#include "platform/graphics/Path.h"

#include "platform/graphics/Internals.h"

#include <QtMath>

namespace platform {

Path::Path() : outline_(std::make_unique<Outline>()) {
    outline_->path.setFillRule(Qt::WindingFill);
}
Path::~Path() = default;
Path::Path(Path&&) noexcept = default;

Path& Path::MoveTo(Point point) {
    outline_->path.moveTo(ToQt(point));
    outline_->hasStart = true;
    return *this;
}

Path& Path::LineTo(Point point) {
    outline_->path.lineTo(ToQt(point));
    return *this;
}

Path& Path::CurveTo(Point control1, Point control2, Point end) {
    outline_->path.cubicTo(ToQt(control1), ToQt(control2), ToQt(end));
    return *this;
}

Path& Path::AddArc(Point center, double radius, double startAngle, double sweep) {
    const QRectF circle(center.x - radius, center.y - radius, 2 * radius, 2 * radius);
    const double start = -qRadiansToDegrees(startAngle);  // Qt's angles run counter-clockwise
    if (outline_->path.isEmpty() && !outline_->hasStart) outline_->path.arcMoveTo(circle, start);
    outline_->path.arcTo(circle, start, -qRadiansToDegrees(sweep));
    return *this;
}

Path& Path::AddRect(const Rect& rect) {
    outline_->path.addRect(ToQt(rect));
    return *this;
}

Path& Path::AddRoundedRect(const Rect& rect, double radius) {
    const double fitting = std::min({radius, rect.width / 2, rect.height / 2});
    outline_->path.addRoundedRect(ToQt(rect), fitting, fitting);
    return *this;
}

Path& Path::AddEllipse(const Rect& rect) {
    outline_->path.addEllipse(ToQt(rect));
    return *this;
}

Path& Path::Close() {
    outline_->path.closeSubpath();
    return *this;
}

}  // namespace platform
