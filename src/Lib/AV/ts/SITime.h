// Times of service information. Results are seconds in the program's global time base.
#pragma once

#include <cstdint>

namespace av {

constexpr uint32_t kContextModeOne = 0x04;  // times are nine hours ahead of UTC
constexpr uint32_t kContextModeTwo = 0x08;  // times are three hours behind it; wins over the other

int BCDHHMMToMinutes(uint16_t bcd);
int BCDHHMMSSToSeconds(uint32_t bcd);  // the low 24 bits

struct SIDate {
    int yearSince1900, month, day;
    bool operator==(const SIDate&) const = default;
};
/// Exact from 1900-03-01 to 2100-02-28.
SIDate MJDToDate(int mjd);

struct SIUTCTime {
    int32_t mjd;
    uint32_t bcdHHMMSS;
};
int64_t SIUTCTimeToTime(const SIUTCTime& utc, uint32_t contextFlags);
/// No leap seconds are taken off.
int64_t GPSSecondsToTime(uint32_t gpsSeconds);

}  // namespace av
