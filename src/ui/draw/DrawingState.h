// Guards that leave a canvas as they found it. A canvas keeps all its state in one stack, so they differ only
// in what they change when they begin.
#pragma once

#include "platform/graphics/Canvas.h"

using StDrawingStateSaver = platform::CanvasStateSaver;
using StPortSaver = StDrawingStateSaver;
using StPortOriginSaver = StDrawingStateSaver;
using StClipSaver = StDrawingStateSaver;
using StColorPenSaver = StDrawingStateSaver;
using StTextStateSaver = StDrawingStateSaver;

/// What was at (0, 0) has the coordinates `origin` meanwhile; the clip keeps its place on the screen.
class StPortClipOriginSaver : public StDrawingStateSaver {
public:
    explicit StPortClipOriginSaver(platform::Canvas& canvas, platform::Point origin = {})
        : StDrawingStateSaver(canvas) {
        canvas.Translate(-origin.x, -origin.y);
    }
};

using StRegion = platform::Region;

inline void ClipToIntersection(platform::Canvas& canvas, const StRegion& first, const StRegion& second) {
    canvas.Clip(first.Intersected(second));
}
