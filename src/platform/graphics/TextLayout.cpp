#include "platform/graphics/TextLayout.h"

#include "platform/base/MainLoop.h"
#include "platform/graphics/Internals.h"

#include <QCoreApplication>
#include <QFontMetricsF>
#include <QTextCharFormat>
#include <cmath>
#include <mutex>

namespace platform {
namespace {

using Formats = QList<QTextLayout::FormatRange>;

/// Fonts need the application object. Programs make it on the main thread when they start; for one that has
/// no main loop at all, the first text does.
void NeedFonts() {
    static std::once_flag once;
    std::call_once(once, [] {
        if (!QCoreApplication::instance()) EnsureApplication();
    });
}

QTextCharFormat FormatOf(const TextRun& run) {
    QTextCharFormat format;
    format.setFont(ToQt(run.font));
    format.setForeground(ToQt(run.color));
    if (run.background.alpha != 0) format.setBackground(ToQt(run.background));
    return format;
}

/// What lies between two places of the text, counted from the first.
Formats Slice(const Formats& formats, int start, int end) {
    Formats slice;
    for (const QTextLayout::FormatRange& range : formats) {
        const int from = std::max(range.start, start), to = std::min(range.start + range.length, end);
        if (from < to) slice.push_back({from - start, to - from, range.format});
    }
    return slice;
}

Qt::Alignment AlignmentOf(TextAlign align) {
    switch (align) {
        case TextAlign::Left:
            return Qt::AlignLeft | Qt::AlignAbsolute;
        case TextAlign::Center:
            return Qt::AlignHCenter;
        case TextAlign::Right:
            return Qt::AlignRight | Qt::AlignAbsolute;
        case TextAlign::Natural:
            return Qt::AlignLeading;
        case TextAlign::Justified:
            return Qt::AlignJustify;
    }
    return {};
}

QTextOption OptionFor(TextAlign align, TextWrap wrap) {
    QTextOption option(AlignmentOf(align));
    option.setWrapMode(wrap == TextWrap::Words ? QTextOption::WrapAtWordBoundaryOrAnywhere
                                               : QTextOption::WrapAnywhere);
    return option;
}

}  // namespace

QFont ToQt(const Font& font) {
    NeedFonts();
    QFont result(font.family.empty() ? QStringLiteral("Sans Serif") : QString::fromStdString(font.family));
    result.setStyleHint(QFont::SansSerif);
    result.setPixelSize(std::max(1, int(std::lround(font.size))));
    result.setBold(font.bold);
    if (font.weight != 0) result.setWeight(QFont::Weight(std::clamp(font.weight, 100, 900)));
    result.setItalic(font.italic);
    result.setUnderline(font.underline);
    return result;
}

FontMetrics GetFontMetrics(const Font& font) {
    const QFontMetricsF metrics(ToQt(font));
    return {metrics.ascent(), metrics.descent()};
}

double MeasureText(const std::string& text, const Font& font) {
    return QFontMetricsF(ToQt(font)).horizontalAdvance(QString::fromStdString(text));
}

std::string TruncateText(const std::string& text, const Font& font, double width, Truncation place) {
    if (place == Truncation::None || MeasureText(text, font) <= width) return text;
    const Qt::TextElideMode mode = place == Truncation::Start ? Qt::ElideLeft
                                   : place == Truncation::End ? Qt::ElideRight
                                                              : Qt::ElideMiddle;
    return QFontMetricsF(ToQt(font)).elidedText(QString::fromStdString(text), mode, width).toStdString();
}

TextLayout::TextLayout(const std::vector<TextRun>& runs, double width, TextAlign align, TextWrap wrap)
    : implementation_(std::make_unique<Implementation>()) {
    if (width >= kUnlimited && align != TextAlign::Left) width = std::ceil(TextLayout(runs).GetWidth()) + 1;
    const QFont font = ToQt(runs.empty() ? Font() : runs.front().font);
    QString text;
    Formats formats;
    for (const TextRun& run : runs) {
        const QString part = QString::fromStdString(run.text);
        formats.push_back({int(text.size()), int(part.size()), FormatOf(run)});
        text += part;
    }
    for (qsizetype start = 0; start <= text.size();) {
        const qsizetype newline = text.indexOf(QLatin1Char('\n'), start);
        const qsizetype end = newline < 0 ? text.size() : newline;
        auto paragraph = std::make_unique<QTextLayout>(text.mid(start, end - start), font);
        paragraph->setTextOption(OptionFor(align, wrap));
        paragraph->setFormats(Slice(formats, int(start), int(end)));
        implementation_->Append(std::move(paragraph), std::min(width, kUnlimited));
        start = end + 1;
    }
}

void TextLayout::Implementation::Append(std::unique_ptr<QTextLayout> paragraph, double lineWidth) {
    paragraph->beginLayout();
    for (QTextLine line = paragraph->createLine(); line.isValid(); line = paragraph->createLine()) {
        line.setLineWidth(lineWidth);
        line.setPosition(QPointF(0, height));
        lines.push_back({FromQt(line.naturalTextRect()), height + line.ascent()});
        height += line.height();
        width = std::max(width, line.naturalTextWidth());
    }
    paragraph->endLayout();
    paragraphs.push_back(std::move(paragraph));
}

TextLayout::~TextLayout() = default;
TextLayout::TextLayout(TextLayout&&) noexcept = default;
TextLayout& TextLayout::operator=(TextLayout&&) noexcept = default;

double TextLayout::GetHeight() const {
    return implementation_->height;
}
double TextLayout::GetWidth() const {
    return implementation_->width;
}
const std::vector<TextLine>& TextLayout::GetLines() const {
    return implementation_->lines;
}

}  // namespace platform
