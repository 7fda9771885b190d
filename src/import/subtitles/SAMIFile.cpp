#include "import/subtitles/SAMIFile.h"

#include "core/ASCII.h"
#include "import/subtitles/FileLanguage.h"
#include "import/subtitles/TimedText.h"

#include <unicode/unistr.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <vector>

namespace {

/// The character of "&lt;", "&#9834;" or the like at the start of the text, taken off; the next one
/// otherwise.
std::string TakeCharacter(std::string_view& text) {
    constexpr std::pair<std::string_view, char> kEntities[] = {
        {"&amp;", '&'},   {"&lt;", '<'},   {"&gt;", '>'}, {"&quot;", '"'},
        {"&apos;", '\''}, {"&nbsp;", ' '}, {"&nbsp", ' '}};
    for (const auto& [name, character] : kEntities) {
        if (!text.starts_with(name)) continue;
        text.remove_prefix(name.size());
        return {character};
    }
    if (text.starts_with("&#")) {
        const bool isHex = BeginsWithNoCase(text, "&#x");
        const char* const end = text.data() + text.size();
        uint32_t code = 0;
        const auto [rest, error] = std::from_chars(text.data() + 2 + isHex, end, code, isHex ? 16 : 10);
        if (error == std::errc() && rest != end && *rest == ';' && code >= ' ') {
            text.remove_prefix(size_t(rest - text.data()) + 1);
            if (code == 0xA0) code = ' ';  // as for "&nbsp;"
            std::string character;
            return icu::UnicodeString(UChar32(code)).toUTF8String(character);
        }
    }
    const char first = text[0];
    text.remove_prefix(1);
    return {first};
}

struct StyleClass {
    std::string_view name, language;
};

/// The classes of the first style sheet that have a language: ".ENUSCC { Name: English; lang: en-US; }".
std::vector<StyleClass> ParseStyleClasses(std::string_view text) {
    std::vector<StyleClass> classes;
    size_t style = 0;
    while (style < text.size() && !BeginsWithNoCase(text.substr(style), "<STYLE")) ++style;
    const size_t begin = text.find("<!--", style),
                 end = text.find_first_of(">", begin == std::string_view::npos ? begin : begin + 4);
    if (begin == std::string_view::npos) return classes;
    std::string_view sheet = text.substr(begin + 4, end == std::string_view::npos ? end : end - begin - 4);
    for (size_t open; (open = sheet.find('{')) != std::string_view::npos;) {
        const size_t close = std::min(sheet.size(), sheet.find('}', open));
        std::string_view selector = Trim(sheet.substr(0, open)),
                         body = sheet.substr(open + 1, close - open - 1);
        if (const size_t comment = selector.rfind("*/"); comment != std::string_view::npos)
            selector = Trim(selector.substr(comment + 2));
        sheet.remove_prefix(std::min(sheet.size(), close + 1));
        if (!selector.starts_with('.')) continue;
        for (size_t semicolon; (semicolon = body.find(';')) != std::string_view::npos;
             body.remove_prefix(semicolon + 1)) {
            const std::string_view declaration = body.substr(0, semicolon);
            const size_t colon = std::min(declaration.size(), declaration.find(':'));
            if (IsSameNoCase(Trim(declaration.substr(0, colon)), "lang") && colon < declaration.size()) {
                classes.push_back({selector.substr(1), Trim(declaration.substr(colon + 1))});
            }
        }
    }
    return classes;
}

struct ParagraphClass {
    std::string_view name;
    bool isSource = false;  // names the speaker; never shown
};

ParagraphClass ParseParagraphClass(std::string_view attributes) {
    attributes = Trim(attributes);
    if (!BeginsWithNoCase(attributes, "CLASS=")) return {};
    attributes.remove_prefix(6);
    const size_t end = std::min(attributes.size(), attributes.find_first_of(kBlanks));
    std::string_view name = attributes.substr(0, end);
    if (name.size() > 1 && (name[0] == '"' || name[0] == '\'')) name = name.substr(1, name.size() - 2);
    return {name, BeginsWithNoCase(Trim(attributes.substr(end)), "ID=Source")};
}

int64_t ParseStartTime(std::string_view attributes) {
    attributes = Trim(attributes);
    int64_t start = 0;
    if (BeginsWithNoCase(attributes, "START=")) {
        attributes.remove_prefix(std::min(attributes.size(), attributes.find_first_not_of("\"'", 6)));
        std::from_chars(attributes.data(), attributes.data() + attributes.size(), start);
    }
    return start;
}

constexpr std::string_view kWhiteTag = "{\\1c&HFFFFFF&}";

/// "COLOR=#RRGGBB" as an override, which has blue first.
std::string SSAColorTagFromFontAttributes(std::string_view attributes) {
    if (!BeginsWithNoCase(attributes, "COLOR=")) return std::string(kWhiteTag);
    const std::string color(
        attributes.substr(std::min(attributes.find_first_not_of("\"'#", 6), attributes.size()), 6));
    if (color.size() < 6 || color.find_first_not_of("0123456789abcdefABCDEF") != color.npos)
        return std::string(kWhiteTag);
    return "{\\1c&H" + color.substr(4, 2) + color.substr(2, 2) + color.substr(0, 2) + "&}";
}

/// What a tag for the look of text becomes; nothing for other tags.
std::string TranslateStyleTag(std::string_view name, std::string_view attributes, bool asSSA) {
    if (IsSameNoCase(name, "FONT") && !attributes.empty())
        return asSSA ? SSAColorTagFromFontAttributes(attributes) : "<font " + std::string(attributes) + ">";
    if (IsSameNoCase(name, "/FONT")) return std::string(asSSA ? kWhiteTag : "</font>");
    for (const std::string face : {"b", "/b", "i", "/i", "u", "/u"}) {
        if (!IsSameNoCase(name, face)) continue;
        return asSSA ? std::string("{\\") + face.back() + (face[0] == '/' ? "0}" : "1}") : "<" + face + ">";
    }
    return {};
}

/// What a paragraph class has said since the last time mark.
struct Slot {
    std::string_view name;
    std::string text, source;
    bool hasContent = false;
};

class Body {
public:
    Body(std::span<SubtitleCueList> streams, std::vector<StyleClass> classes)
        : streams_(streams), classes_(std::move(classes)) {}

