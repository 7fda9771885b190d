#include "media/mpeg/timestamps/StreamTimeline.h"

#include <gtest/gtest.h>

/// In seconds / 10, one stream of sound: a recording of 100 s that goes back, on or there and back.
TEST(StreamTimeline, KeepsAllTimestampsWhereTheClockIsToldLate) {
    constexpr int64_t kStep = kTicksPerSecond / 10, kStart = 2000 * kTicksPerSecond;
    constexpr int kBreak = 40, kUnits = 80;
    for (const int64_t seconds : {-1900, -11, -1, 11, 1900}) {
        for (const int late : {0, 1, 3}) {  // units that come before the new clock is told
            SCOPED_TRACE(std::to_string(seconds) + " s, " + std::to_string(late));
            StreamTimeline timeline;
            timeline.Begin(kStart, 0);
            std::vector<int64_t> timestamps;
            int taken = 0;
            const auto take = [&] {
                for (; timeline.IsNextKnown(); ++taken) {
                    const std::optional<int64_t> offset = timeline.TakeNext();
                    ASSERT_TRUE(offset) << taken;
                    EXPECT_EQ(timestamps[size_t(taken)] + *offset, taken * kStep) << taken;
                }
            };
            for (int i = 0; i < kUnits; ++i) {
                const int64_t time = kStart + i * kStep, jump = seconds * kTicksPerSecond;
                const bool isBehind = i >= kBreak, isTold = i >= kBreak + late;
                const int64_t told = isTold ? time + jump : std::min(time, kStart + (kBreak - 1) * kStep);
                timestamps.push_back(isBehind ? time + jump : time);
                timeline.Add({.streamID = 1,
                              .kind = StreamTimeline::Unit::Kind::kSound,
                              .timestamp = timestamps.back(),
                              .hasDecodingTime = true,
                              .duration = kStep,
                              .clock = {told, uint32_t(isTold)},
                              .contents = size_t(i)});
                take();
            }
            timeline.Finish();
            take();
            EXPECT_EQ(taken, kUnits);
        }
    }
}
