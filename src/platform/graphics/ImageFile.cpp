#include "platform/graphics/ImageFile.h"

#include "platform/base/Files.h"
#include "platform/graphics/Canvas.h"
#include "platform/graphics/QtImage.h"

#include <QBuffer>
#include <QFileInfo>
#include <QImageReader>
#include <QImageWriter>
#include <QtMath>

namespace platform {
namespace {

constexpr size_t kMaxFileSize = 256 << 20;
constexpr int kMaxPictureSize = 512;  // megabytes when decoded

/// A reader over the caller's bytes.
struct Reader {
    QByteArray bytes;
    QBuffer buffer;
    QImageReader reader;

    explicit Reader(std::span<const uint8_t> data)
        : bytes(QByteArray::fromRawData(reinterpret_cast<const char*>(data.data()), qsizetype(data.size()))),
          buffer(&bytes) {
        buffer.open(QIODevice::ReadOnly);
        reader.setDevice(&buffer);
        reader.setDecideFormatFromContent(true);
        reader.setAutoTransform(true);
        QImageReader::setAllocationLimit(kMaxPictureSize);
    }

    bool IsBitmap() const { return !reader.format().startsWith("svg"); }
};

std::vector<uint8_t> Write(const Image& image, const char* format, int quality) {
    if (!image) return {};
    QByteArray bytes;
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::WriteOnly);
    QImageWriter writer(&buffer, format);
    writer.setQuality(quality);
    if (!writer.write(ShareAsQImage(image))) return {};
    return {bytes.begin(), bytes.end()};
}

}  // namespace

ImageFileInfo ReadImageInfo(std::span<const uint8_t> bytes) {
    Reader source(bytes);
    if (!source.IsBitmap()) return {};
    const QSize size = source.reader.size();
    if (!source.reader.canRead() || size.isEmpty()) return {};
    const QImage::Format format = source.reader.imageFormat();
    const bool hasAlpha = format != QImage::Format_Invalid &&
                          QImage::toPixelFormat(format).alphaUsage() == QPixelFormat::UsesAlpha;
    return {source.reader.format().toStdString(), size.width(), size.height(), hasAlpha ? 32 : 24};
}

bool IsImageFile(const std::string& path) {
    const QString name = QFile::decodeName(path.c_str());
    if (!QFileInfo(name).isFile()) return false;  // reading a pipe would block
    QImageReader reader(name);
    reader.setDecideFormatFromContent(true);
    return reader.canRead() && !reader.format().startsWith("svg");
}

Image ReadImage(std::span<const uint8_t> bytes) {
    Reader source(bytes);
    // The limit holds for the file's own pixels, which may take a bit each, and not for ours.
    const QSize size = source.reader.size();
    const bool isTooLarge = qint64(size.width()) * size.height() * 4 > qint64(kMaxPictureSize) << 20;
    return source.IsBitmap() && !isTooLarge ? FromQImage(source.reader.read()) : Image();
}

Image ReadImageFile(const std::string& path) {
    std::vector<uint8_t> bytes;
    return ReadWholeFile(path, bytes, kMaxFileSize) == 0 ? ReadImage(bytes) : Image();
}

Image ReadSVGFile(const std::string& path, double density) {
    std::vector<uint8_t> bytes;
    if (ReadWholeFile(path, bytes, kMaxFileSize) != 0) return {};
    Reader source(bytes);
    source.reader.setDecideFormatFromContent(false);
    source.reader.setFormat("svg");
    const QSizeF size = QSizeF(source.reader.size()) * density;
    source.reader.setScaledSize({qCeil(size.width()), qCeil(size.height())});
    return FromQImage(source.reader.read()).WithDensity(density);
}

std::vector<uint8_t> WriteTIFF(const Image& image) {
    return Write(image, "tiff", -1);
}
Image ReadSkinImage(const std::string& resources, const std::string& name) {
    for (const char* folder : {"/Skin/", "/"}) {
        const std::string path = resources + folder + name;
        if (path.ends_with(".png")) {
            if (Image drawing = ReadSVGFile(path.substr(0, path.size() - 3) + "svg", GetScreenDensity()))
                return drawing;
        }
        if (Image bitmap = ReadImageFile(path)) return bitmap;
    }
    return {};
}

std::vector<uint8_t> WritePNG(const Image& image) {
    return Write(image, "png", -1);
}
std::vector<uint8_t> WriteJPEG(const Image& image, int quality) {
    return Write(image, "jpeg", quality);
}

}  // namespace platform
