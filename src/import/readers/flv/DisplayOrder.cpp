#include "import/readers/flv/DisplayOrder.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr size_t kMaxRunLength = 128;

bool IsB(FrameType type) {
    return type == FrameType::kB || type == FrameType::kReferenceB;
}

// Offsets inside a run of B pictures that begins with one that others refer to. Each such picture is shown
// behind those that depend on it: in a pyramid of n levels, 2^n - 1 of them.
std::vector<int64_t> OrderPyramid(std::span<const FrameType> run) {
    const int64_t last = int64_t(run.size()) - 1;
    std::vector<int64_t> positions(run.size());
    std::iota(positions.begin(), positions.end(), 0);
    int levels = 0;
    for (int64_t m = last; m >= 0; --m) {
        levels = run[size_t(m)] == FrameType::kReferenceB ? std::min(levels + 1, 7) : 0;
        const int64_t behind = std::min<int64_t>((1 << levels) - 1, last - m);
        positions[size_t(m)] += behind;
        for (int64_t i = 1; i <= behind; ++i) --positions[size_t(m + i)];
    }
    for (int64_t m = 0; m <= last; ++m) positions[size_t(m)] -= m;
    return positions;
}

}  // namespace

std::vector<int64_t> DeriveDisplayOffsets(std::span<const FrameType> types) {
    if (std::ranges::none_of(types, IsB)) return {};
    std::vector<int64_t> offsets;
    offsets.reserve(types.size());
    while (offsets.size() < types.size()) {
        const auto rest = types.subspan(offsets.size());
        if (rest[0] == FrameType::kReferenceB) {
            const auto end = std::ranges::find_if_not(rest, IsB);
            const size_t count = std::min(size_t(end - rest.begin()), kMaxRunLength);
            const auto run = OrderPyramid(rest.first(count));
            offsets.insert(offsets.end(), run.begin(), run.end());
        } else if (rest[0] == FrameType::kB || rest[0] == FrameType::kUnknown) {
            offsets.push_back(0);
        } else {
            // Shown behind all B pictures that follow it.
            const auto end = std::find_if_not(rest.begin() + 1, rest.end(), IsB);
            offsets.push_back(end - rest.begin());
        }
    }
    const int64_t least = std::ranges::min(offsets);
    if (least < 0)
        for (int64_t& offset : offsets) offset -= least;
    return offsets;
}
