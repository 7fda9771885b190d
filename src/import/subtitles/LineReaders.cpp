#include "import/subtitles/LineReaders.h"

#include "core/ASCII.h"
#include "core/Errors.h"
#include "core/files/CBigFile.h"
#include "import/subtitles/SSAScript.h"
#include "import/subtitles/TimedText.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <utility>

namespace {

/// Takes lines, which all end with a newline, off the front of a text.
class Lines {
public:
    explicit Lines(std::string_view text) : rest_(text) {}

    /// The next line that isn't blank, without its indentation and its end.
    std::optional<std::string_view> Next() {
        rest_.remove_prefix(std::min(rest_.size(), rest_.find_first_not_of(kBlanks)));
        if (rest_.empty()) return std::nullopt;
        const size_t end = std::min(rest_.size(), rest_.find('\n'));
        const std::string_view line = rest_.substr(0, end);
        rest_.remove_prefix(std::min(rest_.size(), end + 1));
        return line;
    }

    bool IsAtBlankLine() const { return rest_.starts_with('\n'); }

    /// Up to the next blank line, one newline included.
    std::string_view NextText() {
        rest_.remove_prefix(std::min(rest_.size(), rest_.find_first_not_of(kBlanks)));
        const size_t end = std::min(rest_.size(), rest_.find("\n\n"));
        const std::string_view text = rest_.substr(0, end + 1);
        rest_.remove_prefix(text.size());
        return text;
    }

private:
    std::string_view rest_;
};

struct Span {
    int64_t start, end;
};

/// "00:00:01,000 --> 00:00:02,500 …"
std::optional<Span> ParseSRTTimes(std::string_view line) {
    const size_t arrow = line.find("-->");
    if (arrow == std::string_view::npos || line.find_first_of(" \t-") > arrow) return std::nullopt;
    if (std::ranges::count(line.substr(0, arrow), ':') < 2) return std::nullopt;  // the rest of a time
    std::string_view end = line.substr(arrow + 3);
    end.remove_prefix(std::min(end.size(), end.find_first_not_of(kBlanks)));
    return Span{ParseSSATime(line, 1000), ParseSSATime(end, 1000)};
}

/// The number before the times may be missing.
bool IsAtSRTCue(Lines lines) {
    auto line = lines.Next();
    if (line && line->find_first_not_of("0123456789 \t") == std::string_view::npos) line = lines.Next();
    return line && ParseSRTTimes(*line);
}

/// "00:00:01.00,00:00:02.00" and nothing but a blank behind it.
std::optional<Span> ParseSubViewerTimes(std::string_view line) {
    constexpr std::string_view kForm = "00:00:00.00,00:00:00.00";
    if (line.size() < kForm.size()) return std::nullopt;
    for (size_t i = 0; i < kForm.size(); ++i) {
        const bool fits = kForm[i] == '0'   ? IsDigit(line[i])
                          : kForm[i] == '.' ? std::string_view(".:;").find(line[i]) != std::string_view::npos
                                            : line[i] == kForm[i];
        if (!fits) return std::nullopt;
    }
    if (line.size() > kForm.size() && uint8_t(line[kForm.size()]) > ' ') return std::nullopt;
    return Span{ParseSSATime(line.substr(0, 11), 100), ParseSSATime(line.substr(12, 11), 100)};
}

/// "{25}" at the start of the line, taken off.
std::optional<int64_t> TakeFrame(std::string_view& line) {
    int64_t frame = 0;
    if (line.size() < 3 || line[0] != '{' || !IsDigit(line[1])) return std::nullopt;
    const auto [rest, error] = std::from_chars(line.data() + 1, line.data() + line.size(), frame);
    if (error != std::errc() || rest == line.data() + line.size() || *rest != '}') return std::nullopt;
    line.remove_prefix(size_t(rest - line.data()) + 1);
    return frame;
}

/// "{y:i}" and its like; other braces are text.
bool BeginsWithMicroDVDCode(std::string_view line) {
    constexpr size_t kMaxLength = 100;
    return line.size() > 2 && line[0] == '{' && line[2] == ':' &&
           line.substr(0, kMaxLength).find('}') != std::string_view::npos;
}

/// Control codes, '|' for a new line, and in Polish files '/' before a line in italics.
std::string MicroDVDToMarkup(std::string_view line) {
    std::string text, faces;
    bool fontIsOpen = false, beginsLine = true, lineIsItalic = false;
    while (!line.empty()) {
        if (!BeginsWithMicroDVDCode(line)) {
            const char c = line[0];
            line.remove_prefix(1);
            if (c == '/' && beginsLine) {
                lineIsItalic = faces.find('i') == std::string::npos;
                if (lineIsItalic) text += "<i>";
            } else {
                if (c == '|' && std::exchange(lineIsItalic, false)) text += "</i>";
                text += c == '|' ? '\n' : c;
            }
            beginsLine = c == '|';
            continue;
        }
        const size_t end = line.find('}');
        const std::string_view code = line.substr(1, end - 1);
        line.remove_prefix(end + 1);
        if (code.size() >= 3 && BeginsWithNoCase(code, "y:") &&
            std::string_view("biu").find(code[2]) != std::string_view::npos) {
            text += std::string("<") + code[2] + ">";
            faces += code[2];
        } else if (BeginsWithNoCase(code, "c:$")) {
            uint32_t color = 0;
            const char* const last = code.data() + std::min<size_t>(code.size(), 9);
            if (code.size() < 9 || std::from_chars(code.data() + 3, last, color, 16).ptr != last) continue;
            text += MakeFontTag((color & 0xFF) << 16 | (color & 0xFF00) | color >> 16, 0);
            fontIsOpen = true;
        }
    }
    if (lineIsItalic) text += "</i>";
    for (; !faces.empty(); faces.pop_back()) text += std::string("</") + faces.back() + ">";
    return text + (fontIsOpen ? "</font>" : "");
}

/// Two numbers; a comment may follow.
std::optional<std::pair<double, double>> ParseMPSubTimes(std::string_view line) {
    double values[2];
    for (double& value : values) {
        line.remove_prefix(std::min(line.size(), line.find_first_not_of(kBlanks)));
        const auto [rest, error] = std::from_chars(line.data(), line.data() + line.size(), value);
        if (error != std::errc() || !std::isfinite(value)) return std::nullopt;
        line.remove_prefix(size_t(rest - line.data()));
        if (!line.empty() && uint8_t(line[0]) > ' ' && line[0] != '#') return std::nullopt;
    }
    return std::pair(values[0], values[1]);
}

/// Milliseconds for a unit of the file's times, from "FORMAT=TIME" or "FORMAT=25".
std::optional<double> ParseMPSubFormat(std::string_view line) {
    if (!line.starts_with("FORMAT=")) return std::nullopt;
    line.remove_prefix(7);
    if (line.starts_with("TIME")) return 1000;
    double rate = 0;
    if (std::from_chars(line.data(), line.data() + line.size(), rate).ec != std::errc()) return std::nullopt;
    return rate > 1 && rate < 200 ? 1000 / rate : 1000;
}

std::string ReadStart(const TFSSpec& file) {
    std::string start(4094, '\0');
    try {
        CBigFile source(file);
        source.OpenDataFork();
        start.resize(source.ReadAtMost(start.data(), start.size(), 0));
    } catch (const LException&) {
        return {};
    }
    std::replace(start.begin(), start.end(), '\r', '\n');
    return start.starts_with("\xEF\xBB\xBF") ? start.substr(3) : start;
}

}  // namespace

