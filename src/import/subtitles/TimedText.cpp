#include "import/subtitles/TimedText.h"

#include "core/ASCII.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <charconv>
#include <cmath>
#include <cstdio>

namespace {

constexpr size_t kMaxSampleSize = 4096;
struct StyleRun {
    uint16_t start, end;  // characters
    TimedTextStyle style;
};

struct StyledText {
    std::string text;
    std::vector<StyleRun> runs;
};

bool IsBlank(char c) {
    return kBlanks.find(c) != std::string_view::npos;
}

std::string_view TrimFront(std::string_view text) {
    return text.substr(std::min(text.size(), text.find_first_not_of(kBlanks)));
}

struct FontAttributes {
    std::optional<uint32_t> color;
    std::optional<uint8_t> size;
};

FontAttributes ParseFontAttributes(std::string_view text, const FontSizes& sizes) {
    FontAttributes font;
    for (size_t equals; (equals = text.find('=')) != std::string_view::npos;) {
        std::string_view name = TrimFront(text.substr(0, equals));
        while (!name.empty() && IsBlank(name.back())) name.remove_suffix(1);
        text = TrimFront(text.substr(equals + 1));
        const bool quoted = text.starts_with('"');
        if (quoted) text.remove_prefix(1);
        const size_t end = std::min(text.size(), quoted ? text.find('"') : text.find_first_of(kBlanks));
        const std::string_view value = text.substr(0, end);
        text = text.substr(std::min(text.size(), end + quoted));
        if (name.size() == 5 && BeginsWithNoCase(name, "color")) {
            if (const auto color = ParseHTMLColor(value)) font.color = color;
        } else if (name.size() == 4 && BeginsWithNoCase(name, "size")) {
            int stated = 0;
            std::from_chars(value.data(), value.data() + value.size(), stated);
            const double size = std::clamp<double>(stated * sizes.scale, sizes.smallest, sizes.largest);
            if (stated >= 1 && size <= 255) font.size = uint8_t(std::lround(size));
        }
    }
    return font;
}

void ApplyTag(std::string_view tag, TimedTextStyle& style, const TimedTextStyle& standard,
              const FontSizes& sizes) {
    const bool closes = tag.starts_with('/');
    const std::string_view name = tag.substr(closes);
    const uint8_t face = name == "b"   ? TimedTextStyle::kBold
                         : name == "i" ? TimedTextStyle::kItalic
                         : name == "u" ? TimedTextStyle::kUnderline
                                       : 0;
    if (face) {
        style.face = closes ? style.face & ~face : style.face | face;
    } else if (BeginsWithNoCase(tag, "font ")) {
        const FontAttributes font = ParseFontAttributes(tag.substr(5), sizes);
        if (font.color) style.color = *font.color << 8 | 0xFF;
        if (font.size) style.size = *font.size;
    } else if (BeginsWithNoCase(tag, "/font")) {
        style.fontID = standard.fontID;
        style.size = standard.size;
        style.color = standard.color;
    }
}

/// The length of the tag at the start of the text, or 0: "I <3 you" and "<laughs>" have none.
size_t GetTagLength(std::string_view text) {
    constexpr std::string_view kNames[] = {"b",      "i",    "u",     "s",   "p",   "br",   "em",    "font",
                                           "strong", "span", "text",  "c",   "v",   "ruby", "rt",    "a",
                                           "center", "div",  "small", "big", "sub", "sup",  "strike"};
    const size_t end = text.starts_with('<') ? text.find_first_of("<>", 1) : std::string_view::npos;
    if (end == std::string_view::npos || text[end] == '<') return 0;
    std::string_view name = text.substr(1, end - 1);
    if (name.starts_with('/')) name.remove_prefix(1);
    name = name.substr(0, name.find_first_of(" \t\r\n./"));
    const bool isTag = std::ranges::any_of(kNames, [&](auto known) { return IsSameNoCase(name, known); });
    return isTag ? end + 1 : 0;
}

/// The bytes that count as one character.
size_t CharacterLength(std::string_view text) {
    const auto isContinuation = [&](size_t i) {
        return i < text.size() && (uint8_t(text[i]) & 0xC0) == 0x80;
    };
    const auto first = uint8_t(text[0]);
    size_t length = 1;
    if (first >= 0xC0 && first < 0xF0 && text.size() > 1) length = 2;
    if (first >= 0xE0 && first < 0xF0 && isContinuation(2)) length = 3;
    return length;
}

StyledText MarkupToStyledText(std::string_view markup, const TimedTextStyle& standard,
                              const FontSizes& sizes) {
    while (!markup.empty() && IsBlank(markup.back())) markup.remove_suffix(1);
    StyledText result;
    TimedTextStyle style = standard, open = standard;
    uint32_t index = 0, openStart = 0;
    const auto closeRun = [&] {
        if (index > openStart && open != standard && index <= UINT16_MAX) {
            result.runs.push_back({uint16_t(openStart), uint16_t(index), open});
        }
        openStart = index;
        open = style;
    };
    while (!markup.empty()) {
        if (const size_t tagLength = GetTagLength(markup)) {
            ApplyTag(markup.substr(1, tagLength - 2), style, standard, sizes);
            markup.remove_prefix(tagLength);
            continue;
        }
        const size_t length = CharacterLength(markup);
        const bool isNewline = markup[0] == '\n' || markup[0] == '\r';
        if (!isNewline || !result.text.ends_with('\n')) {
            if (style != open) closeRun();
            if (isNewline)
                result.text += '\n';
            else
                result.text += markup.substr(0, length);
            ++index;
        }
        markup.remove_prefix(length);
    }
    closeRun();
    return result;
}

}  // namespace

