#include "core/BitStream.h"
#include "encoder/mp4/MP4Header.h"

#include <gtest/gtest.h>

#include <algorithm>

TEST(MP4Header, PlacesBehindFourGigabytesAreWholeNumbers) {
    constexpr int64_t kFar = int64_t(5) << 30;
    for (const int64_t last : {int64_t(200), kFar}) {
        MP4Track track;
        track.timeScale = 25;
        track.sizes = {10, 10};
        track.durations.Add(1);
        track.durations.Add(1);
        track.chunks = {{100, 1}, {last, 1}};
        const std::vector<uint8_t> header = BuildMP4Header({&track, 1}, {}, 0);
        const bool isFar = last == kFar;
        const std::string_view name = isFar ? "co64" : "stco";
        const auto table = std::ranges::search(header, name).begin();
        ASSERT_GE(header.end() - table, 12 + (isFar ? 16 : 8)) << name;
        const uint8_t* const places = &*table + 12;
        EXPECT_EQ(isFar ? GetBE64(places) : GetBE32(places), 100u);
        EXPECT_EQ(int64_t(isFar ? GetBE64(places + 8) : GetBE32(places + 4)), last);
    }
}
