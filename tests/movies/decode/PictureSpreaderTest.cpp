#include "movies/decode/FrameReader.h"
#include "movies/decode/PictureSpreader.h"

#include <gmock/gmock.h>

namespace {

constexpr int64_t kMillisecond = kReaderTimeScale / 1000;

/// In milliseconds.
std::vector<int64_t> SpreadTimes(const std::vector<int64_t>& times) {
    PictureSpreader spreader(40 * kMillisecond);
    std::vector<int64_t> spread;
    const auto takeReady = [&] {
        for (const TimedPicture& picture : spreader.TakeReady())
            spread.push_back(picture.time / kMillisecond);
    };
    for (const int64_t time : times) {
        spreader.Add({{}, time * kMillisecond});
        takeReady();
    }
    spreader.Finish();
    takeReady();
    return spread;
}

}  // namespace

TEST(PictureSpreader, GivesPicturesRoomWhoseTimestampsLeaveNone) {
    const struct {
        const char* what;
        std::vector<int64_t> times, spread;
    } kFilms[] = {
        {"healthy and uneven", {0, 40, 41, 100, 9000, 9001}, {0, 40, 41, 100, 9000, 9001}},
        {"four each, and the end", {0, 0, 0, 0, 200, 200}, {0, 50, 100, 150, 200, 240}},
        {"a pause", {0, 0, 5000, 5040}, {0, 100, 5000, 5040}},
        {"half of the times are counted", {0, 40, 0, 40, 160}, {0, 40, 80, 120, 160}},
        {"twice the rate that was stated", {0, 0, 20, 40, 60, 80}, {0, 16, 32, 48, 64, 80}},
        {"a clock that begins again", {5000, 5040, 0, 40}, {5000, 5040, 0, 40}},
    };
    // Nothing waits for ever.
    EXPECT_THAT(SpreadTimes(std::vector<int64_t>(100, 0)), testing::SizeIs(100));
    for (const auto& [what, times, spread] : kFilms) EXPECT_EQ(SpreadTimes(times), spread) << what;
}

// Joined recordings may overlap a little.
TEST(PictureSpreader, GivesPicturesRoomAlsoBehindAnotherDecodersLast) {
    PictureSpreader spreader(40 * kMillisecond);
    std::vector<int64_t> times;
    for (const std::vector<int64_t>& recording : {std::vector<int64_t>{0, 40, 80}, {40, 80, 120, 160, 200}}) {
        for (const int64_t time : recording) spreader.Add({{}, time * kMillisecond});
        spreader.Finish();
        for (const TimedPicture& picture : spreader.TakeReady()) times.push_back(picture.time / kMillisecond);
    }
    EXPECT_EQ(times, (std::vector<int64_t>{0, 40, 80, 100, 120, 140, 160, 200}));
}
