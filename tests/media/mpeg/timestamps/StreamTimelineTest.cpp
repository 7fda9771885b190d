#include "media/mpeg/timestamps/StreamTimeline.h"

#include <gtest/gtest.h>

/// A packet's first frame of sound may begin so late in it that the clock has jumped meanwhile.
TEST(StreamTimeline, TimestampsFromBeforeABreakKeepTheirTimes) {
    constexpr int64_t kStep = kTicksPerSecond / 10, kBreak = 10;
    for (const int64_t jump : {-1000 * kTicksPerSecond, 1000 * kTicksPerSecond}) {
        constexpr int64_t kStart = 2000 * kTicksPerSecond;
        StreamTimeline timeline;
        timeline.Begin(kStart, 0);
        std::vector<int64_t> timestamps, times;
        const auto take = [&] {
            while (timeline.IsNextKnown()) times.push_back(timestamps[times.size()] + *timeline.TakeNext());
        };
        for (int64_t i = 0; i < 2 * kBreak; ++i) {
            const int64_t time = kStart + i * kStep, isBehind = i >= kBreak;
            timestamps.push_back(i > kBreak ? time + jump : time);
            timeline.Add({.streamID = 1,
                          .kind = StreamTimeline::Unit::Kind::kSound,
                          .timestamp = timestamps.back(),
                          .hasDecodingTime = true,
                          .duration = kStep,
                          .clock = {time + isBehind * jump, uint32_t(isBehind)}});
            take();
        }
        timeline.Finish();
        take();
        for (size_t i = 0; i < timestamps.size(); ++i) EXPECT_EQ(times.at(i), int64_t(i) * kStep) << i;
    }
}
