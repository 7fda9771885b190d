// TCFString::Format: printf's directives over arguments that know their type.
#include "core/text/TCFString.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <vector>

namespace {

// %[argument$][flags][width][.precision][size]conversion
struct Directive {
    int argument = 0;  // from 1; 0 for the next one
    bool left = false, zeros = false, plus = false, blank = false, alternate = false;
    int width = 0;
    // -1 means none was given; a point without digits means 0.
    int precision = -1;
    char16_t conversion = 0;

    /// Reads on from behind the percent sign; nothing when the directive is malformed.
    static std::optional<Directive> Read(const std::u16string& format, size_t& at) {
        Directive result;
        const size_t start = at;
        // A number is an argument only if "$" follows; otherwise it is read again as flags and
        // width, so "%05d" has the flag for zeros and the width 5, not an argument 5.
        const std::optional<int> number = ReadNumber(format, at);
        if (number && *number > 0 && at < format.size() && format[at] == u'$') {
            result.argument = *number;
            ++at;
        } else {
            at = start;
        }
        for (; at < format.size(); ++at) {
            if (format[at] == u'-')
                result.left = true;
            else if (format[at] == u'0')
                result.zeros = true;
            else if (format[at] == u'+')
                result.plus = true;
            else if (format[at] == u' ')
                result.blank = true;
            else if (format[at] == u'#')
                result.alternate = true;
            else
                break;
        }
        const std::optional<int> width = ReadNumber(format, at);
        if (!width) return std::nullopt;
        result.width = *width;
        if (at < format.size() && format[at] == u'.') {
            const std::optional<int> precision = ReadNumber(format, ++at);
            if (!precision) return std::nullopt;
            result.precision = *precision;
        }
        // The arguments know their own size.
        while (at < format.size() && std::u16string_view(u"hlLqjzt").find(format[at]) != std::u16string::npos)
            ++at;
        // A format that ends within a directive is malformed.
        if (at == format.size()) return std::nullopt;
        // at moves past the conversion, so the caller goes on with the text behind the directive.
        result.conversion = format[at++];
        return result;
    }

private:
    /// 0 without digits; nothing beyond what a person could mean.
    static std::optional<int> ReadNumber(const std::u16string& format, size_t& at) {
        // Width and precision stay at 999 or less, which the buffer in Real counts on, and number
        // can't overflow, since it is tested after each digit.
        constexpr int kMaxValue = 999;
        int number = 0;
        for (; at < format.size() && format[at] >= u'0' && format[at] <= u'9'; ++at) {
            number = number * 10 + (format[at] - u'0');
            if (number > kMaxValue) return std::nullopt;
        }
        return number;
    }
};

std::u16string Widen(std::string_view ascii) {
    return std::u16string(ascii.begin(), ascii.end());
}

std::u16string Pad(std::u16string text, const Directive& directive) {
    // The min keeps the difference from wrapping when the text is wider than the field: width 5
    // and 8 units give 5 - 5 = 0, so nothing is cut. Width counts UTF-16 units.
    const size_t missing = size_t(directive.width) - std::min(size_t(directive.width), text.size());
    return directive.left ? text.append(missing, u' ') : text.insert(0, missing, u' ');
}

std::u16string Number(std::string digits, std::string sign, bool mayHaveZeros, const Directive& directive) {
    const size_t length = sign.size() + digits.size();
    // Zeros go between the sign and the digits: "%06d" of -42 has a length of 3, gets 3 zeros and
    // becomes "-00042". The left flag wins over them, and Pad then fills up with blanks.
    if (mayHaveZeros && directive.zeros && !directive.left && length < size_t(directive.width)) {
        digits.insert(0, size_t(directive.width) - length, '0');
    }
    return Pad(Widen(sign + digits), directive);
}

std::string Sign(bool negative, const Directive& directive) {
    // Plus wins over blank when both flags are given.
    return negative ? "-" : directive.plus ? "+" : directive.blank ? " " : "";
}

std::u16string Integer(int64_t value, size_t size, const Directive& directive) {
    const bool isSigned = directive.conversion == u'd' || directive.conversion == u'i';
    const int base = directive.conversion == u'x' || directive.conversion == u'X' ? 16
                     : directive.conversion == u'o'                               ? 8
                                                                                  : 10;
    uint64_t magnitude = uint64_t(value);
    // Negating as unsigned holds for the smallest int64_t too, whose magnitude has no int64_t.
    if (isSigned && value < 0) magnitude = 0 - magnitude;
    // The value was widened to 64 bits with its sign; cutting it back makes an int of -1 show as
    // ffffffff under %x, not as sixteen f's.
    if (!isSigned && size <= 4) magnitude = uint32_t(magnitude);
    char digits[64];
    std::string text(digits, std::to_chars(digits, std::end(digits), magnitude, base).ptr);
    // Precision is the least number of digits: "%.5d" of 42 gives "00042". It also turns off the
    // zeros flag below.
    if (directive.precision > int(text.size()))
        text.insert(0, size_t(directive.precision) - text.size(), '0');
    std::string sign = isSigned ? Sign(value < 0, directive) : "";
    // As a part of the sign the prefix stays before padding zeros: "%#06x" of 255 gives "0x00ff".
    // Zero gets no prefix.
    if (base == 16 && directive.alternate && magnitude) sign = "0x";
    if (directive.conversion == u'X') {
        for (std::string* part : {&text, &sign}) {
            for (char& c : *part) c = char(c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c);
        }
    }
    return Number(std::move(text), std::move(sign), directive.precision < 0, directive);
}

std::u16string Real(double value, const Directive& directive) {
    const std::chars_format style = directive.conversion == u'f'   ? std::chars_format::fixed
                                    : directive.conversion == u'e' ? std::chars_format::scientific
                                                                   : std::chars_format::general;
    const int precision = directive.precision < 0 ? 6 : directive.precision;
    char digits[1400];  // 309 digits before the point, 999 behind it
    // The sign is taken off here and read with signbit, so that Number can put zeros behind it and
    // -0.0 keeps its minus.
    char* const end = std::to_chars(digits, std::end(digits), std::fabs(value), style, precision).ptr;
    // Infinity and NaN get blanks instead of zeros.
    return Number(std::string(digits, size_t(end - digits)), Sign(std::signbit(value), directive),
                  std::isfinite(value), directive);
}

/// The argument as the directive shows it; nothing when the two don't fit together.
std::optional<std::u16string> Show(const TCFString::Argument& argument, const Directive& directive) {
    // Types aren't converted: an integer under %f or a real number under %d gives nothing, and
    // FormatArguments then returns the empty text.
    const auto& value = argument.value();
    switch (directive.conversion) {
        case u'd':
        case u'i':
        case u'u':
        case u'x':
        case u'X':
        case u'o':
            if (const auto* integer = std::get_if<int64_t>(&value))
                return Integer(*integer, argument.size(), directive);
            return std::nullopt;
        case u'c':
        case u'C':
            if (const auto* unit = std::get_if<int64_t>(&value)) return Pad({char16_t(*unit)}, directive);
            return std::nullopt;
        case u'f':
        case u'e':
        case u'g':
            if (const auto* real = std::get_if<double>(&value)) return Real(*real, directive);
            return std::nullopt;
        case u's':
        case u'@':
            if (const auto* bytes = std::get_if<std::string>(&value)) {
                // For a string in bytes the precision counts bytes and applies before decoding; a
                // TCFString is shown whole.
                const size_t count = directive.precision < 0 ? bytes->size() : size_t(directive.precision);
                return Pad(TCFString::FromDamagedUTF8(bytes->substr(0, count)).GetUTF16(), directive);
            }
            if (const auto* text = std::get_if<TCFString>(&value)) return Pad(text->GetUTF16(), directive);
            return std::nullopt;
        default:
            return std::nullopt;
    }
}

}  // namespace

TCFString TCFString::FormatArguments(const TCFString& format, std::initializer_list<Argument> arguments) {
    const std::u16string& units = format.GetUTF16();
    std::u16string result;
    size_t next = 0;
    for (size_t at = 0; at < units.size();) {
        if (units[at] != u'%') {
            result += units[at++];
            continue;
        }
        const std::optional<Directive> directive = Directive::Read(units, ++at);
        // One misfit drops what was already written: a translated format gives the full text or
        // none.
        if (!directive) return kEmpty;
        // Tested before an argument is chosen, so "%%" uses none up.
        if (directive->conversion == u'%') {
            result += u'%';
            continue;
        }
        // Numbered directives leave next alone: "%2$@ %@" shows the second argument, then the
        // first.
        const size_t index = directive->argument ? size_t(directive->argument) - 1 : next++;
        if (index >= arguments.size()) return kEmpty;
        const std::optional<std::u16string> shown = Show(arguments.begin()[index], *directive);
        if (!shown) return kEmpty;
        result += *shown;
    }
    return TCFString(std::move(result));
}
