// Works out when pictures are shown, for H.264 whose container doesn't say.
#pragma once

#include "import/readers/FrameTypes.h"

#include <cstdint>
#include <span>
#include <vector>

/// How many frames after its decoding each one is shown, the least being 0; from the types in decoding order.
/// Empty when nothing is reordered.
std::vector<int64_t> DeriveDisplayOffsets(std::span<const FrameType> types);
