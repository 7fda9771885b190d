/*
 * Draws with a QPainter into a bitmap of its own, into the caller's memory or through a painter it
 * is given. The painter holds transformation, clip and opacity; a stack beside it holds masks and
 * shadow, and Save and Restore move both together. Filling, stroking, pictures and text pass
 * through Implementation::Paint. That draws directly while there is neither mask nor shadow, and
 * otherwise into a transparent layer of pixels, which Compose masks and puts onto the target after
 * its shadow.
 */
#include "platform/graphics/Canvas.h"

#include "platform/graphics/Internals.h"
#include "platform/graphics/QtImage.h"

#include <QGuiApplication>
#include <QPainter>
#include <QtMath>
#include <cmath>
#include <optional>

namespace platform {
namespace {

constexpr auto kSmooth =
    QPainter::Antialiasing | QPainter::SmoothPixmapTransform | QPainter::TextAntialiasing;

// At least one pixel each way, since an empty QImage can't be painted on. It is filled because a
// new one has undefined content. With a density, painters on it count in points.
QImage TransparentImage(QSize pixels, double density = 1) {
    QImage image(pixels.expandedTo({1, 1}), QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    image.setDevicePixelRatio(density);
    return image;
}

QBrush ToQt(const Gradient& gradient) {
    QLinearGradient result(ToQt(gradient.start), ToQt(gradient.end));
    for (const Gradient::Stop& stop : gradient.stops) result.setColorAt(stop.position, ToQt(stop.color));
    return result;
}

/// Replaces each of `count` values, `step` apart, by the mean of those within the radius.
void BoxBlur(uint8_t* values, int count, ptrdiff_t step, int radius, std::vector<int>& sums) {
    // sums[i] is the total of the first i values. Each mean is then one subtraction whatever the
    // radius, and the values can be overwritten on the way, as they aren't read again.
    sums.assign(size_t(count) + 1, 0);
    for (int i = 0; i < count; ++i) sums[size_t(i) + 1] = sums[size_t(i)] + values[i * step];
    for (int i = 0; i < count; ++i) {
        // The window is cut off at the ends but still divided by its full width, so what lies
        // outside counts as zero. With radius 1, the values 0 0 90 0 0 become 0 30 30 30 0.
        const int sum = sums[size_t(std::min(i + radius + 1, count))] - sums[size_t(std::max(i - radius, 0))];
        values[i * step] = uint8_t((sum + radius) / (2 * radius + 1));
    }
}

/// The layer's shape in the color, spread by that many pixels. Three box filters are close to a Gaussian.
QImage ShadowOf(const QImage& layer, int spread, Color color) {
    QImage alpha = layer.convertToFormat(QImage::Format_Alpha8);
    std::vector<int> sums;
    // The radii add up to the spread, so nothing gets farther than the margin of the layer: 10
    // gives 3, 3 and 4. A radius of 0, as for small spreads, is skipped.
    for (const int radius : {spread / 3, (spread + 1) / 3, (spread + 2) / 3}) {
        for (int y = 0; radius > 0 && y < alpha.height(); ++y)
            BoxBlur(alpha.scanLine(y), alpha.width(), 1, radius, sums);
        // Down the columns the step is the length of a row in bytes, which can be more than the
        // width.
        for (int x = 0; radius > 0 && x < alpha.width(); ++x)
            BoxBlur(alpha.bits() + x, alpha.height(), alpha.bytesPerLine(), radius, sums);
    }
    QImage shadow = alpha.convertToFormat(QImage::Format_ARGB32_Premultiplied);
    QPainter painter(&shadow);
    // Keeps the blurred alpha and replaces the color, so the shadow also takes on the color's own
    // transparency.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(shadow.rect(), ToQt(color));
    painter.end();
    return shadow;
}

/// The rectangle with its edges on the nearest pixels, so that neighbours meet without a seam.
QRect SnapToPixels(const QRectF& rect) {
    // Clamped so that the conversion to int can't overflow. The bit over a half lets values that
    // fell just short of it by rounding still go up: 10.4995 becomes 11.
    const auto snap = [](double value) { return int(std::floor(std::clamp(value, -1e8, 1e8) + 0.501)); };
    // These corners are the first and the last pixel inside, hence the -1: edges at 0 and 10.4
    // give the pixels 0 to 9.
    return QRect(QPoint(snap(rect.left()), snap(rect.top())),
                 QPoint(snap(rect.right()) - 1, snap(rect.bottom()) - 1));
}

void PaintImage(QPainter& painter, const Image& image, QRectF target) {
    const QTransform toPixels = painter.deviceTransform();
    // Turned or sheared edges can't lie along pixels, so such a picture is drawn smoothly where it
    // is.
    if (toPixels.isRotating()) return painter.drawImage(target, ShareAsQImage(image));
    const QRect pixels = SnapToPixels(toPixels.mapRect(target));
    if (pixels.isEmpty()) return;
    // Back into the painter's coordinates, since its transformation is applied again while
    // drawing.
    target = toPixels.inverted().mapRect(QRectF(pixels));
    // At fractional densities a picture's place can be a pixel off its size: better lose a row than blur all.
    const bool isNaturalSize = std::abs(pixels.width() - image.GetWidth()) <= 1 &&
                               std::abs(pixels.height() - image.GetHeight()) <= 1;
    painter.setRenderHint(QPainter::SmoothPixmapTransform, !isNaturalSize);
    // The edges are on whole pixels by now, so there is nothing to smooth.
    painter.setRenderHint(QPainter::Antialiasing, false);
    // Qt's painter samples; much smaller pictures need every pixel of the source.
    const bool shrinks = pixels.width() * 2 <= image.GetWidth() || pixels.height() * 2 <= image.GetHeight();
    // From half the size down in either direction: a picture 400 pixels wide is scaled first for
    // 200, but for 201 only if its height asks for it.
    const Image scaled = shrinks ? image.Scaled(pixels.width(), pixels.height()) : image;
    painter.drawImage(target, ShareAsQImage(scaled));
    // Both hints were changed above, and the painter may be the canvas's own, so what follows
    // needs them back.
    painter.setRenderHints(kSmooth);
}

/// Hardly to be told from a black outline. Of HTML's colors that are black, navy and maroon.
bool IsDark(const QColor& color) {
    // Green counts twice because it looks brighter: HTML's green of 128 gives 256 and isn't dark,
    // navy gives 128 and is.
    return color.red() + 2 * color.green() + color.blue() < 250;
}

void PaintOutline(QPainter& painter, const QTextLayout& paragraph, QPointF place, double width,
                  std::optional<Color> wanted) {
    // A copy, so that the layout keeps its own formats for the letters, which are drawn
    // afterwards.
    QList<QTextLayout::FormatRange> outlined = paragraph.formats();
    for (QTextLayout::FormatRange& range : outlined) {
        const QColor color = wanted                                      ? ToQt(*wanted)
                             : IsDark(range.format.foreground().color()) ? QColor(Qt::white)
                                                                         : QColor(Qt::black);
        range.format.setForeground(color);
        range.format.setBackground(Qt::transparent);  // without one Qt leaves out what touches another range
        // The pen is centered on the edge of the letters, so half of it falls inside: an outline
        // of 2 takes a pen of 4. The letters then cover the inner half.
        range.format.setTextOutline(QPen(color, 2 * width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    }
    paragraph.draw(&painter, place, outlined);
}

}  // namespace

double GetScreenDensity() {
    const auto* application = qobject_cast<QGuiApplication*>(QCoreApplication::instance());
    // Without an application, or with one that has no windows, the cast gives null.
    return application ? application->devicePixelRatio() : 1;
}

struct Canvas::Implementation {
    struct Mask {
        Image image;
        QRectF rect;
        // The transformation when the mask was set. Later ones move what is drawn, but not the
        // mask.
        QTransform toPixels;
    };
    /// The part of the state that Qt's painter lacks.
    struct Effects {
        std::vector<Mask> masks;
        std::optional<Shadow> shadow;
    };

    // Declared before its painter and so destroyed after it, as a painter must not outlive what it
    // paints on.
    QImage bitmap;
    // False for the caller's memory and for a native painter, where CopyImage and TakeImage have
    // nothing to give.
    bool ownsPixels = false;
    QPainter bitmapPainter;
    // Either bitmapPainter or the caller's painter, which is never ended here.
    QPainter& painter;
    // Never empty, as Restore leaves the first entry alone, so back() can be used anywhere.
    std::vector<Effects> effects{1};  // the last one holds

    Implementation(QImage target, bool owns)
        : bitmap(std::move(target)), ownsPixels(owns), painter(bitmapPainter) {
        painter.begin(&bitmap);
        painter.setRenderHints(kSmooth);
    }
    explicit Implementation(QPainter& native) : painter(native) { painter.setRenderHints(kSmooth); }

    // After TakeImage the painter is no longer active and has no device to ask.
    double GetDensity() const { return painter.isActive() ? painter.device()->devicePixelRatio() : 1; }

    /// Has `paint` draw something within the bounds: directly, or into a layer that is then masked and
    /// shadowed.
    template <class Function>
    void Paint(const QRectF& bounds, const Function& paint) {
        if (effects.back().masks.empty() && !effects.back().shadow) return paint(painter);
        const QRect area = GetLayerArea(bounds);
        if (area.isEmpty()) return;
        // With density 1, because the area is counted in pixels already.
        QImage layer = TransparentImage(area.size());
        QPainter layerPainter(&layer);
        layerPainter.setRenderHints(kSmooth);
        // The same transformation as on the target, moved so that the corner of the area becomes
        // the origin: for an area at (200, 100), pixel (210, 105) is drawn at (10, 5).
        layerPainter.setTransform(painter.deviceTransform() *
                                  QTransform::fromTranslate(-area.x(), -area.y()));
        // The layer's painter has neither the clip nor the opacity of the canvas. Both take effect
        // once, when Compose draws the layer.
        paint(layerPainter);
        layerPainter.end();
        // Goes first, to lie under the layer. The offset is scaled by the density alone, not by
        // the transformation, and the masks cut the shadow where it falls.
        if (const auto& shadow = effects.back().shadow) {
            const QPoint offset = (ToQt(shadow->offset) * GetDensity()).toPoint();
            Compose(ShadowOf(layer, GetShadowSpread(), shadow->color), area.translated(offset));
        }
        Compose(std::move(layer), area);
    }

    void Fill(const QPainterPath& path, const QBrush& brush) {
        Paint(path.boundingRect(), [&](QPainter& target) { target.fillPath(path, brush); });
    }
    void Fill(const QRectF& rect, const QBrush& brush) {
        Paint(rect, [&](QPainter& target) { target.fillRect(rect, brush); });
    }

private:
    int GetShadowSpread() const {
        return effects.back().shadow ? int(std::lround(effects.back().shadow->blur * GetDensity())) : 0;
    }

    /// In pixels: the bounds with room for their shadow, as far as either can be seen.
    QRect GetLayerArea(const QRectF& bounds) const {
        const QTransform toPixels = painter.deviceTransform();
        // One pixel more than the blur, for smoothed edges.
        const int margin = GetShadowSpread() + 1;
        const QMarginsF margins(margin, margin, margin, margin);
        const QRectF area = toPixels.mapRect(bounds.normalized()) + margins;
        if (!painter.hasClipping()) return area.toAlignedRect();
        const QRectF visible = toPixels.mapRect(painter.clipBoundingRect()) + margins;
        const Point offset = effects.back().shadow.value_or(Shadow()).offset;
        // Something outside the clip can cast its shadow into it: with a clip from 0 to 100 and an
        // offset of 20, a shape from -10 to 0 shows its shadow at 10 to 20. So the visible part
        // moved back by the offset counts too. Limiting the area also keeps the layer of a huge
        // shape small.
        return (area & (visible | visible.translated(-ToQt(offset) * GetDensity()))).toAlignedRect();
    }

    void Compose(QImage layer, const QRect& area) {
        for (const Mask& mask : effects.back().masks) {
            QImage coverage = TransparentImage(area.size());
            QPainter maskPainter(&coverage);
            // Puts the mask where it was set, in the pixels of this layer.
            maskPainter.setTransform(mask.toPixels * QTransform::fromTranslate(-area.x(), -area.y()));
            PaintImage(maskPainter, mask.image, mask.rect);
            maskPainter.end();
            maskPainter.begin(&layer);
            // Multiplies the layer by the mask's alpha. Where the mask doesn't reach, the coverage
            // is transparent and the layer vanishes; two masks of one half leave a quarter.
            maskPainter.setCompositionMode(QPainter::CompositionMode_DestinationIn);
            maskPainter.drawImage(0, 0, coverage);
            maskPainter.end();
        }
        painter.save();
        // Cancels the current transformation, density included, so that the layer's pixels land
        // one to one. The clip stays where it was set.
        painter.setTransform(painter.deviceTransform().inverted(), true);
        painter.setRenderHints(kSmooth, false);
        painter.drawImage(area.topLeft(), layer);
        painter.restore();
    }
};

Canvas::Canvas(int width, int height) : Canvas(Size{double(width), double(height)}, 1) {}

Canvas::Canvas(Size size, double density)
    : implementation_(std::make_unique<Implementation>(
          TransparentImage({qCeil(size.width * density), qCeil(size.height * density)}, density), true)) {}

// The QImage neither copies nor frees this memory; drawing writes straight into it.
Canvas::Canvas(uint8_t* pixels, PixelLayout layout, int width, int height, int rowBytes)
    : implementation_(std::make_unique<Implementation>(
          QImage(pixels, width, height, rowBytes,
                 layout == PixelLayout::BGRA ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32),
          false)) {}

Canvas::Canvas(NativePainter native) : implementation_(std::make_unique<Implementation>(native.painter)) {}

Canvas::~Canvas() = default;

double Canvas::GetDensity() const {
    return implementation_->GetDensity();
}

void Canvas::Save() {
    implementation_->painter.save();
    implementation_->effects.push_back(implementation_->effects.back());
}

void Canvas::Restore() {
    // A Restore without its Save does nothing, so the two stacks stay equally deep.
    if (implementation_->effects.size() == 1) return;
    implementation_->effects.pop_back();
    implementation_->painter.restore();
}

void Canvas::Translate(double x, double y) {
    implementation_->painter.translate(x, y);
}
void Canvas::Scale(double x, double y) {
    implementation_->painter.scale(x, y);
}
void Canvas::Rotate(double radians) {
    implementation_->painter.rotate(qRadiansToDegrees(radians));
}
void Canvas::Clip(const Rect& rect) {
    // An empty rectangle shuts out everything until the state is restored.
    implementation_->painter.setClipRect(rect.IsEmpty() ? QRectF() : ToQt(rect), Qt::IntersectClip);
}
void Canvas::Clip(const Region& region) {
    implementation_->painter.setClipRegion(ToQt(region), Qt::IntersectClip);
}
void Canvas::Clip(const Path& path) {
    implementation_->painter.setClipPath(path.outline_->path, Qt::IntersectClip);
}

void Canvas::ClipToMask(const Image& mask, const Rect& rect) {
    // Without a mask nothing gets through. With one, the clip also keeps the layers that Paint
    // makes down to the rectangle.
    Clip(mask ? rect : Rect());
    if (mask)
        implementation_->effects.back().masks.push_back(
            {mask, ToQt(rect), implementation_->painter.deviceTransform()});
}

void Canvas::MultiplyAlpha(double alpha) {
    // Relative to what holds already: one half set twice gives a quarter. The painter saves and
    // restores it with its state.
    implementation_->painter.setOpacity(implementation_->painter.opacity() * alpha);
}
void Canvas::SetShadow(const Shadow& shadow) {
    implementation_->effects.back().shadow = shadow;
}

void Canvas::ClearRect(const Rect& rect) {
    // Brings the composition mode back at the end. This skips Paint, so masks and shadow have no
    // part in it, but the clip does.
    const CanvasStateSaver saver(*this);
    implementation_->painter.setCompositionMode(QPainter::CompositionMode_Clear);
    implementation_->painter.fillRect(ToQt(rect), Qt::black);
}

void Canvas::FillRect(const Rect& rect, Color color) {
    if (!rect.IsEmpty()) implementation_->Fill(ToQt(rect), ToQt(color));
}

void Canvas::FillRegion(const Region& region, Color color) {
    // Filled as one path, so that a shadow falls from the region as a whole and not from each of
    // its rectangles.
    QPainterPath path;
    path.addRegion(ToQt(region));
    implementation_->Fill(path, ToQt(color));
}

void Canvas::FillPath(const Path& path, Color color) {
    implementation_->Fill(path.outline_->path, ToQt(color));
}
void Canvas::FillGradient(const Path& path, const Gradient& gradient) {
    implementation_->Fill(path.outline_->path, ToQt(gradient));
}
void Canvas::StrokeRect(const Rect& rect, Color color, double width) {
    StrokePath(Path().AddRect(rect), color, width);
}

void Canvas::StrokePath(const Path& path, Color color, double width) {
    const QPainterPath& outline = path.outline_->path;
    const QPen pen(ToQt(color), width, Qt::SolidLine, Qt::FlatCap, Qt::MiterJoin);
    // A pointed corner sticks out beyond the line, at most by this much: 4 points for a width of 2
    // at Qt's default limit of 2. Smaller bounds would cut it off in a layer.
    const double reach = width * pen.miterLimit();
    implementation_->Paint(outline.boundingRect().adjusted(-reach, -reach, reach, reach),
                           [&](QPainter& painter) { painter.strokePath(outline, pen); });
}

void Canvas::DrawImage(const Image& image, const Rect& target, double opacity) {
    if (!image || target.IsEmpty()) return;
    // Set on the painter itself, so it works both for direct drawing and for a layer, and put back
    // without touching the saved states.
    const double before = implementation_->painter.opacity();
    MultiplyAlpha(opacity);
    implementation_->Paint(ToQt(target),
                           [&](QPainter& painter) { PaintImage(painter, image, ToQt(target)); });
    implementation_->painter.setOpacity(before);
}

void Canvas::DrawText(const TextLayout& text, double x, double y, double outline,
                      std::optional<Color> outlineColor) {
    Rect bounds;
    for (const TextLine& line : text.GetLines()) {
        const double overhang = outline + line.bounds.height / 2;  // of italics and accents
        bounds = bounds.United(line.bounds.Inset(-overhang, -overhang));
    }
    implementation_->Paint(ToQt(bounds.Offset(x, y)), [&](QPainter& painter) {
        for (const auto& paragraph : text.implementation_->paragraphs) {
            // Before the letters, which then cover the part of the outline that lies inside them.
            if (outline > 0) PaintOutline(painter, *paragraph, {x, y}, outline, outlineColor);
            paragraph->draw(&painter, {x, y});
        }
    });
}

Image Canvas::CopyImage() const {
    // A deep copy, which later drawing doesn't change.
    return implementation_->ownsPixels ? FromQImage(implementation_->bitmap.copy()) : Image();
}

Image Canvas::TakeImage() {
    if (!implementation_->ownsPixels) return {};
    while (implementation_->effects.size() > 1) Restore();
    // The painter has to let go of the bitmap before it is given away, and its saved states have
    // to be unwound before it ends.
    implementation_->painter.end();
    return FromQImage(std::move(implementation_->bitmap));
}

}  // namespace platform
