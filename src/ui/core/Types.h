// The platform's records by the names that the framework calls them.
#pragma once

#include "core/Events.h"
#include "platform/ui/View.h"

#include <utility>

using HIPoint = platform::Point;
using HISize = platform::Size;
using HIRect = platform::Rect;
using HIViewID = platform::ViewID;
using ControlKind = platform::ViewKind;
using WindowRef = platform::Window*;  // not held

constexpr HIViewID MakeViewID(const char (&signature)[5], int32_t id = 0) {
    return {FourCC(signature), id};
}

enum : OSStatus {
    kErrDragNotAccepted = -1857,
    kErrLayoutNotFound = -10960,
    kErrUnknownControl = -30584,
};
