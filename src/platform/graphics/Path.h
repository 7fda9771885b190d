// An outline of lines and curves, for a Canvas to fill, stroke or clip to.
#pragma once

#include "platform/graphics/Geometry.h"

#include <memory>

namespace platform {

class Path {
public:
    Path();
    ~Path();
    Path(Path&&) noexcept;

    Path& MoveTo(Point point);
    Path& LineTo(Point point);
    Path& CurveTo(Point control1, Point control2, Point end);
    /// Joined to the current point by a line. Radians from the x axis; a positive sweep runs clockwise on
    /// screen.
    Path& AddArc(Point center, double radius, double startAngle, double sweep);
    Path& AddRect(const Rect& rect);
    Path& AddRoundedRect(const Rect& rect, double radius);
    Path& AddEllipse(const Rect& rect);
    Path& Close();

private:
    friend class Canvas;
    struct Outline;
    std::unique_ptr<Outline> outline_;
};

}  // namespace platform
