// Keeps an overlay view in place when the area around it changes its size.
#pragma once

#include "platform/graphics/Geometry.h"

#include <cfloat>
#include <memory>

namespace av {

/// The edges whose distance to the area is kept. Both of an axis stretch the view.
enum AVAnchor : int32_t {
    kAnchorMinX = 1,
    kAnchorMinY = 2,
    kAnchorMaxX = 4,
    kAnchorMaxY = 8,
    kAnchorAll = 15
};

class TViewLayoutScheme {
public:
    explicit TViewLayoutScheme(int32_t anchors) : anchors_(anchors) {}
    virtual ~TViewLayoutScheme() = default;

    virtual std::unique_ptr<TViewLayoutScheme> Clone() const = 0;
    /// Notes where the frame lies in the area.
    virtual void Capture(const platform::Rect& frame, const platform::Rect& area) = 0;
    /// The frame for another area.
    virtual platform::Rect Apply(const platform::Rect& frame, const platform::Rect& area) = 0;

protected:
    struct Margins {
        double left = 0, top = 0, right = 0, bottom = 0;
    };
    static Margins Measure(const platform::Rect& frame, const platform::Rect& area);
    /// An axis without anchors stays as it is.
    platform::Rect Anchor(platform::Rect frame, const platform::Rect& area, const Margins& margins) const;
    bool HasAnchors(int32_t anchors) const { return (anchors_ & anchors) == anchors; }

private:
    int32_t anchors_;
};

/// Keeps the distances as they are; 0 at first.
class TFixedViewLayoutScheme : public TViewLayoutScheme {
public:
    using TViewLayoutScheme::TViewLayoutScheme;

    std::unique_ptr<TViewLayoutScheme> Clone() const override;
    void Capture(const platform::Rect& frame, const platform::Rect& area) override;
    platform::Rect Apply(const platform::Rect& frame, const platform::Rect& area) override;

private:
    Margins margins_;
};

/// Keeps the distances as fractions of the area. Without anchors on an axis the view is centered there.
class TProportionalViewLayoutScheme : public TViewLayoutScheme {
public:
    explicit TProportionalViewLayoutScheme(int32_t anchors = 0) : TViewLayoutScheme(anchors) {}

    std::unique_ptr<TViewLayoutScheme> Clone() const override;
    void Capture(const platform::Rect& frame, const platform::Rect& area) override;
    platform::Rect Apply(const platform::Rect& frame, const platform::Rect& area) override;

    void SetFractions(double left, double top, double right, double bottom) {
        fractions_ = {left, top, right, bottom};
    }
    void SetRelativeRect(const platform::Rect& rect) { fractions_ = Measure(rect, {0, 0, 1, 1}); }
    // For stretched axes; the maximum wins.
    void SetMinimumSize(platform::Size size) { minimum_ = size; }
    void SetMaximumSize(platform::Size size) { maximum_ = size; }

private:
    Margins fractions_;
    platform::Size minimum_ = {0, 0}, maximum_ = {FLT_MAX, FLT_MAX};
};

}  // namespace av
