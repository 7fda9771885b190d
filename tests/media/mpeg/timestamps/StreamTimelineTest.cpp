#include "media/mpeg/timestamps/StreamTimeline.h"

#include <gtest/gtest.h>

#include <cmath>

/// In seconds / 10, one stream of sound: a recording of 100 s that goes back, on or there and back.
TEST(StreamTimeline, KeepsAllTimestampsWhereTheClockIsToldLate) {
    constexpr int64_t kStep = kTicksPerSecond / 10, kStart = 2000 * kTicksPerSecond;
    constexpr int kBreak = 40, kUnits = 80;
    for (const int64_t seconds : {-1900, -11, -1, 11, 1900}) {
        // Units that come before the new clock is told, or behind it with timestamps of the old one.
        for (const int late : {-3, 0, 1, 3}) {
            if (late < 0 && std::abs(seconds) < 10) continue;
            SCOPED_TRACE(std::to_string(seconds) + " s, " + std::to_string(late));
            StreamTimeline timeline;
            timeline.Begin(kStart, 0);
            std::vector<int64_t> timestamps;
            int taken = 0;
            const auto take = [&] {
                for (; timeline.PrepareNext(); ++taken) {
                    const std::optional<int64_t> offset = timeline.TakeNextOffset();
                    if (!offset && taken >= kBreak + late && taken < kBreak) continue;
                    ASSERT_TRUE(offset) << taken;
                    EXPECT_EQ(timestamps[size_t(taken)] + *offset, taken * kStep) << taken;
                }
            };
            for (int i = 0; i < kUnits; ++i) {
                const int64_t time = kStart + i * kStep, jump = seconds * kTicksPerSecond;
                const bool isBehind = i >= kBreak, isTold = i >= kBreak + late;
                const int64_t clock = kStart + i / 2 * 2 * kStep;
                const int64_t told = isTold ? clock + jump : std::min(clock, kStart + (kBreak - 1) * kStep);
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

struct Stamped {
    char stream;  // p pictures, u pictures in any order, s sound
    double timestamp, clock;
    uint32_t breaks;
    std::optional<double> time;  // none where the timestamp is false
    bool isLoss = false;
};

constexpr const char* kHole = "a hole behind which the timestamps go on, and then a break";

/// In seconds; each unit lasts one.
TEST(StreamTimeline, JoinsRecordingsByTrueTimestamps) {
    const std::pair<const char*, std::vector<Stamped>> rows[] = {
        {"false in the second recording",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'p', 102, 101, 0, 1},
          {'s', 101.5, 101, 0, 0.5},
          {'p', 5001, 5000, 1, 2},
          {'s', 5000.8, 5000, 1, 1.8},
          {'p', 5002, 5001, 1, 3},
          {'s', 9000, 5001, 1, {}},
          {'p', 5003, 5002, 1, 4},
          {'s', 5002.8, 5002, 1, 3.8}}},
        {"false before the break",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'p', 102, 101, 0, 1},
          {'s', 1000, 101, 0, {}},
          {'p', 5001, 5000, 1, 2},
          {'s', 5000.8, 5000, 1, 1.8},
          {'p', 5002, 5001, 1, 3},
          {'s', 5001.8, 5001, 1, 2.8}}},
        {"false by some seconds before the break",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'p', 102, 101, 0, 1},
          {'s', 107.3, 101, 0, {}},
          {'p', 5001, 5000, 1, 2},
          {'s', 5000.8, 5000, 1, 1.8},
          {'p', 5002, 5001, 1, 3},
          {'s', 5001.8, 5001, 1, 2.8}}},
        {"false behind the break, whose clock is told late",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'p', 102, 101, 0, 1},
          {'s', 101.5, 101, 0, 0.5},
          {'s', 3000, 101, 0, {}},
          {'p', 5001, 5000, 1, 2},
          {'s', 5001.8, 5001, 1, 2.8},
          {'p', 5002, 5001, 1, 3},
          {'s', 5002.8, 5002, 1, 3.8},
          {'p', 5003, 5002, 1, 4}}},
        {"false by some seconds behind the break",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'p', 102, 101, 0, 1},
          {'s', 101.5, 101, 0, 0.5},
          {'p', 5001, 5000, 1, 2},
          {'s', 4995, 5000, 1, {}},
          {'p', 5002, 5001, 1, 3},
          {'s', 5001.8, 5001, 1, 2.8},
          {'p', 5003, 5002, 1, 4},
          {'s', 5002.8, 5002, 1, 3.8}}},
        {"pictures that pause before the second clock is told",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'p', 102, 101, 0, 1},
          {'s', 101.5, 101, 0, 0.5},
          {'p', 5001, 101, 0, 2},
          {'p', 5001.1, 101, 0, 2.1},
          {'s', 5000.8, 5000, 1, 1.8},
          {'s', 5001.8, 5001, 1, 2.8}}},
        {"several of the only stream that are false by some seconds",
         {{'s', 101, 100, 0, 0},
          {'s', 102, 101, 0, 1},
          {'s', 115, 102, 0, {}},
          {'s', 116, 103, 0, {}},
          {'s', 117, 104, 0, {}},
          {'s', 106, 105, 0, 5},
          {'s', 107, 106, 0, 6}}},
        {"several false ones in a row",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'p', 102, 101, 0, 1},
          {'s', 3000, 101, 0, {}},
          {'p', 103, 102, 0, 2},
          {'s', 3001, 102, 0, {}},
          {'p', 104, 103, 0, 3},
          {'s', 103.5, 103, 0, 2.5},
          {'p', 105, 104, 0, 4}}},
        {"several false ones at the end",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'p', 102, 101, 0, 1},
          {'s', 101.5, 101, 0, 0.5},
          {'p', 103, 102, 0, 2},
          {'s', 3000, 102, 0, {}},
          {'p', 104, 103, 0, 3},
          {'s', 3001, 103, 0, {}},
          {'s', 3002, 103.5, 0, {}},
          {'s', 3003, 104, 0, {}}}},
        {"all timestamps go back while the clock goes on",
         {{'p', 5001, 5000, 0, 0},
          {'s', 5000.5, 5000, 0, -0.5},
          {'p', 5002, 5001, 0, 1},
          {'s', 5001.5, 5001, 0, 0.5},
          {'p', 103, 5002, 0, 2},
          {'s', 102.5, 5002.5, 0, 1.5},
          {'p', 104, 5003, 0, 3},
          {'p', 105, 5004, 0, 4},
          {'s', 103.5, 5004.5, 0, 2.5},
          {'s', 104.5, 5005.5, 0, 3.5}}},
        {"all timestamps go back while the clock goes on, those of pictures first",
         {{'p', 5001, 5000, 0, 0},
          {'s', 5000.5, 5000, 0, -0.5},
          {'p', 5002, 5001, 0, 1},
          {'s', 5001.5, 5001, 0, 0.5},
          {'p', 103, 5002, 0, 2},
          {'s', 5002.5, 5002.5, 0, 1.5},
          {'s', 103.5, 5003, 0, 2.5},
          {'p', 104, 5003.5, 0, 3},
          {'s', 104.5, 5004, 0, 3.5},
          {'p', 105, 5004.5, 0, 4}}},
        {"all timestamps leave the clock, and come back to it",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'p', 102, 101, 0, 1},
          {'s', 101.5, 101, 0, 0.5},
          {'p', 5003, 102, 0, 2},
          {'s', 5002.5, 102.5, 0, 1.5},
          {'p', 5004, 103, 0, 3},
          {'s', 5003.5, 103.5, 0, 2.5},
          {'p', 105, 104, 0, 4},
          {'s', 104.5, 104.5, 0, 3.5},
          {'p', 106, 105, 0, 5},
          {'s', 105.5, 105.5, 0, 4.5},
          {'p', 107, 106, 0, 6},
          {'s', 106.5, 106.5, 0, 5.5}}},
        {"pictures that go back where the sound ends, while the clock goes on",
         {{'p', 5001, 5000, 0, 0},
          {'s', 5000.5, 5000, 0, -0.5},
          {'p', 5002, 5001, 0, 1},
          {'s', 5001.5, 5001, 0, 0.5},
          {'p', 103, 5002, 0, 2},
          {'s', 5002.5, 5002, 0, 1.5},
          {'p', 104, 5003.1, 0, 3},
          {'p', 105, 5004.1, 0, 4}}},
        {"pictures that go back, and sound that follows after a pause, while the clock goes on",
         {{'p', 5001, 5000, 0, 0},
          {'s', 5000.5, 5000, 0, -0.5},
          {'p', 5002, 5001, 0, 1},
          {'s', 5001.5, 5001, 0, 0.5},
          {'p', 103, 5002, 0, 2},
          {'s', 5002.5, 5002, 0, 1.5},
          {'p', 104, 5003, 0, 3},
          {'p', 105, 5004, 0, 4},
          {'p', 106, 5005, 0, 5},
          {'s', 106.5, 5006, 0, 5.5},
          {'p', 107, 5006, 0, 6},
          {'s', 107.5, 5007, 0, 6.5}}},
        {"sound that comes back at the end, while the clock stands still",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'p', 111, 100, 0, 10},
          {'p', 121, 100, 0, 20},
          {'p', 131, 100, 0, 30},
          {'p', 141, 100, 0, 40},
          {'p', 151, 100, 0, 50},
          {'p', 161, 100, 0, 60},
          {'s', 162.5, 100, 0, 61.5},
          {'s', 163.5, 100, 0, 62.5}}},
        {"a break before the first timestamp",
         {{'p', 0, 100, 0, 0}, {'p', 5001, 5000, 1, 0}, {'p', 5002, 5001, 1, 1}, {'p', 5003, 5002, 1, 2}}},
        {"two breaks, and a picture that is whole late",
         {{'p', 101, 100, 0, 0},
          {'s', 100.5, 100, 0, -0.5},
          {'s', 9000.8, 9000, 2, 1.8},
          {'p', 5001, 5000, 1, 1},
          {'p', 9001, 9000, 2, 2},
          {'s', 9001.8, 9001, 2, 2.8},
          {'p', 9002, 9001, 2, 3}}},
        {"sound that comes three seconds behind its pictures",
         {{'p', 103, 100, 0, 0},
          {'s', 100.5, 100, 0, -2.5},
          {'p', 104, 101, 0, 1},
          {'s', 101.5, 101, 0, -1.5},
          {'s', 102.5, 102, 0, -0.5},
          {'s', 103.5, 103, 0, 0.5},
          {'s', 104.5, 104, 0, 1.5},
          {'p', 5003, 5000, 1, 2.5},
          {'p', 5004, 5001, 1, 3.5},
          {'p', 5005, 5002, 1, 4.5},
          {'s', 5003, 5003, 1, 2.5},
          {'p', 5006, 5003, 1, 5.5},
          {'s', 5004, 5004, 1, 3.5}}},
        {"pictures far apart, without decoding times",
         {{'u', 100, 99, 0, 0},
          {'u', 104, 103, 0, 4},
          {'u', 102, 103, 0, 2},
          {'u', 101, 103, 0, 1},
          {'u', 103, 103, 0, 3},
          {'u', 107, 106, 0, 7}}},
        {"the same behind many pictures in order",
         [] {
             std::vector<Stamped> units;
             for (int i = 0; i < 30; ++i) units.push_back({'u', 100.0 + i, 99.0 + i, 0, i});
             for (const int i : {33, 31, 30, 32, 36})
                 units.push_back({'u', 100.0 + i, i < 36 ? 132.0 : 135.0, 0, i});
             return units;
         }()},
        {"a loss, and behind it false ones for which no clock is told",
         {{'s', 101, 100, 0, 0},
          {'s', 102, 101, 0, 1},
          {'s', 107, 106, 1, 6},
          {'s', 108, 107, 1, 7, true},
          {'s', 3000, 107, 1, 8, true},
          {'s', 3001, 107, 1, 9, true},
          {'s', 111, 110, 1, 10, true},
          {'s', 112, 111, 1, 11, true}}},
        {kHole,
         {{'p', 101, 100, 0, 0},
          {'p', 102, 101, 0, 1},
          {'p', 103, 102, 1, 2},
          {'p', 104, 103, 1, 3},
          {'p', 5001, 5000, 2, 4},
          {'p', 5002, 5001, 2, 5}}},
    };
    const auto toTicks = [](double seconds) { return std::llround(seconds * kTicksPerSecond); };
    for (const auto& [name, units] : rows) {
        SCOPED_TRACE(name);
        StreamTimeline timeline;
        timeline.Begin(toTicks(units[0].timestamp), 0);
        if (name == kHole) timeline.PassHole(toTicks(-4000), toTicks(4002));
        size_t taken = 0;
        const auto take = [&] {
            for (; timeline.PrepareNext(); ++taken) {
                const Stamped& unit = units[taken];
                const std::optional<int64_t> offset = timeline.TakeNextOffset();
                const auto time = offset ? std::optional(toTicks(unit.timestamp) + *offset) : std::nullopt;
                EXPECT_EQ(time, unit.time ? std::optional(toTicks(*unit.time)) : std::nullopt)
                    << unit.timestamp;
            }
        };
        for (const Stamped& unit : units) {
            using enum StreamTimeline::Unit::Kind;
            timeline.Add({.streamID = unit.stream,
                          .kind = unit.stream == 's' ? kSound : kPictures,
                          .timestamp = toTicks(unit.timestamp),
                          .hasDecodingTime = unit.stream != 'u',
                          .duration = kTicksPerSecond,
                          .clock = {toTicks(unit.clock), unit.breaks, unit.isLoss},
                          .contents = size_t(toTicks(unit.timestamp))});
            take();
        }
        timeline.Finish();
        take();
        EXPECT_EQ(taken, units.size());
    }
}
