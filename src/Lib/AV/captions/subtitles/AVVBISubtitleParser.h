// Decodes the units of one subtitle coding, and draws what they show.
#pragma once

#include "platform/graphics/Geometry.h"

#include <span>

namespace platform {
class Canvas;
}

namespace av {

class AVVBISubtitleParser {
public:
    virtual ~AVVBISubtitleParser() = default;

    /// Forgets what is shown and stored.
    virtual void Reset() = 0;
    /// True when what is shown begins anew with this unit; damaged units never fail.
    virtual bool Parse(std::span<const uint8_t> unit) = 0;
    /// For how many ticks it is shown, unless another unit comes first; 0 when nothing is.
    virtual int64_t GetDuration() const = 0;
    /// The size that it was made for; empty when nothing is shown, and for text.
    virtual platform::Size GetSize() const { return {}; }
    /// Over the rectangle of the video; false when there is nothing.
    virtual bool Draw(platform::Canvas& canvas, const platform::Rect& video) const = 0;
};

}  // namespace av
