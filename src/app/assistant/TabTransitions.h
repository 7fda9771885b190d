// Ways from one picture to another.
#pragma once

#include "platform/graphics/Canvas.h"

/// Any number without a name is the ripple, too.
enum class TransitionStyle : int {
    kNone = -1,
    kCopyMachine = 0,
    kDisintegrate = 1,
    kDissolve = 2,
    kFlash = 3,
    kMod = 4,
    kPageCurl = 5,
    kRipple = 6,
    kSwipe = 7,
    kDiagonalSwipe = 8,
};

/// The first picture at the time 0, the second at 1; both are opaque and fill a rectangle at the origin.
void DrawTransition(platform::Canvas& canvas, TransitionStyle style, const platform::Image& from,
                    const platform::Image& to, platform::Size size, double time);
