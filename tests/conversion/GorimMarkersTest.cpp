#include "conversion/items/GorimMarkers.h"

#include <gtest/gtest.h>

#include <random>

namespace {

GorimMarkers Make(const std::vector<GorimMarker>& ranges) {
    GorimMarkers markers;
    for (const GorimMarker& range : ranges) markers.Add(range);
    return markers;
}

}  // namespace

TEST(GorimMarkers, Normalize) {
    struct Case {
        std::vector<GorimMarker> before, after;
    };
    for (const Case& c :
         {Case{{{10, 20}, {10, 30}}, {{10, 30}}}, Case{{{15, 30}, {10, 20}}, {{10, 15}, {15, 30}}},
          Case{{{10, 20}, {20, 30}}, {{10, 20}, {20, 30}}}, Case{{{10, 40}, {20, 30}}, {{10, 40}}},
          Case{{{5, 5}, {5, 5}}, {{5, 5}}}, Case{{{10, 40}, {25, 25}}, {{10, 40}, {25, 25}}},
          Case{{{10, 30}, {10, 10}}, {{10, 10}, {10, 30}}}}) {
        GorimMarkers markers = Make(c.before);
        markers.Normalize();
        EXPECT_EQ(markers, Make(c.after));
    }
}

TEST(GorimMarkers, NormalizedRangesCoverWhatTheyCoveredBefore) {
    std::mt19937 random(1);
    for (int round = 0; round < 3000; ++round) {
        GorimMarkers markers;
        std::vector<bool> covered(60), now(60);
        for (unsigned i = random() % 8; i > 0; --i) {
            const int64_t start = random() % 50, end = start + 1 + random() % 10;
            markers.Add({start, end});
            for (int64_t t = start; t < end; ++t) covered[size_t(t)] = true;
        }
        markers.Normalize();
        int64_t last = 0;
        for (const GorimMarker& range : markers.GetRanges()) {
            ASSERT_LE(last, range.start);
            ASSERT_LT(range.start, range.end);
            for (int64_t t = range.start; t < range.end; ++t) now[size_t(t)] = true;
            last = range.end;
        }
        ASSERT_EQ(covered, now);
    }
}

TEST(GorimMarkers, FindsAndLoads) {
    GorimMarkers markers;
    markers.LoadFromCFArray(
        {int64_t(20), int64_t(30), int64_t(100), "text", int64_t(10), int64_t(20), int64_t(400)});
    EXPECT_EQ(markers, Make({{10, 20}, {20, 30}}));
    EXPECT_EQ(markers.FindContaining(10), 0);
    EXPECT_EQ(markers.FindContaining(20), 1);
    EXPECT_EQ(markers.FindContaining(30), -1);
    EXPECT_EQ(markers.GetTotalLength(), 20);
    markers.RemoveAt(2);
    markers.RemoveAt(-1);
    EXPECT_EQ(markers.GetCount(), 2);

    GorimMarkers endless;
    endless.LoadFromCFArray({INT64_MIN, int64_t(5), int64_t(7), INT64_MAX});
    EXPECT_EQ(endless, Make({{0, 5}, {7, GorimMarkers::kBehindAnyEnd}}));
}