bool ReadSRTFile(std::string_view text, SubtitleCueList& cues) {
    Lines lines(text);
    std::string_view last;  // since the last cue
    while (const auto line = lines.Next()) {
        last = *line;
        const std::optional<Span> times = ParseSRTTimes(*line);
        if (!times) continue;
        last = {};
        if (lines.IsAtBlankLine() && IsAtSRTCue(lines)) continue;
        const std::string_view words = lines.NextText();
        if (words.empty() && times->end < times->start) return false;
        cues.AddCue(words, times->start, times->end);
    }
    return last.empty() || !IsDigit(last[0]) || last.find(':') == last.npos;
}

void ReadSubViewerFile(std::string_view text, SubtitleCueList& cues) {
    Lines lines(text);
    while (const auto line = lines.Next()) {
        const auto times = ParseSubViewerTimes(*line);
        if (!times) continue;
        std::string cue;
        std::string_view rest = lines.NextText();
        for (size_t place; (place = rest.find("[br]")) != rest.npos; rest.remove_prefix(place + 4))
            cue.append(rest.substr(0, place)).append(1, '\n');
        cues.AddCue(cue.append(rest), times->start, times->end);
    }
}

bool ReadMicroDVDFile(std::string_view text, SubtitleCueList& cues) {
    Lines lines(text);
    bool hasEnded = false;
    while (auto line = lines.Next()) {
        const auto start = TakeFrame(*line), end = start ? TakeFrame(*line) : std::nullopt;
        if (end && hasEnded) return false;
        if (end)
            cues.AddCue(MicroDVDToMarkup(*line), *start, *end);
        else
            hasEnded = true;
    }
    return true;
}

void ReadMPSubFile(std::string_view text, SubtitleCueList& cues) {
    Lines lines(text);
    double unit = 1000, position = 0;
    while (const auto line = lines.Next()) {
        if (const auto format = ParseMPSubFormat(*line)) unit = *format;
        const auto times = IsDigit((*line)[0]) ? ParseMPSubTimes(*line) : std::nullopt;
        if (!times) continue;
        const double start = position + times->first;
        position = start + times->second;
        if (position > 1e9) return;
        cues.AddCue(lines.NextText(), std::llround(start * unit), std::llround(position * unit));
    }
}

bool IsSubViewerFile(const TFSSpec& file) {
    const std::string start = ReadStart(file);
    Lines lines(start);
    auto line = lines.Next();
    while (line && line->starts_with('[')) line = lines.Next();
    return line && ParseSubViewerTimes(*line);
}

bool IsMicroDVDFile(const TFSSpec& file) {
    const std::string start = ReadStart(file);
    auto line = Lines(start).Next();
    return line && TakeFrame(*line) && TakeFrame(*line);
}

bool IsMPSubFile(const TFSSpec& file) {
    const std::string start = ReadStart(file);
    Lines lines(start);
    bool hasFormat = false;
    while (const auto line = lines.Next()) {
        if (ParseMPSubFormat(*line)) hasFormat = true;
        if (IsDigit((*line)[0])) return hasFormat && ParseMPSubTimes(*line);
    }
    return false;
}
