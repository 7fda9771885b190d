// Our pictures as Qt sees them; for sources in platform/ only.
#pragma once

#include "platform/graphics/Image.h"

#include <QImage>

namespace platform {

/// Shares the memory, read-only. The picture must outlive it.
inline QImage ShareAsQImage(const Image& image) {
    return QImage(image.GetRow(0), image.GetWidth(), image.GetHeight(), image.GetRowBytes(),
                  image.HasAlpha() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
}

/// Takes the pixels over without copying them when their layout is ours, and the density.
Image FromQImage(QImage image);

}  // namespace platform
