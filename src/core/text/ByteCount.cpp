#include "core/text/ByteCount.h"

#include "core/Texts.h"
#include "platform/base/Locale.h"

#include <unicode/decimfmt.h>

namespace {

TCFString WithUnit(TextID unit, const TCFString& number) {
    return TCFString::Format(GetText(unit), number);
}

TCFString FormatFraction(double number) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::DecimalFormatSymbols symbols(icu::Locale(platform::GetUserLocale().c_str()), status);
    const icu::DecimalFormat format(u"#,##0.#", symbols, status);
    icu::UnicodeString text;
    if (U_SUCCESS(status)) format.format(number, text);
    return TCFString(std::u16string(text.getBuffer(), size_t(text.length())));
}

}  // namespace

TCFString FormatByteCount(int64_t count, bool allowBytes, bool isBase1024) {
    const int64_t base = isBase1024 ? 1024 : 1000;
    struct Step {
        int64_t from;
        TextID unit;
    };
    for (const Step& step :
         {Step{base * base * base * base, texts::kTerabytes}, Step{base * base * base, texts::kGigabytes},
          Step{base * base, texts::kMegabytes}}) {
        if (count >= step.from)
            return WithUnit(step.unit, FormatFraction(double(count / (step.from / base)) / base));
    }
    if (allowBytes && count < 10 * base) return WithUnit(texts::kBytes, TCFString::Format("%lld", count));
    return WithUnit(texts::kKilobytes, TCFString::Format("%lld", count / base));
}
