/*
 * Turns the dates and clock times of service information into seconds: the day number becomes a
 * calendar date, packed decimal digits become a time of day, and SIUTCTimeToTime joins both and
 * applies the context's shift.
 */
#include "Lib/AV/ts/SITime.h"

#include "core/threads/LXTime.h"

#include <time.h>

namespace av {

/// Two decimal digits; nibbles above 9 count with their value.
static int BCD(uint32_t digits) {
    return int(digits >> 4 & 15) * 10 + int(digits & 15);
}

int BCDHHMMToMinutes(uint16_t bcd) {
    return BCD(bcd >> 8) * 60 + BCD(bcd);
}

int BCDHHMMSSToSeconds(uint32_t bcd) {
    return BCD(bcd >> 16) * 3600 + BCD(bcd >> 8) * 60 + BCD(bcd);
}

// Day 45218 gives year 82, month 10 and day 6, so 1982-09-06.
SIDate MJDToDate(int mjd) {
    const int64_t year = (100 * int64_t(mjd) - 1507820) / 36525;
    const int64_t month = (10000 * (mjd - 1461 * year / 4) - 149561000) / 306001;
    const int64_t day = mjd - 14956 - 36525 * year / 100 - 306001 * month / 10000;
    // January and February come out as months 14 and 15 of the year before.
    const int nextYear = month == 14 || month == 15;
    return {int(year) + nextYear, int(month) - 1 - 12 * nextYear, int(day)};
}

int64_t SIUTCTimeToTime(const SIUTCTime& utc, uint32_t contextFlags) {
    const SIDate date = MJDToDate(utc.mjd);
    tm calendar{};
    calendar.tm_year = date.yearSince1900;
    calendar.tm_mon = date.month - 1;
    calendar.tm_mday = date.day;
    const int64_t seconds = timegm(&calendar) + BCDHHMMSSToSeconds(utc.bcdHHMMSS) + GetEpochOffset(0);
    // The shift is undone to reach UTC.
    if (contextFlags & kContextModeTwo) return seconds + 10800;
    if (contextFlags & kContextModeOne) return seconds - 32400;
    return seconds;
}

int64_t GPSSecondsToTime(uint32_t gpsSeconds) {
    return int64_t(gpsSeconds) + GetEpochOffset(2);
}

}  // namespace av
