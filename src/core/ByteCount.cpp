/*
 * Turns a byte count into a short localized text in decimal units, 1000 to the step. Counts from a
 * megabyte up get at most one decimal, smaller ones are whole numbers of kilobytes or bytes.
 */
#include "core/ByteCount.h"

#include <unicode/decimfmt.h>

#include <memory>

namespace {

constexpr int kUnits = 4010;
// The values are indexes into the localized strings of kUnits, so they must match the order there.
enum Unit { kTerabytes = 1, kGigabytes = 2, kMegabytes = 3, kKilobytes = 4, kBytes = 5 };

TCFString WithUnit(Unit unit, const TCFString& number) {
    return TCFString::Format(GetLocalizedString(kUnits, unit), number);
}

TCFString FormatFraction(double number) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::DecimalFormatSymbols symbols(status);
    const icu::DecimalFormat format(u"#,##0.#", symbols, status);
    icu::UnicodeString text;
    // If ICU reports an error, the number stays empty.
    if (U_SUCCESS(status)) format.format(number, text);
    return TCFString(std::u16string(text.getBuffer(), size_t(text.length())));
}

}  // namespace

TCFString FormatByteCount(int64_t count, bool allowBytes) {
    constexpr int64_t kBase = 1000;
    struct Step {
        int64_t from;
        Unit unit;
    };
    // Largest first, as the first threshold reached decides. 1,234,567 is divided down to 1234
    // thousandths of a megabyte, then to 1.234, and shows 1.2.
    for (const Step& step : {Step{kBase * kBase * kBase * kBase, kTerabytes},
                             Step{kBase * kBase * kBase, kGigabytes}, Step{kBase * kBase, kMegabytes}}) {
        if (count >= step.from)
            return WithUnit(step.unit, FormatFraction(double(count / (step.from / kBase)) / kBase));
    }
    // 9,999 is still shown in bytes, 10,000 as 10 kilobytes. Without allowBytes, 999 becomes 0
    // kilobytes.
    if (allowBytes && count < 10 * kBase) return WithUnit(kBytes, TCFString::Format("%lld", count));
    return WithUnit(kKilobytes, TCFString::Format("%lld", count / kBase));
}
