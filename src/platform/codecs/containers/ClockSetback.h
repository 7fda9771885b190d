// Where a second recording follows the first one in a file, the clock goes back.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace platform {

/// How much later one stream's frames have to come to follow those before them; none where they do. The times
/// are those next to that place, in the order of the file.
std::optional<int64_t> GetClockSetback(std::span<const int64_t> before, std::span<const int64_t> behind,
                                       int64_t second);

}  // namespace platform
