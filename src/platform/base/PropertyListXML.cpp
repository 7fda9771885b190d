// Property lists as XML.
#include "platform/base/Base64.h"
#include "platform/base/PropertyListFormats.h"
#include "platform/base/XmlParser.h"

#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <utility>

namespace platform {

namespace {

using std::chrono::sys_days;

// Dates are counted from this day, as PropertyDate holds them.
constexpr sys_days kEpoch = std::chrono::year(2001) / 1 / 1;
constexpr double kSecondsOfDay = 86400;

struct NotAPropertyList {};

// The result is a view into the given text. Blanks alone give an empty one, which the readers of
// numbers and dates refuse.
std::string_view Trimmed(std::string_view text) {
    constexpr const char* kBlanks = " \t\r\n";
    const size_t start = text.find_first_not_of(kBlanks);
    return start == text.npos ? "" : text.substr(start, text.find_last_not_of(kBlanks) - start + 1);
}

// Accepts a number only if it uses up the text and fits the type: "12a" and, for int64_t,
// 9223372036854775808 both give nothing. The style is the base for integers.
template <class T, class... Style>
std::optional<T> ReadWhole(std::string_view text, Style... style) {
    T value{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, style...);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return value;
}

PropertyValue ReadReal(std::string_view text) {
    // std::from_chars takes a minus sign but no plus sign.
    if (text.starts_with('+')) text.remove_prefix(1);
    if (const auto value = ReadWhole<double>(text)) return *value;
    throw NotAPropertyList();
}

PropertyValue ReadInteger(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    if (text.starts_with("0x") || text.starts_with("0X")) {
        // Read as unsigned, so that all 64 bits can be given: 0xFFFFFFFFFFFFFFFF becomes -1.
        if (const auto value = ReadWhole<uint64_t>(text.substr(2), 16)) return int64_t(*value);
        throw NotAPropertyList();
    }
    if (const auto value = ReadWhole<int64_t>(text, 10)) return *value;
    // The integer may have failed for its size or for its form. Only digits and minus signs go on
    // to become a real number, so "1.5" is refused here although ReadReal would take it.
    if (text.find_first_not_of("-0123456789") != text.npos) throw NotAPropertyList();
    return ReadReal(text);  // beyond 64 bits
}

// "2001-01-01T00:00:00Z"
PropertyValue ReadDate(std::string_view text) {
    constexpr std::string_view kForm = "dddd-dd-ddTdd:dd:ddZ";
    // Lengths must match as well. Once the form fits, the pieces read below are all digits, so the
    // results of ReadWhole can be used without a test.
    const bool fits = std::equal(text.begin(), text.end(), kForm.begin(), kForm.end(), [](char c, char form) {
        return form == 'd' ? c >= '0' && c <= '9' : c == form;
    });
    if (!fits) throw NotAPropertyList();
    const auto number = [&](size_t at, size_t count) { return *ReadWhole<int>(text.substr(at, count), 10); };
    const std::chrono::year_month_day day(std::chrono::year(number(0, 4)),
                                          std::chrono::month(unsigned(number(5, 2))),
                                          std::chrono::day(unsigned(number(8, 2))));
    // Refuses days that the calendar lacks, such as 2001-02-30.
    if (!day.ok()) throw NotAPropertyList();
    const double seconds = number(11, 2) * 3600.0 + number(14, 2) * 60.0 + number(17, 2);
    // "2001-01-02T00:01:00Z" gives 1 * 86400 + 60 = 86460.
    return PropertyDate{double((sys_days(day) - kEpoch).count()) * kSecondsOfDay + seconds};
}

// Keeps a stack of the open elements. A container gathers its children while it is open; at its
// end it is taken off the stack and placed in its parent like a plain value. What has no parent
// but plist becomes the result.
class Reader : public XMLHandler {
public:
    std::optional<PropertyValue> TakeResult() { return std::move(result_); }

