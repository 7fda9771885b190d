// Draws an SVG file as a square PNG file: make-icon SOURCE SIZE RESULT.
#include <QGuiApplication>
#include <QImageReader>
#include <cstdio>

int main(int argumentCount, char** arguments) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argumentCount, arguments);
    const QStringList words = application.arguments();
    if (words.size() != 4) return 2;
    QImageReader reader(words[1]);
    reader.setScaledSize(QSize(words[2].toInt(), words[2].toInt()));
    const QImage icon = reader.read();
    if (!icon.isNull() && icon.save(words[3])) return 0;
    std::fprintf(stderr, "%s: %s\n", qPrintable(words[1]), qPrintable(reader.errorString()));
    return 1;
}
