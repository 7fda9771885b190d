#include "Lib/AV/AVWindow/TViewLayoutScheme.h"

namespace av {

using platform::Rect;

TViewLayoutScheme::Margins TViewLayoutScheme::Measure(const Rect& frame, const Rect& area) {
    return {frame.x - area.x, frame.y - area.y, area.GetRight() - frame.GetRight(),
            area.GetBottom() - frame.GetBottom()};
}

Rect TViewLayoutScheme::Anchor(Rect frame, const Rect& area, const Margins& margins) const {
    if (HasAnchors(kAnchorMinX | kAnchorMaxX)) frame.width = area.width - margins.left - margins.right;
    if (HasAnchors(kAnchorMinY | kAnchorMaxY)) frame.height = area.height - margins.top - margins.bottom;
    if (HasAnchors(kAnchorMaxX)) frame.x = area.GetRight() - margins.right - frame.width;
    if (HasAnchors(kAnchorMaxY)) frame.y = area.GetBottom() - margins.bottom - frame.height;
    if (HasAnchors(kAnchorMinX)) frame.x = area.x + margins.left;
    if (HasAnchors(kAnchorMinY)) frame.y = area.y + margins.top;
    return frame;
}

std::unique_ptr<TViewLayoutScheme> TFixedViewLayoutScheme::Clone() const {
    return std::make_unique<TFixedViewLayoutScheme>(*this);
}

void TFixedViewLayoutScheme::Capture(const Rect& frame, const Rect& area) {
    margins_ = Measure(frame, area);
}

Rect TFixedViewLayoutScheme::Apply(const Rect& frame, const Rect& area) {
    return Anchor(frame, area, margins_);
}

std::unique_ptr<TViewLayoutScheme> TProportionalViewLayoutScheme::Clone() const {
    return std::make_unique<TProportionalViewLayoutScheme>(*this);
}

void TProportionalViewLayoutScheme::Capture(const Rect& frame, const Rect& area) {
    if (area.IsEmpty()) return;  // as it is while the video is hidden
    const Margins margins = Measure(frame, area);
    fractions_ = {margins.left / area.width, margins.top / area.height, margins.right / area.width,
                  margins.bottom / area.height};
}

Rect TProportionalViewLayoutScheme::Apply(const Rect& frame, const Rect& area) {
    const Rect centered =
        Rect::At(area.GetCenter(), frame.GetSize()).Offset(-frame.width / 2, -frame.height / 2);
    Rect result = Anchor(centered, area,
                         {fractions_.left * area.width, fractions_.top * area.height,
                          fractions_.right * area.width, fractions_.bottom * area.height});
    if (HasAnchors(kAnchorMinX | kAnchorMaxX))
        result.width = std::min(std::max(result.width, minimum_.width), maximum_.width);
    if (HasAnchors(kAnchorMinY | kAnchorMaxY))
        result.height = std::min(std::max(result.height, minimum_.height), maximum_.height);
    return result;
}

}  // namespace av