    void AddTag(std::string_view tag) {
        const size_t end = std::min(tag.size(), tag.find_first_of(kBlanks));
        const std::string_view name = tag.substr(0, end), attributes = tag.substr(end);
        std::string& text = GetText();
        if (IsSameNoCase(name, "SYNC"))
            BeginTime(ParseStartTime(attributes));
        else if (IsSameNoCase(name, "P"))
            BeginParagraph(ParseParagraphClass(attributes));
        else if (IsSameNoCase(name, "BR") || IsSameNoCase(name, "/BR") || IsSameNoCase(name, "BR/"))
            BreakLine(text);
        else if (IsSameNoCase(name, "/BODY") || IsSameNoCase(name, "/SAMI"))
            isSource_ = true;  // what stands behind is never shown
        else
            AddStyle(name, Trim(attributes));
    }
    /// As in HTML, blanks and line ends are one blank between two words, and nothing at the ends of a line.
    void AddText(std::string_view text) {
        while (!text.empty()) {
            if (kBlanks.find(text[0]) != kBlanks.npos) {
                hasGap_ = true;
                text.remove_prefix(1);
                continue;
            }
            CloseGap();
            const std::string character = TakeCharacter(text);
            if (character == " " && !endsWithWord_) continue;  // "&nbsp;" where a line begins
            GetText() += character;
            endsWithWord_ = true;
        }
    }
    /// The last text stays for a while when nothing takes it away.
    void Finish() {
        for (Slot& slot : slots_) slot.hasContent = false;  // a mark without text has nothing to show
        BeginTime(time_ + 4000);
    }

private:
    std::string& GetText() { return isSource_ ? slots_[current_].source : slots_[current_].text; }