std::vector<uint8_t> BuildTimedTextSample(std::string_view markup, const TimedTextStyle& standard,
                                          const FontSizes& sizes) {
    StyledText styled = MarkupToStyledText(markup, standard, sizes);
    if (std::all_of(styled.text.begin(), styled.text.end(), IsBlank)) return {0, 0};
    constexpr size_t kMaxRuns = 169;
    styled.runs.resize(std::min(styled.runs.size(), kMaxRuns));

    ByteWriter styles;
    if (!styled.runs.empty()) {
        styles.BE32(uint32_t(10 + 12 * styled.runs.size())).Text("styl").BE16(uint32_t(styled.runs.size()));
        for (const StyleRun& run : styled.runs) {
            styles.BE16(run.start)
                .BE16(run.end)
                .BE16(run.style.fontID)
                .U8(run.style.face)
                .U8(run.style.size)
                .BE32(run.style.color);
        }
    }
    size_t length = std::min(styled.text.size(), kMaxSampleSize - 2 - styles.GetSize());
    // A text that is cut ends with a whole character.
    while (length < styled.text.size() && (uint8_t(styled.text[length]) & 0xC0) == 0x80) --length;
    ByteWriter sample;
    return sample.BE16(uint32_t(length))
        .Text(std::string_view(styled.text).substr(0, length))
        .Bytes(styles.Get())
        .Take();
}

std::string RemoveMarkup(std::string_view markup) {
    return MarkupToStyledText(markup, {}, {}).text;
}

std::optional<uint32_t> ParseHTMLColor(std::string_view text) {
    struct Named {
        std::string_view name;
        uint32_t color;
    };
    constexpr Named kNames[] = {
        {"aqua", 0x00FFFF},    {"black", 0x000000},  {"blue", 0x0000FF},  {"cyan", 0x00FFFF},
        {"fuchsia", 0xFF00FF}, {"gray", 0x808080},   {"green", 0x008000}, {"lime", 0x00FF00},
        {"magenta", 0xFF00FF}, {"maroon", 0x800000}, {"navy", 0x000080},  {"olive", 0x808000},
        {"orange", 0xFFA500},  {"purple", 0x800080}, {"red", 0xFF0000},   {"silver", 0xC0C0C0},
        {"teal", 0x008080},    {"white", 0xFFFFFF},  {"yellow", 0xFFFF00}};
    if (text.size() == 7 && text[0] == '#') {
        uint32_t color = 0;
        const char* const end = text.data() + text.size();
        if (std::from_chars(text.data() + 1, end, color, 16).ptr == end) return color;
    }
    for (const Named& named : kNames) {
        if (text.size() == named.name.size() && BeginsWithNoCase(text, named.name)) return named.color;
    }
    return std::nullopt;
}

std::string MakeFontTag(std::optional<uint32_t> color, int size) {
    if (!color && size < 1) return {};
    std::string tag = "<font";
    char part[24];
    if (color) {
        std::snprintf(part, sizeof part, " color=#%06X", *color & 0xFFFFFF);
        tag += part;
    }
    if (size >= 1) tag += " size=" + std::to_string(size);
    return tag + ">";
}