    void StartElement(const char* name, const char* const*) override {
        open_.push_back({name, {}, {}, {}});
        // Drops the blanks between the tags, which would otherwise become part of this element's
        // text.
        text_.clear();
    }

    // Appends, so text that comes in several pieces is joined.
    void Characters(std::string_view text) override { text_ += text; }

    void EndElement() override {
        // Taken off the stack first, so that the back of the stack is the parent from here on.
        Element element = std::move(open_.back());
        open_.pop_back();
        const std::string text = std::exchange(text_, {});
        // Its content has already become the result in Place.
        if (element.name == "plist") return;
        if (element.name == "key") {
            if (open_.empty() || open_.back().name != "dict") throw NotAPropertyList();
            open_.back().key = text;
            return;
        }
        Place(ReadValue(element, text));
    }

private:
    struct Element {
        std::string name;
        PropertyArray array;
        PropertyDictionary dictionary;
        std::optional<std::string> key;  // the one whose value comes next
    };

    static PropertyValue ReadValue(Element& element, const std::string& text) {
        if (element.name == "dict") return std::move(element.dictionary);
        if (element.name == "array") return std::move(element.array);
        // Strings keep their blanks; numbers and dates are trimmed.
        if (element.name == "string") return text;
        if (element.name == "integer") return ReadInteger(Trimmed(text));
        if (element.name == "real") return ReadReal(Trimmed(text));
        if (element.name == "true") return true;
        if (element.name == "false") return false;
        if (element.name == "date") return ReadDate(Trimmed(text));
        if (element.name == "data") {
            // Data that cannot be decoded falls through to the throw below.
            if (auto data = DecodeBase64(text)) return std::move(*data);
        }
        throw NotAPropertyList();
    }

    void Place(PropertyValue value) {
        if (open_.empty() || open_.back().name == "plist") {
            // There can be one topmost value; a second one makes the list invalid.
            if (result_) throw NotAPropertyList();
            result_ = std::move(value);
        } else if (open_.back().name == "array") {
            open_.back().array.push_back(std::move(value));
        } else if (open_.back().name == "dict" && open_.back().key) {
            // Taking the key away makes a following value without a key of its own fail. A
            // repeated key replaces the earlier value.
            open_.back().dictionary[*std::exchange(open_.back().key, std::nullopt)] = std::move(value);
        } else {
            throw NotAPropertyList();
        }
    }

    std::vector<Element> open_;
    std::string text_;
    std::optional<PropertyValue> result_;
};

class Writer {
public:
    std::string TakeText() { return std::move(out_); }

    // An empty value matches no branch and writes nothing, so in an array the later items move up.
    void Write(const PropertyValue& value, int level) {
        if (const auto* boolean = value.As<bool>()) {
            Line(level, *boolean ? "<true/>" : "<false/>");
        } else if (const auto* integer = value.As<int64_t>()) {
            Line(level, "<integer>" + std::to_string(*integer) + "</integer>");
        } else if (const auto* real = value.As<double>()) {
            // The shortest digits that read back as the same number; a double needs at most 24
            // characters.
            char digits[32];
            Line(level, "<real>" + std::string(digits, std::to_chars(digits, std::end(digits), *real).ptr) +
                            "</real>");
        } else if (const auto* text = value.As<std::string>()) {
            Line(level, "<string>" + Escaped(*text) + "</string>");
        } else if (const auto* date = value.As<PropertyDate>()) {
            Line(level, "<date>" + DateText(date->seconds) + "</date>");
        } else if (const auto* data = value.As<PropertyData>()) {
            Line(level, "<data>" + EncodeBase64(*data) + "</data>");
        } else if (const auto* array = value.As<PropertyArray>()) {
            Line(level, "<array>");
            for (const PropertyValue& item : *array) Write(item, level + 1);
            Line(level, "</array>");
        } else if (const auto* dictionary = value.As<PropertyDictionary>()) {
            Line(level, "<dict>");
            for (const auto& [key, item] : *dictionary) {
                // The key has to go too, or it would stand without a value.
                if (item.IsEmpty()) continue;
                Line(level + 1, "<key>" + Escaped(key) + "</key>");
                Write(item, level + 1);
            }
            Line(level, "</dict>");
        }
    }

private:
    void Line(int level, std::string_view text) {
        out_.append(size_t(level), '\t').append(text).append(1, '\n');
    }

