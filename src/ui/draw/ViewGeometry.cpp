#include "ui/draw/ViewGeometry.h"

#include "platform/ui/Window.h"

#include <cmath>

namespace {

HIPoint Truncated(HIPoint point) {
    return {std::trunc(point.x), std::trunc(point.y)};
}

HIPoint GetOriginInContent(const CHIView& view) {
    const WindowRef window = view.GetOwner();
    return window ? view->ConvertTo(&window->GetContentView(), HIPoint()) : HIPoint();
}

}  // namespace

HIPoint ConvertViewPointToWindowContent(HIPoint point, const CHIView& view) {
    return point + GetOriginInContent(view);
}

HIRect ConvertViewRectToWindowContent(const HIRect& rect, const CHIView& view) {
    return HIRect::At(ConvertViewPointToWindowContent(rect.GetOrigin(), view), rect.GetSize());
}

platform::Region ConvertViewRegionToWindowContent(const platform::Region& region, const CHIView& view) {
    const HIPoint origin = GetOriginInContent(view);
    return region.Offset(origin.x, origin.y);
}

HIPoint ConvertWindowContentPointToView(HIPoint point, const CHIView& view) {
    return point - GetOriginInContent(view);
}

HIPoint ConvertViewPointToGlobal(HIPoint point, const CHIView& view) {
    return view.GetOwner() ? view->ConvertToGlobal(point) : point;
}

HIPoint ConvertWindowPointToView(HIPoint point, const CHIView& view) {
    return Truncated(ConvertWindowContentPointToView(point, view));
}

HIPoint ConvertGlobalPointToView(HIPoint point, const CHIView& view) {
    return view.GetOwner() ? Truncated(view->ConvertFromGlobal(point)) : point;
}

HISize FlowLayoutSubviews(const CHIView& view) {
    const std::vector<CHIView> subviews = view.GetSubviews();
    HIRect last;
    double rowHeight = 0;
    for (auto subview = subviews.rbegin(); subview != subviews.rend(); ++subview) {
        if (!subview->IsLatentlyVisible()) continue;
        HIRect frame = HIRect::At({last.GetRight(), last.y}, subview->GetFrame().GetSize());
        if (frame.GetRight() > view.GetBounds().width) {
            frame.x = 0;
            frame.y += std::exchange(rowHeight, 0);
        }
        subview->SetFrame(frame);
        rowHeight = std::max(rowHeight, frame.height);
        last = frame;
    }
    return {last.GetRight(), last.GetBottom()};
}
