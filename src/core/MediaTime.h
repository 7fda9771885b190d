// The unit of timestamps and durations in MPEG streams, stream layouts and the frame reader.
#pragma once

#include <cstdint>

constexpr int64_t kTicksPerSecond = 90'000;
