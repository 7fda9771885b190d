#include "import/subtitles/SSAScript.h"

#include "core/ASCII.h"
#include "import/subtitles/TimedText.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <optional>

namespace {

constexpr std::string_view kNewStyles =
    "Name, Fontname, Fontsize, PrimaryColour, SecondaryColour, OutlineColour, BackColour, Bold, Italic, "
    "Underline, StrikeOut, "
    "ScaleX, ScaleY, Spacing, Angle, BorderStyle, Outline, Shadow, Alignment, MarginL, MarginR, MarginV, "
    "Encoding";
constexpr std::string_view kOldStyles =
    "Name, Fontname, Fontsize, PrimaryColour, SecondaryColour, TertiaryColour, BackColour, Bold, Italic, "
    "BorderStyle, Outline, "
    "Shadow, Alignment, MarginL, MarginR, MarginV, AlphaLevel, Encoding";
constexpr std::string_view kNewEvents =
    "Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text";
constexpr std::string_view kOldEvents =
    "Marked, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text";

/// At most that many fields; the last one takes the rest, commas and all.
std::vector<std::string_view> SplitFields(std::string_view value, size_t count) {
    std::vector<std::string_view> fields;
    while (fields.size() + 1 < count) {
        const size_t comma = value.find(',');
        if (comma == std::string_view::npos) break;
        fields.push_back(value.substr(0, comma));
        value.remove_prefix(comma + 1);
    }
    fields.push_back(value);
    return fields;
}

/// The names of the fields of the records behind it.
using Format = std::vector<std::string_view>;

Format ReadFormat(std::string_view value) {
    constexpr size_t kMaxNameLength = 32;  // every record holds the names, so that long ones would add up
    Format names = SplitFields(value, SIZE_MAX);
    for (std::string_view& name : names) name = Trim(name).substr(0, kMaxNameLength);
    return names;
}

void AddRecord(std::vector<SSARecord>& records, const Format& names, std::string_view value) {
    const std::vector<std::string_view> fields = SplitFields(value, names.size());
    if (names.size() != fields.size()) return;
    SSARecord& record = records.emplace_back();
    for (size_t i = 0; i < names.size(); ++i) record[std::string(names[i])] = fields[i];
}

std::string_view Field(const SSARecord& record, std::string_view name) {
    const auto found = record.find(name);
    return found == record.end() ? std::string_view() : std::string_view(found->second);
}

int Number(std::string_view text) {
    text = Trim(text);
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

/// The name of "Name: value", when letters and blanks lead up to the colon.
std::optional<std::string_view> LineName(std::string_view line) {
    const size_t colon = line.find(':');
    if (colon == std::string_view::npos || !std::isalpha(uint8_t(line[0]))) return std::nullopt;
    const std::string_view name = line.substr(0, colon);
    const bool plain = std::all_of(name.begin(), name.end(),
                                   [](char c) { return std::isalpha(uint8_t(c)) || c == ' ' || c == '\t'; });
    return plain ? std::optional(name) : std::nullopt;
}

/// &HAABBGGRR as 0xRRGGBB.
std::optional<uint32_t> ParseSSAColor(std::string_view text, size_t mostDigits = 8) {
    if (!BeginsWithNoCase(text, "&H")) return std::nullopt;
    text.remove_prefix(2);
    uint32_t value = 0;
    const char* const end = text.data() + std::min(text.size(), mostDigits);
    const auto [rest, error] = std::from_chars(text.data(), end, value, 16);
    if (error != std::errc()) return std::nullopt;
    const bool whole = rest == end || *rest == '&';
    if (!whole) return std::nullopt;
    return (value & 0xFF) << 16 | (value & 0xFF00) | (value >> 16 & 0xFF);
}

/// How text looks; closing and opening tags are written when it changes.
struct Look {
    bool bold = false, italic = false, underline = false;
    int size = 0;
    std::optional<uint32_t> color;
};

class MarkupWriter {
public:
    explicit MarkupWriter(const Look& standard) : standard_(standard) {
        SwitchFont(standard.size, standard.color);
        SwitchFaces(standard);
    }

    void AddOverrides(std::string_view block) {
        int size = 0;
        std::optional<uint32_t> color;
        while (!block.empty()) {
            const size_t backslash = block.find('\\');
            if (backslash == std::string_view::npos) break;
            block.remove_prefix(backslash + 1);
            AddOverride(block.substr(0, block.find('\\')), size, color);
        }
        if (size > 0 || color) SwitchFont(size > 0 ? size : now_.size, color ? color : now_.color);
    }

    void AddCharacter(char c) {
        if (c == '\r') c = '\n';
        if (!isDrawing_ && (c != '\n' || !text_.ends_with('\n'))) text_ += c;
    }
    void AddText(std::string_view text) {
        if (!isDrawing_) text_ += text;
    }

    /// Of a sign; empty for what is said.
    const std::string& GetPlace() const { return place_; }

    std::string Finish() {
        SwitchFaces({});
        if (fontIsOpen_) text_ += "</font>";
        return std::move(text_);
    }

private:
    void AddOverride(std::string_view code, int& size, std::optional<uint32_t>& color) {
        Look next = now_;
        if (code == "b1" || code == "b0")
            next.bold = code[1] == '1';
        else if (code == "i1" || code == "i0")
            next.italic = code[1] == '1';
        else if (code == "u1" || code == "u0")
            next.underline = code[1] == '1';
        else if (code.starts_with("pos(") || code.starts_with("move("))
            place_ = code;
        else if (code.starts_with('p') && code.size() > 1 && IsDigit(code[1]))
            isDrawing_ = Number(code.substr(1)) > 0;
        else if (code.starts_with("fs") && code.size() > 2 && IsDigit(code[2]))
            size = Number(code.substr(2));
        else if (code.starts_with("1c&H"))
            color = ParseSSAColor(code.substr(2), 6);
        else if (code.starts_with("c&H"))
            color = ParseSSAColor(code.substr(1), 6);
        else if (code.starts_with('r'))
            next = standard_, size = standard_.size, color = standard_.color;
        SwitchFaces(next);
    }

    void SwitchFaces(const Look& next) {
        const auto change = [this](bool& now, bool wanted, char letter) {
            if (now == wanted) return;
            text_ += wanted ? "<" : "</";
            text_ += letter;
            text_ += '>';
            now = wanted;
        };
        change(now_.bold, next.bold, 'b');
        change(now_.italic, next.italic, 'i');
        change(now_.underline, next.underline, 'u');
    }

    void SwitchFont(int size, std::optional<uint32_t> color) {
        if (fontIsOpen_) text_ += "</font>";
        const std::string tag = MakeFontTag(color, size);
        text_ += tag;
        fontIsOpen_ = !tag.empty();
        now_.size = size;
        now_.color = color;
    }

    const Look standard_;
    Look now_;
    bool fontIsOpen_ = false, isDrawing_ = false;
    std::string text_, place_;
};

Look LookOfStyle(const std::vector<SSARecord>& styles, std::string_view name) {
    Look look;
    const auto style = std::find_if(styles.begin(), styles.end(), [name](const SSARecord& record) {
        return IsSameNoCase(Field(record, "Name"), name);
    });
    if (name.empty() || style == styles.end()) return look;
    look.size = Number(Field(*style, "Fontsize"));
    look.bold = Number(Field(*style, "Bold")) != 0;
    look.italic = Number(Field(*style, "Italic")) != 0;
    look.underline = Number(Field(*style, "Underline")) != 0;
    look.color = ParseSSAColor(Trim(Field(*style, "PrimaryColour")));
    return look;
}

std::string MakeEventLine(const SSARecord& event, size_t index) {
    std::string line = std::to_string(index + 1) + "," + std::to_string(Number(Field(event, "Layer")));
    const std::string_view name = Field(event, "Name").empty() ? Field(event, "Actor") : Field(event, "Name");
    for (std::string_view field :
         {Field(event, "Style"), name, Field(event, "MarginL"), Field(event, "MarginR"),
          Field(event, "MarginV"), Field(event, "Effect"), Field(event, "Text")}) {
        line += ",";
        line += field;
    }
    return line.ends_with('\n') ? line : line + "\n";
}

}  // namespace

int64_t ParseSSATime(std::string_view text, int64_t unitsPerSecond, bool allowSign) {
    const bool negative = allowSign && text.starts_with('-');
    if (negative) text.remove_prefix(1);
    int64_t parts[4] = {};
    for (int i = 0; i < 4; ++i) {
        uint32_t value = 0;
        const auto [rest, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        if (error != std::errc()) return 0;
        parts[i] = value;
        text.remove_prefix(size_t(rest - text.data()));
        const std::string_view separators = i < 2 ? ":" : ",.:;";
        if (i == 3) break;
        if (text.empty() || separators.find(text[0]) == std::string_view::npos) return 0;
        text.remove_prefix(1);
    }
    const int64_t time = unitsPerSecond * (parts[0] * 3600 + parts[1] * 60 + parts[2]) + parts[3];
    return negative ? -time : time;
}

SSAScript ParseSSAScript(std::string_view text) {
    constexpr size_t kMaxStyles = 1000;  // each event looks through them
    enum { kNone, kInfo, kStyles, kEvents } section = kNone;
    SSAScript script;
    script.header = text.substr(0, text.find("[Events]"));
    Format styleFormat, eventFormat;
    bool isNew = false;  // v4.00+
    while (!text.empty()) {
        const size_t end = std::min(text.size(), text.find_first_of(std::string_view("\r\n\0", 3)));
        const std::string_view line = Trim(text.substr(0, end));
        text.remove_prefix(std::min(text.size(), end + 1));
        if (line.empty()) continue;
        if (line[0] == '[') {
            const bool newStyles = BeginsWithNoCase(line, "[V4+ Styles]");
            section = BeginsWithNoCase(line, "[Script Info]")              ? kInfo
                      : newStyles || BeginsWithNoCase(line, "[V4 Styles]") ? kStyles
                      : BeginsWithNoCase(line, "[Events]")                 ? kEvents
                                                                           : kNone;
            if (section == kStyles) styleFormat = ReadFormat(newStyles ? kNewStyles : kOldStyles);
            if (section == kEvents) eventFormat = ReadFormat(isNew ? kNewEvents : kOldEvents);
            continue;
        }
        const std::optional<std::string_view> name = LineName(line);
        if (!name) continue;
        const std::string_view value = Trim(line.substr(name->size() + 1));
        if (*name == "ScriptType") isNew = IsSameNoCase(value, "v4.00+");
        if (*name == "PlayResY" && Number(value) > 0) script.pictureHeight = Number(value);
        if (section == kEvents && IsSameNoCase(*name, "Format")) eventFormat = ReadFormat(value);
        if (section == kEvents && IsSameNoCase(*name, "Dialogue"))
            AddRecord(script.events, eventFormat, value);
        if (section == kStyles && IsSameNoCase(*name, "Format")) styleFormat = ReadFormat(value);
        if (section == kStyles && IsSameNoCase(*name, "Style") && script.styles.size() < kMaxStyles)
            AddRecord(script.styles, styleFormat, value);
    }
    return script;
}

std::string ReadSSAFile(std::string_view text, SubtitleCueList& cues) {
    SSAScript script = ParseSSAScript(text);
    cues.pictureHeight = script.pictureHeight;
    for (size_t i = 0; i < script.events.size(); ++i) {
        const SSARecord& event = script.events[i];
        const std::string line = MakeEventLine(event, i);
        const int64_t start = ParseSSATime(Trim(Field(event, "Start")), 100),
                      end = ParseSSATime(Trim(Field(event, "End")), 100);
        if (cues.mode == SubtitleMode::kVideo)
            cues.AddCue(line, start, end);
        else
            AddSSAEvent(line, script.styles, start, end, cues);
    }
    return std::move(script.header);
}

void AddSSAEvent(std::string_view event, const std::vector<SSARecord>& styles, int64_t start, int64_t end,
                 SubtitleCueList& cues) {
    const std::vector<std::string_view> fields = SplitFields(event, 9);
    MarkupWriter markup(LookOfStyle(styles, fields.size() > 2 ? fields[2] : std::string_view()));
    std::string_view text = fields.size() == 9 ? fields[8] : std::string_view();
    // The end of the event line would be drawn as an empty line below the text.
    while (text.ends_with('\n') || text.ends_with('\r')) text.remove_suffix(1);
    const size_t behindBlocks = text.size() - (text.rfind('}') + 1);  // all of it when there are none
    while (!text.empty()) {
        const char c = text[0], next = text.size() > 1 ? text[1] : '\0';
        size_t used = 1;
        if (c == '{' && text.size() > behindBlocks) {
            const size_t end = text.find('}');
            markup.AddOverrides(text.substr(1, end - 1));
            used = end + 1;
        } else if (c == '\\' && (next == 'n' || next == 'N')) {
            markup.AddCharacter('\n');
            used = 2;
        } else if (c == '\\' && next == 'h') {
            markup.AddText("\xC2\xA0");  // a blank that doesn't break the line
            used = 2;
        } else if (c != '\\') {
            markup.AddCharacter(c);
        }
        text.remove_prefix(std::min(text.size(), used));
    }
    const std::string finished = markup.Finish();
    if (!Trim(RemoveMarkup(finished)).empty()) cues.AddCue(finished, start, end, markup.GetPlace());
}
