// The mouse pointer's shapes.
#pragma once

#include "platform/ui/Input.h"

/// It stays until the arrow is set.
inline void SetNSCursor(const platform::Cursor& cursor) {
    platform::SetCursor(cursor);
}

inline platform::Cursor GetArrowCursor() {
    return {platform::CursorShape::kArrow};
}
inline platform::Cursor GetIBeamCursor() {
    return {platform::CursorShape::kIBeam};
}
inline platform::Cursor GetResizeLeftRightCursor() {
    return {platform::CursorShape::kResizeLeftRight};
}
/// The desktop's own.
inline platform::Cursor GetCopyArrowCursor() {
    return {platform::CursorShape::kCopyArrow};
}
