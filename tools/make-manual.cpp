// Sets a manual in Markdown as a PDF file: make-manual SOURCE RESULT
#include <QFile>
#include <QGuiApplication>
#include <QPdfWriter>
#include <QTextDocument>

int main(int count, char** arguments) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(count, arguments);
    if (count != 3) return 2;
    QFile source(arguments[1]), result(arguments[2]);
    if (!source.open(QIODevice::ReadOnly) || !result.open(QIODevice::WriteOnly)) return 1;

    QTextDocument manual;
    manual.setDefaultFont(QFont("Inter", 10));
    manual.setMarkdown(QString::fromUtf8(source.readAll()));
    QPdfWriter writer(&result);
    writer.setTitle("Kavel");
    writer.setPageSize(QPageSize::A4);
    manual.print(&writer);
}
