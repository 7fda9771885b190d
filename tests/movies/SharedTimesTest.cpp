#include "movies/SharedTimes.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(SharedTimes, PicturesGoUpToTheNextTimestampButNotIntoAPause) {
    std::vector<int64_t> times = {0, 0, 80, 120, 161, 200, 200, 60000, 60040, 60040};
    EXPECT_TRUE(SpreadSharedTimes(times, 1000, 25));
    EXPECT_THAT(times, ElementsAre(0, 40, 80, 120, 161, 200, 280, 60000, 60040, 60080));
    EXPECT_FALSE(SpreadSharedTimes(times, 1000, 25));

    std::vector<int64_t> risingByTicks = {0, 1, 2, 3, 14400, 14401};
    EXPECT_TRUE(SpreadSharedTimes(risingByTicks, 90000, 25));
    EXPECT_THAT(risingByTicks, ElementsAre(0, 3600, 7200, 10800, 14400, 18000));

    std::vector<int64_t> still = {7, 7, 7};
    EXPECT_TRUE(SpreadSharedTimes(still, 1000, 50));
    EXPECT_THAT(still, ElementsAre(7, 27, 47));
}
