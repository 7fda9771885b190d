#include "core/Errors.h"
#include "core/text/TCFString.h"
#include "core/threads/LXTime.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cmath>
#include <cstdlib>
#include <ctime>

namespace {

TEST(LXTime, DeadlinesBecomeSpans) {
    EXPECT_EQ(NanosecondsUntil(kLXTimeNow), 0);
    EXPECT_EQ(NanosecondsUntil(kLXTimeForever), INT64_MAX);
    EXPECT_EQ(NanosecondsUntil(GetCurrentLXTime() - 1), 0);
    const int64_t span = NanosecondsUntil(GetCurrentLXTime() + 3600'000'000'000);
    EXPECT_TRUE(span > 3500'000'000'000 && span <= 3600'000'000'000) << span;
}

TEST(LXTime, KnowsItsEpochs) {
    EXPECT_LT(std::fabs(GetCurrentAbsoluteTime() + 978307200.0 - double(time(nullptr))), 5);
    EXPECT_EQ(GetEpochOffset(0), 0);
    EXPECT_EQ(GetEpochOffset(2), 315964800);
    EXPECT_THROW(GetEpochOffset(1), LException);
}

TEST(LXTime, ShowsUTCAndLocalTime) {
    setenv("TZ", "EST5", 1);
    tzset();
    EXPECT_EQ(FormatUTCAndLocalTime(951782400), "2000-02-29 00:00:00 (UTC) 2000-02-28 19:00:00 (Local)");
    EXPECT_EQ(FormatUTCAndLocalTime(INT64_MAX), "");
    unsetenv("TZ");
    tzset();
}

TEST(Errors, CarryCodeMessageAndNumber) {
    const LException plain(-43), worded(-50, "Prüfung");
    EXPECT_EQ(plain.GetMessage(), "(ID=-43)");
    EXPECT_TRUE(std::string(worded.what()).starts_with("Prüfung at LXTimeTest.cpp:")) << worded.what();
    EXPECT_NE(plain.GetID(), worded.GetID());
    EXPECT_EQ(LException(worded).GetID(), worded.GetID());
    EXPECT_THROW(GetOptionalValue(std::optional<int>()), LException);
    EXPECT_EQ(StatusFromErrno(EACCES), -5000);
    EXPECT_EQ(StatusFromErrno(EINTR), -50);
    EXPECT_EQ(StatusFromErrno(ESPIPE), kErrCannotSeek);
    for (const int gone : {ESTALE, ENOTCONN, EHOSTDOWN}) EXPECT_EQ(StatusFromErrno(gone), kErrNoSuchVolume);
}

}  // namespace
