#include "platform/graphics/Canvas.h"

#include "platform/base/MainLoop.h"
#include "platform/graphics/QtImage.h"

#include <QCoreApplication>
#include <QFont>
#include <QPainter>
#include <QPainterPath>
#include <QTextCharFormat>
#include <QTextLayout>
#include <algorithm>
#include <cmath>
#include <mutex>

namespace platform {
namespace {

QColor ToQt(Color color) {
    return QColor(color.red, color.green, color.blue, color.alpha);
}
QRectF ToQt(const Rect& rect) {
    return QRectF(rect.x, rect.y, rect.width, rect.height);
}

/// Fonts need the application object. Programs make it on the main thread when they start; for one that has
/// no main loop at all, the first text does.
void NeedFonts() {
    static std::once_flag once;
    std::call_once(once, [] {
        if (!QCoreApplication::instance()) EnsureApplication();
    });
}

QFont ToQt(const Font& font) {
    QFont result(font.family.empty() ? QStringLiteral("Sans Serif") : QString::fromStdString(font.family));
    result.setStyleHint(QFont::SansSerif);
    result.setPixelSize(std::max(1, int(std::lround(font.size))));
    result.setBold(font.bold);
    result.setItalic(font.italic);
    result.setUnderline(font.underline);
    return result;
}

}  // namespace

struct TextLayout::Implementation {
    std::vector<std::unique_ptr<QTextLayout>> paragraphs;
    std::vector<double> tops;
    double width = 0, height = 0;
};

TextLayout::TextLayout(const std::vector<TextRun>& runs, double width, TextAlign align)
    : implementation_(std::make_unique<Implementation>()) {
    NeedFonts();
    QString text;
    QList<QTextLayout::FormatRange> formats;
    for (const TextRun& run : runs) {
        const QString part = QString::fromStdString(run.text);
        QTextCharFormat format;
        format.setFont(ToQt(run.font));
        format.setForeground(ToQt(run.color));
        formats.push_back({int(text.size()), int(part.size()), format});
        text += part;
    }
    QTextOption option(align == TextAlign::Left     ? Qt::AlignLeft
                       : align == TextAlign::Center ? Qt::AlignHCenter
                                                    : Qt::AlignRight);
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    const QFont font = runs.empty() ? QFont() : ToQt(runs.front().font);
    for (qsizetype start = 0; start <= text.size();) {
        const qsizetype newline = text.indexOf(QLatin1Char('\n'), start);
        const qsizetype end = newline < 0 ? text.size() : newline;
        auto paragraph = std::make_unique<QTextLayout>(text.mid(start, end - start), font);
        paragraph->setTextOption(option);
        QList<QTextLayout::FormatRange> own;
        for (QTextLayout::FormatRange range : formats) {
            const int from = std::max(range.start, int(start)),
                      to = std::min(range.start + range.length, int(end));
            if (from < to) own.push_back({from - int(start), to - from, range.format});
        }
        paragraph->setFormats(own);
        implementation_->tops.push_back(implementation_->height);
        double height = 0;
        paragraph->beginLayout();
        for (QTextLine line = paragraph->createLine(); line.isValid(); line = paragraph->createLine()) {
            line.setLineWidth(width);
            line.setPosition(QPointF(0, height));
            height += line.height();
            implementation_->width = std::max(implementation_->width, line.naturalTextWidth());
        }
        paragraph->endLayout();
        implementation_->height += height;
        implementation_->paragraphs.push_back(std::move(paragraph));
        start = end + 1;
    }
}

TextLayout::~TextLayout() = default;
TextLayout::TextLayout(TextLayout&&) noexcept = default;
double TextLayout::GetHeight() const {
    return implementation_->height;
}
double TextLayout::GetWidth() const {
    return implementation_->width;
}

struct Canvas::Implementation {
    QImage image;
    QPainter painter;

    explicit Implementation(QImage target) : image(std::move(target)), painter(&image) {
        painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform |
                               QPainter::TextAntialiasing);
    }
};

Canvas::Canvas(int width, int height) {
    QImage image(std::max(width, 1), std::max(height, 1), QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    implementation_ = std::make_unique<Implementation>(std::move(image));
}

Canvas::Canvas(uint8_t* pixels, PixelLayout layout, int width, int height, int rowBytes)
    : implementation_(std::make_unique<Implementation>(QImage(
          pixels, width, height, rowBytes,
          layout == PixelLayout::BGRA ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32))) {}

Canvas::~Canvas() = default;

void Canvas::Save() {
    implementation_->painter.save();
}
void Canvas::Restore() {
    implementation_->painter.restore();
}
void Canvas::Translate(double x, double y) {
    implementation_->painter.translate(x, y);
}
void Canvas::Scale(double x, double y) {
    implementation_->painter.scale(x, y);
}
void Canvas::Clip(const Rect& rect) {
    implementation_->painter.setClipRect(ToQt(rect), Qt::IntersectClip);
}
void Canvas::FillRect(const Rect& rect, Color color) {
    implementation_->painter.fillRect(ToQt(rect), ToQt(color));
}

void Canvas::DrawImage(const Image& image, const Rect& target, double opacity) {
    if (!image) return;
    QPainter& painter = implementation_->painter;
    painter.setOpacity(opacity);
    // Qt's painter samples; much smaller pictures need every pixel of the source.
    const int width = int(std::lround(target.width)), height = int(std::lround(target.height));
    const bool shrinks =
        width > 0 && height > 0 && (width * 2 <= image.GetWidth() || height * 2 <= image.GetHeight());
    const Image scaled = shrinks ? image.Scaled(width, height) : image;
    painter.drawImage(ToQt(target), ShareAsQImage(scaled));
    painter.setOpacity(1);
}

void Canvas::DrawText(const TextLayout& text, double x, double y, double outline, Color outlineColor) {
    QPainter& painter = implementation_->painter;
    const auto& layout = *text.implementation_;
    for (size_t i = 0; i < layout.paragraphs.size(); ++i) {
        const QTextLayout& paragraph = *layout.paragraphs[i];
        const QPointF place(x, y + layout.tops[i]);
        if (outline > 0) {
            QList<QTextLayout::FormatRange> outlined;
            for (QTextLayout::FormatRange range : paragraph.formats()) {
                range.format.setForeground(ToQt(outlineColor));
                range.format.setTextOutline(
                    QPen(ToQt(outlineColor), 2 * outline, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
                outlined.push_back(range);
            }
            paragraph.draw(&painter, place, outlined);
        }
        paragraph.draw(&painter, place);
    }
}

Image Canvas::TakeImage() {
    implementation_->painter.end();
    return FromQImage(std::move(implementation_->image));
}

}  // namespace platform
