// Our geometry, fonts and canvas as Qt sees them; for sources in platform/ only.
#pragma once

#include "platform/graphics/Canvas.h"

#include <QColor>
#include <QFont>
#include <QRectF>
#include <QRegion>

class QPainter;

namespace platform {

inline QPointF ToQt(Point point) {
    return QPointF(point.x, point.y);
}
inline QSizeF ToQt(Size size) {
    return QSizeF(size.width, size.height);
}
inline QRectF ToQt(const Rect& rect) {
    return QRectF(rect.x, rect.y, rect.width, rect.height);
}
inline QColor ToQt(Color color) {
    return QColor(color.red, color.green, color.blue, color.alpha);
}
QRegion ToQt(const Region& region);
QFont ToQt(const Font& font);

inline Point FromQt(const QPointF& point) {
    return {point.x(), point.y()};
}
inline Size FromQt(const QSizeF& size) {
    return {size.width(), size.height()};
}
inline Rect FromQt(const QRectF& rect) {
    return {rect.x(), rect.y(), rect.width(), rect.height()};
}
inline Color FromQt(const QColor& color) {
    return {uint8_t(color.red()), uint8_t(color.green()), uint8_t(color.blue()), uint8_t(color.alpha())};
}
Region FromQt(const QRegion& region);

/// `Canvas canvas(NativePainter{painter})` draws with an active painter, which must outlive the canvas.
struct NativePainter {
    QPainter& painter;
};

}  // namespace platform
