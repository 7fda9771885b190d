// What paths and text layouts hold, shared with the canvas that draws them; for this folder only.
#pragma once

#include "platform/graphics/Path.h"
#include "platform/graphics/QtGraphics.h"
#include "platform/graphics/TextLayout.h"

#include <QPainterPath>
#include <QTextLayout>

namespace platform {

struct Path::Outline {
    QPainterPath path;
    bool hasStart = false;  // Qt's own path begins with an element at the origin
};

struct TextLayout::Implementation {
    std::vector<std::unique_ptr<QTextLayout>> paragraphs;
    std::vector<TextLine> lines;
    double width = 0, height = 0;

    /// Breaks the paragraph into lines below those that are there.
    void Append(std::unique_ptr<QTextLayout> paragraph, double lineWidth);
};

}  // namespace platform
