// The blocks that DV frames are made of (IEC 61834-2, SMPTE 314M).
#pragma once

#include <cstdint>
#include <span>

/// Whether most of its blocks say that they are what must lie at their place. A decoder makes a picture of
/// anything.
bool IsDVFrame(std::span<const uint8_t> frame);
