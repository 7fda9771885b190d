#include "core/text/ByteCount.h"

#include "core/Texts.h"

#include <unicode/decimfmt.h>

#include <memory>

namespace {

TCFString WithUnit(TextID unit, const TCFString& number) {
    return TCFString::Format(GetText(unit), number);
}

TCFString FormatFraction(double number) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::DecimalFormatSymbols symbols(status);
    const icu::DecimalFormat format(u"#,##0.#", symbols, status);
    icu::UnicodeString text;
    if (U_SUCCESS(status)) format.format(number, text);
    return TCFString(std::u16string(text.getBuffer(), size_t(text.length())));
}

}  // namespace

TCFString FormatByteCount(int64_t count, bool allowBytes) {
    constexpr int64_t kBase = 1000;
    struct Step {
        int64_t from;
        TextID unit;
    };
    for (const Step& step :
         {Step{kBase * kBase * kBase * kBase, texts::kTerabytes},
          Step{kBase * kBase * kBase, texts::kGigabytes}, Step{kBase * kBase, texts::kMegabytes}}) {
        if (count >= step.from)
            return WithUnit(step.unit, FormatFraction(double(count / (step.from / kBase)) / kBase));
    }
    if (allowBytes && count < 10 * kBase) return WithUnit(texts::kBytes, TCFString::Format("%lld", count));
    return WithUnit(texts::kKilobytes, TCFString::Format("%lld", count / kBase));
}
