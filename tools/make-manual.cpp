// Sets a manual in Markdown as a PDF file: make-manual SOURCE RESULT.
#include <QAbstractTextDocumentLayout>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QGuiApplication>
#include <QPainter>
#include <QPdfWriter>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>
#include <QTextTable>
#include <cmath>

namespace {

// Lengths are in the pixels of a screen with 96 to the inch.
constexpr double kMargin = 75, kPictureWidth = 340, kIndent = 24;
const QColor kLine(0xE0DED9), kPaper(0xF7F6F3);

// The ranges are a copy, so changing formats does not disturb the loop. Their starts count from
// the block, the cursor's positions from the document, hence the sum below.
void StyleText(const QTextBlock& block) {
    QTextCursor cursor(block);
    for (const QTextLayout::FormatRange& range : block.textFormats()) {
        QTextCharFormat format = range.format;
        if (format.isImageFormat()) {
            // The height is not set, so it follows from the picture's proportions. The format is a
            // copy of the old one, which keeps the picture's name.
            format.setProperty(QTextFormat::ImageWidth, kPictureWidth);
        } else if (format.fontFixedPitch() || block.blockFormat().hasProperty(QTextFormat::BlockCodeFence)) {
            // Covers code within a sentence as well as fenced blocks. The font comes first because
            // it brings a size of its own, which the next line replaces.
            format.setFont(QFont("DejaVu Sans Mono"));
            format.setFontPointSize(8.5);
        }
        cursor.setPosition(block.position() + range.start);
        cursor.setPosition(cursor.position() + range.length, QTextCursor::KeepAnchor);
        cursor.setCharFormat(format);
    }
}

/// Each line of code is a paragraph.
bool IsCode(const QTextBlock& block) {
    return block.blockFormat().hasProperty(QTextFormat::BlockCodeFence);
}

void StyleParagraph(const QTextBlock& block) {
    QTextCursor cursor(block);
    QTextBlockFormat format = block.blockFormat();
    const bool isCode = IsCode(block);
    // Lines of code and table cells get no gaps, so that the background of a code block runs
    // through without stripes.
    const bool isTight = isCode || cursor.currentTable();
    // The first match wins: a heading of level 2 gets 22 above and 8 below, a list item 4 and 4. A
    // heading of level 1 counts as plain text with 8.
    format.setTopMargin(format.headingLevel() > 1 ? 22 : isTight ? 0 : block.textList() ? 4 : 8);
    format.setBottomMargin(isTight ? 0 : block.textList() ? 4 : 8);
    format.setLineHeight(isTight ? 0 : 2, QTextBlockFormat::LineDistanceHeight);
    if (isCode) format.setBackground(kPaper);
    // Replaces the whole block format. As it began as a copy, the heading level and the code mark
    // survive for KeepTogether.
    cursor.setBlockFormat(format);
}

void StyleTable(QTextTable& table) {
    QTextTableFormat format;
    format.setBorder(0);
    format.setCellSpacing(0);
    format.setCellPadding(4);
    format.setTopMargin(4);
    // A header row is repeated where the table goes on to another page.
    format.setHeaderRowCount(1);
    format.setColumnWidthConstraints(
        {QTextLength(QTextLength::PercentageLength, 40), QTextLength(QTextLength::PercentageLength, 60)});
    table.setFormat(format);
    for (int row = 0; row < table.rows(); ++row) {
        for (int column = 0; column < table.columns(); ++column) {
            QTextTableCellFormat cell;
            // Row 0 gets the darker colour, rows 2, 4 and so on the paper colour, and odd rows
            // none.
            if (row % 2 == 0) cell.setBackground(row == 0 ? kLine : kPaper);
            table.cellAt(row, column).setFormat(cell);
        }
    }
}

/// No page ends within a paragraph, a table or code, nor between either and the words that announce it.
void KeepTogether(const QTextDocument& manual) {
    const QAbstractTextDocumentLayout& layout = *manual.documentLayout();
    // The layout is one long strip cut into pages: at a page height of 1000, y 2300 is on page 2,
    // counted from 0.
    const auto getPage = [&](double y) { return int(y / manual.pageSize().height()); };
    const auto getPageOfLine = [&](const QTextBlock& block, int line) {
        return getPage(layout.blockBoundingRect(block).top() + block.layout()->lineAt(line).y());
    };
    // Goes from front to back, since a break moves all that follows; later blocks are measured
    // after the breaks before them are set.
    for (QTextBlock block = manual.begin(); block.isValid(); block = block.next()) {
        // A table is looked at only through the paragraph that leads to it.
        if (QTextCursor(block).currentTable()) continue;
        const auto goesOn = [](const QTextBlock& paragraph) {
            return paragraph.blockFormat().headingLevel() > 0 || paragraph.text().endsWith(':') ||
                   (IsCode(paragraph) && IsCode(paragraph.next()));
        };
        // Follows the chain to its end: a heading, then "Type this:", then three lines of code
        // make one group that ends with the third line.
        QTextBlock last = block;
        while (last.next().isValid() && goesOn(last)) last = last.next();
        QTextTable* const table = QTextCursor(last).currentTable();
        if (getPageOfLine(block, 0) == (table ? getPage(layout.frameBoundingRect(table).bottom())
                                              : getPageOfLine(last, last.layout()->lineCount() - 1)))
            continue;
        QTextBlockFormat format = block.blockFormat();
        // The break goes before the first block of the group, so the announcing words move along
        // with what they announce.
        format.setPageBreakPolicy(QTextFormat::PageBreak_AlwaysBefore);
        QTextCursor(block).setBlockFormat(format);
    }
}

void Print(QTextDocument& manual, QPdfWriter& writer) {
    QPainter painter(&writer);
    painter.setFont(manual.defaultFont());
    const QSizeF page = manual.pageSize();
    for (int number = 1; number <= manual.pageCount(); ++number) {
        // The writer already starts on a page, so the first needs no call.
        if (number > 1) writer.newPage();
        painter.save();
        // Shifts the strip up by the pages before this one, two page heights for page 3. The
        // restore below puts the number back into the coordinates of the sheet.
        painter.translate(0, -(number - 1) * page.height());
        manual.drawContents(&painter, {{0, (number - 1) * page.height()}, page});
        painter.restore();
        // The number ends level with the right edge of the text, half way down the bottom margin.
        painter.drawText(QRectF({0, page.height() - kMargin}, QSizeF(page.width() - kMargin, kMargin / 2)),
                         Qt::AlignRight | Qt::AlignBottom, QString::number(number));
    }
}

}  // namespace

