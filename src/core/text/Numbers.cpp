/*
 * Writes a double with a fixed number of decimals and the user's decimal separator, which is asked
 * of ICU on the first call and kept for the rest of the run.
 */
#include "core/text/Numbers.h"

#include "platform/base/Locale.h"

#include <unicode/dcfmtsym.h>

#include <cstdio>

const TCFString& GetLocaleDecimalSeparator() {
    static const TCFString separator = [] {
        UErrorCode status = U_ZERO_ERROR;
        const icu::DecimalFormatSymbols symbols(icu::Locale(platform::GetUserLocale().c_str()), status);
        std::string text;
        if (U_SUCCESS(status))
            symbols.getSymbol(icu::DecimalFormatSymbols::kDecimalSeparatorSymbol).toUTF8String(text);
        return TCFString(text.empty() ? "." : text);
    }();
    return separator;
}

TCFString FormatDecimal(double value, int decimals) {
    char digits[64];
    std::snprintf(digits, sizeof digits, "%.*f", decimals, value);
    const std::string text(digits);
    // With 1234.5 and two decimals the text is "1234.50" and point is 4; the separator then
    // replaces that one character.
    const size_t point = text.find_first_not_of("-0123456789");
    if (point == text.npos) return text;
    return TCFString(text.substr(0, point)) + GetLocaleDecimalSeparator() + TCFString(text.substr(point + 1));
}
