// Byte texts of formats and file systems, whose keywords are ASCII whatever the locale.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

constexpr char UpperCase(char c) {
    return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c;
}

constexpr bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

inline std::string UpperCase(std::string text) {
    for (char& c : text) c = UpperCase(c);
    return text;
}

constexpr bool IsSameNoCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, [](char x, char y) { return UpperCase(x) == UpperCase(y); });
}

constexpr bool BeginsWithNoCase(std::string_view text, std::string_view prefix) {
    return IsSameNoCase(text.substr(0, prefix.size()), prefix);
}

constexpr std::string_view kBlanks = " \t\r\n";

/// Without blanks, tabs and line ends on either side.
constexpr std::string_view Trim(std::string_view text) {
    const size_t start = text.find_first_not_of(kBlanks);
    if (start == std::string_view::npos) return {};
    return text.substr(start, text.find_last_not_of(kBlanks) - start + 1);
}