    void AddStyle(std::string_view name, std::string_view attributes) {
        if (!name.starts_with('/')) CloseGap();
        GetText() += TranslateStyleTag(name, attributes, streams_[0].mode == SubtitleMode::kVideo);
    }

    void CloseGap() {
        if (hasGap_ && endsWithWord_) GetText() += ' ', endsWithWord_ = false;
        hasGap_ = false;
    }

    void BreakLine(std::string& text) {
        if (!text.empty() && text.back() != '\n') text += '\n';
        hasGap_ = endsWithWord_ = false;
    }

    void BeginTime(int64_t start) {
        isSource_ = hasGap_ = endsWithWord_ = false;
        if (hasTime_ && start == time_) return BreakLine(GetText());  // each language may have its own mark
        if (hasTime_) {
            for (size_t i = 0; i < std::min(slots_.size(), streams_.size()); ++i) {
                if (slots_[i].text.empty() && !slots_[i].hasContent) continue;
                streams_[i].AddCue(Trim(slots_[i].text), time_, start > time_ ? start : time_ + 1000);
            }
        }
        for (Slot& slot : slots_) slot.text.clear(), slot.source.clear(), slot.hasContent = false;
        time_ = start;
        hasTime_ = true;
    }

    void BeginParagraph(const ParagraphClass& paragraph) {
        if (!paragraph.name.empty()) current_ = FindSlot(paragraph.name);
        isSource_ = paragraph.isSource;
        slots_[current_].hasContent = true;
        BreakLine(GetText());
    }

    size_t FindSlot(std::string_view name) {
        for (size_t i = 0; i < slots_.size(); ++i) {
            if (IsSameNoCase(slots_[i].name, name)) return i;
        }
        constexpr size_t kMaxSlots = 64;
        if (!slots_[0].name.empty() && slots_.size() < kMaxSlots) slots_.emplace_back();
        const size_t slot = slots_.size() - 1;
        slots_[slot].name = name;
        for (const StyleClass& style : classes_) {
            const std::string_view language = style.language;
            if (slot >= streams_.size() || !IsSameNoCase(style.name, name)) continue;
            if (language.size() == 2 || (language.size() > 2 && language[2] == '-')) {
                streams_[slot].language = LanguageFromTwoLetterCode(language.substr(0, 2));
            }
        }
        return slot;
    }

    std::span<SubtitleCueList> streams_;
    std::vector<StyleClass> classes_;
    std::vector<Slot> slots_ = std::vector<Slot>(1);
    size_t current_ = 0;
    bool isSource_ = false, hasTime_ = false;
    bool hasGap_ = false;        // blanks that aren't written yet
    bool endsWithWord_ = false;  // the line that is written
    int64_t time_ = 0;
};

}  // namespace

void ReadSAMIFile(const std::string& lines, std::span<SubtitleCueList> streams) {
    std::string_view text = lines;
    while (!text.empty() && !BeginsWithNoCase(text, "<SYNC")) text.remove_prefix(1);
    Body body(streams, ParseStyleClasses(std::string_view(lines).substr(0, lines.size() - text.size())));
    while (!text.empty()) {
        // What no name follows is text: "I <3 you".
        const bool isTag = text[0] == '<' && text.size() > 1 &&
                           (std::isalpha(uint8_t(text[1])) || text[1] == '/' || text[1] == '!');
        if (isTag) {
            const size_t end = std::min(text.size(), text.find('>'));
            body.AddTag(Trim(text.substr(1, end - 1)));
            text.remove_prefix(std::min(text.size(), end + 1));
        } else {
            const size_t end = std::min(text.size(), text.find('<', 1));
            body.AddText(text.substr(0, end));
            text.remove_prefix(end);
        }
    }
    body.Finish();
}