int main(int count, char** arguments) {
    // Must come before the application is created, which then needs no display.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(count, arguments);
    // Checked after the application has taken the options it knows out of count.
    if (count != 3) return 2;
    QFile source(arguments[1]), result(arguments[2]);
    if (!source.open(QIODevice::ReadOnly) || !result.open(QIODevice::WriteOnly)) return 1;

    // Both files are open by now. Earlier, this would change where their relative paths lead.
    QDir::setCurrent(QFileInfo(source).absolutePath());  // its pictures lie beside it
    QTextDocument manual;
    manual.setDefaultFont(QFont("Inter", 10));
    manual.setIndentWidth(kIndent);
    manual.setMarkdown(QString::fromUtf8(source.readAll()));
    for (QTextBlock block = manual.begin(); block.isValid(); block = block.next()) {
        StyleText(block);
        StyleParagraph(block);
    }
    for (QTextFrame* frame : manual.rootFrame()->childFrames()) {
        if (auto* const table = qobject_cast<QTextTable*>(frame)) StyleTable(*table);
    }

    QPdfWriter writer(&result);
    writer.setTitle("Kavel");
    writer.setPageSize(QPageSize::A4);
    // The writer has no margins, so its width and height are those of the full sheet; the root
    // frame supplies them instead.
    writer.setPageMargins({});
    // At 96 to the inch one unit of the writer is one pixel of the lengths above, and A4 measures
    // about 794 by 1123. It has to be set before the page size is read from the writer.
    writer.setResolution(96);
    // Measures the text for the PDF and not for a screen, so that lines break as they are printed.
    manual.documentLayout()->setPaintDevice(&writer);
    manual.setPageSize(QSizeF(writer.width(), writer.height()));
    QTextFrameFormat sheet = manual.rootFrame()->frameFormat();
    sheet.setMargin(kMargin);
    manual.rootFrame()->setFrameFormat(sheet);
    // Needs the final styles, page size and margin, as it goes by the positions of lines; a later
    // change to these could move the page ends again.
    KeepTogether(manual);
    Print(manual, writer);
}
