/*
 * Formats byte counts under different locales and compares the text, covering decimal and
 * 1024-based units, plain bytes, and the decimal and grouping marks.
 */
#include "core/text/ByteCount.h"

#include <gtest/gtest.h>

#include <cstdlib>

TEST(ByteCount, TakesTheUnitFromTheSizeAndTheMarksFromTheLocale) {
    const struct {
        const char* locale;
        int64_t count;
        bool allowBytes, isBase1024;
        const char* text;
    } cases[] = {{"C", 1'500'000, false, false, "1.5 MB"},
                 {"C", 1'500'000, false, true, "1.4 MB"},
                 {"C", 9'000, true, false, "9000 bytes"},
                 {"C", 20'000, true, false, "20 KB"},
                 {"C", 2'000'000'000, false, false, "2 GB"},
                 {"de_DE.UTF-8", 1'234'500'000'000'000, false, false, "1.234,5 TB"}};
    setenv("LC_ALL", "", 1);  // empty counts as not set
    for (const auto& each : cases) {
        // The locale must be looked up on each call, as it changes between cases. 1,500,000 /
        // 1,048,576 is about 1.43, hence "1.4 MB" with base 1024.
        setenv("LC_MESSAGES", each.locale, 1);
        EXPECT_EQ(FormatByteCount(each.count, each.allowBytes, each.isBase1024).GetUTF8CString(), each.text);
    }
    unsetenv("LC_MESSAGES");
}