    // XML has no place for most control characters: they show as U+FFFD.
    static std::string Escaped(const std::string& text) {
        std::string result;
        const int32_t length = int32_t(text.size());
        for (int32_t at = 0; at < length;) {
            const int32_t start = at;
            UChar32 character;
            U8_NEXT(text.data(), at, length, character);
            const bool control =
                character < 0x20 && character != '\t' && character != '\n' && character != '\r';
            // U8_NEXT gives a negative number for malformed bytes. U+FFFE and U+FFFF are no XML
            // characters either.
            if (character < 0 || control || character == 0xFFFE || character == 0xFFFF)
                result += "\uFFFD";
            else if (character == '&')
                result += "&amp;";
            else if (character == '<')
                result += "&lt;";
            else if (character == '>')
                result += "&gt;";
            else if (character == '\r')
                result += "&#13;";  // a plain one would come back as a line feed
            else
                result.append(text, size_t(start), size_t(at - start));
        }
        return result;
    }

    // Whole seconds, in the years 1 to 9999: what the form can show.
    static std::string DateText(double seconds) {
        constexpr sys_days kFirst = std::chrono::year(1) / 1 / 1, kLast = std::chrono::year(9999) / 12 / 31;
        // NaN would pass through std::clamp and has no int to become; it shows as the first moment
        // of 2001.
        if (std::isnan(seconds)) seconds = 0;
        // Rounding down puts times before 2001 into the right day: -1 is day -1 with 86399 seconds
        // left, thus 2000-12-31T23:59:59Z. The limits also keep the conversion to int in range.
        const double days = std::clamp(std::floor(seconds / kSecondsOfDay), double((kFirst - kEpoch).count()),
                                       double((kLast - kEpoch).count()));
        // When the day was clamped, the rest can be far outside one day: a huge date ends as
        // 9999-12-31T23:59:59Z.
        const int second =
            int(std::clamp(std::floor(seconds - days * kSecondsOfDay), 0.0, kSecondsOfDay - 1));
        const std::chrono::year_month_day day(kEpoch + std::chrono::days(int(days)));
        char text[64];
        // 3725 seconds show as 01:02:05.
        std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02dZ", int(day.year()),
                      unsigned(day.month()), unsigned(day.day()), second / 3600, second / 60 % 60,
                      second % 60);
        return text;
    }

    std::string out_;
};

}  // namespace

std::optional<PropertyValue> ParseXMLPropertyList(std::span<const uint8_t> bytes) {
    try {
        Reader reader;
        // A true answer from ParseXML counts as failure. Without one the result can still be
        // empty, when the document held no value.
        if (ParseXML(bytes, false, reader)) return std::nullopt;
        return reader.TakeResult();
    } catch (const NotAPropertyList&) {
        return std::nullopt;
    }
}

std::vector<uint8_t> WritePropertyListXML(const PropertyValue& value) {
    Writer writer;
    // Level 0 leaves the topmost value without a tab, though it is inside plist.
    writer.Write(value, 0);
    const std::string text =
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
        "<!DOCTYPE plist PUBLIC \"-//Apple//DTD PLIST 1.0//EN\" "
        "\"http://www.apple.com/DTDs/PropertyList-1.0.dtd\">\n"
        "<plist version=\"1.0\">\n" +
        writer.TakeText() + "</plist>\n";
    return std::vector<uint8_t>(text.begin(), text.end());
}

}  // namespace platform
