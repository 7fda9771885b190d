// Moments and deadlines.
#pragma once

#include <cstdint>
#include <string>

/// Nanoseconds since 1970-01-01 by the wall clock; the type of every deadline.
using LXTime = int64_t;

constexpr LXTime kLXTimeNow = INT64_MIN;      // do not wait, try once
constexpr LXTime kLXTimeForever = INT64_MAX;  // no limit

LXTime GetCurrentLXTime();

/// How long a wait for the deadline may take from now on, in nanoseconds of the steady clock: at least 0,
/// INT64_MAX for no limit. A wait asks once, when it begins.
int64_t NanosecondsUntil(LXTime deadline);

/// Seconds since 2001-01-01 00:00:00 GMT, as files, property lists and metadata have them; 0 means missing.
/// "Now" is the wall clock at the program's start plus the steady clock, so that spans can be measured with
/// it.
double GetCurrentAbsoluteTime();
constexpr double kAbsoluteTimeFrom1970 = 978307200.0;

/// Seconds to add to a count since an epoch to get seconds since 1970. Code 0 is 1970, 2 the GPS epoch.
int64_t GetEpochOffset(int code);

/// "%s (UTC) %s (Local)" of a moment in seconds since 1970; empty when the calendar cannot show it.
std::string FormatUTCAndLocalTime(int64_t seconds);
