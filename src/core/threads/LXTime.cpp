#include "core/threads/LXTime.h"

#include "core/Errors.h"

#include <time.h>

#include <chrono>

namespace {

double SecondsOf(clockid_t clock) {
    timespec now;
    clock_gettime(clock, &now);
    return double(now.tv_sec) + double(now.tv_nsec) / 1e9;
}

std::string FormatCalendarTime(const tm& calendar) {
    char text[64];
    return std::string(text, strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &calendar));
}

}  // namespace

LXTime GetCurrentLXTime() {
    using namespace std::chrono;
    return duration_cast<nanoseconds>(system_clock::now().time_since_epoch()).count();
}

int64_t NanosecondsUntil(LXTime deadline) {
    if (deadline == kLXTimeForever) return INT64_MAX;
    const LXTime now = GetCurrentLXTime();
    return deadline > now ? deadline - now : 0;
}

double GetCurrentAbsoluteTime() {
    // The clock since boot goes on while the computer sleeps, so dates stay right after it.
    static const double start = SecondsOf(CLOCK_REALTIME) - SecondsOf(CLOCK_BOOTTIME) - kAbsoluteTimeFrom1970;
    return start + SecondsOf(CLOCK_BOOTTIME);
}

int64_t GetEpochOffset(int code) {
    switch (code) {
        case 0:
            return 0;
        case 2:
            return 315964800;  // 1980-01-06, without leap seconds
        default:
            ThrowLException(kErrBadParameter);
    }
}

std::string FormatUTCAndLocalTime(int64_t seconds) {
    const time_t moment = seconds;
    tm utc, local;
    if (!gmtime_r(&moment, &utc) || !localtime_r(&moment, &local)) return {};
    return FormatCalendarTime(utc) + " (UTC) " + FormatCalendarTime(local) + " (Local)";
}
