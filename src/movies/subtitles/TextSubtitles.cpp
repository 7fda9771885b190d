#include "movies/subtitles/TextSubtitles.h"

#include "core/ByteReader.h"
#include "core/text/TCFString.h"
#include "media/mp4/SampleDescription.h"
#include "platform/graphics/Canvas.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>
#include <utility>

using platform::TextRun;

namespace {

constexpr double kUsualLinesPerPicture = 18;

platform::Color ToColor(uint32_t color) {
    return {uint8_t(color >> 24), uint8_t(color >> 16), uint8_t(color >> 8), uint8_t(color)};
}

class TextContent : public SubtitleContent {
public:
    TextContent(std::vector<SubtitleTextRun> runs, const SubtitleTextBox& box)
        : runs_(std::move(runs)), box_(box) {}

    std::vector<SubtitlePicture> Draw(int width, int height) const override {
        const auto& place = box_.placement;
        if (width < 1 || height < 1 || place.movieWidth < 1 || place.movieHeight < 1) return {};
        const double scaleX = double(width) / place.movieWidth, scaleY = double(height) / place.movieHeight;
        const platform::Rect frame = GetFrame(scaleX, scaleY, width, height);
        // In upright pictures the usual size would fill half the picture with two lines.
        const double usual = HasPlace() ? 0 : std::min(width, height) / kUsualLinesPerPicture;
        const double largest = std::max({GetLargestSize() * scaleY, height / kMaxLinesPerPicture, usual});
        const platform::TextLayout layout(MakeRuns(largest / GetLargestSize()), frame.width, GetAlign());

        const double outline = std::max(largest / 14, 1.0), margin = std::ceil(outline + largest / 6);
        const double textWidth = std::min(layout.GetWidth(), frame.width), textHeight = layout.GetHeight();
        // The layout spans the whole frame; the picture only what is written.
        const double inset = GetAligned(box_.horizontal, frame.width - textWidth);
        const double top = std::clamp(frame.y + GetAligned(box_.vertical, frame.height - textHeight), margin,
                                      std::max(margin, height - textHeight - margin));
        const int pictureX = int(std::floor(frame.x + inset - margin)),
                  pictureY = int(std::floor(top - margin));

        // Never larger than the movie's picture, whatever the text.
        platform::Canvas canvas(std::min(int(std::ceil(textWidth + 2 * margin)), width),
                                std::min(int(std::ceil(textHeight + 2 * margin)), height));
        if (box_.background & 0xFF) {
            canvas.FillRect(
                {outline, outline, textWidth + 2 * (margin - outline), textHeight + 2 * (margin - outline)},
                ToColor(box_.background));
        }
        canvas.DrawText(layout, margin - inset, margin, outline);
        return {{pictureX, pictureY, canvas.TakeImage()}};
    }

private:
    static double GetAligned(int alignment, double room) {
        return alignment == 0 ? 0 : alignment > 0 ? room / 2 : room;
    }

    platform::TextAlign GetAlign() const {
        return box_.horizontal == 0  ? platform::TextAlign::Left
               : box_.horizontal > 0 ? platform::TextAlign::Center
                                     : platform::TextAlign::Right;
    }

    /// ffmpeg writes tracks without one, and a size that was meant for no picture in particular.
    bool HasPlace() const {
        return (box_.placement.width > 0 && box_.placement.height > 0) ||
               (box_.right > box_.left && box_.bottom > box_.top);
    }

    /// The text's box in the picture that is drawn for.
    platform::Rect GetFrame(double scaleX, double scaleY, int width, int height) const {
        const auto& place = box_.placement;
        platform::Rect frame = {place.x, place.y, double(place.width), double(place.height)};
        if (box_.right > box_.left && box_.bottom > box_.top) {
            frame = {place.x + box_.left, place.y + box_.top, double(box_.right - box_.left),
                     double(box_.bottom - box_.top)};
        }
        frame = {frame.x * scaleX, frame.y * scaleY, frame.width * scaleX, frame.height * scaleY};
        const bool isVisible = frame.width >= 1 && frame.height >= 1 && frame.x < width && frame.y < height;
        return isVisible ? frame
                         : platform::Rect{width / 12.0, height / 12.0, width * 10 / 12.0, height * 10 / 12.0};
    }

    double GetSize(const SubtitleStyle& style) const {
        return style.size > 0 ? style.size : box_.placement.movieHeight / kUsualLinesPerPicture;
    }

    double GetLargestSize() const {
        double largest = 1;
        for (const SubtitleTextRun& run : runs_) largest = std::max(largest, GetSize(run.style));
        return largest;
    }

    std::vector<TextRun> MakeRuns(double scale) const {
        std::vector<TextRun> runs;
        for (const SubtitleTextRun& run : runs_) {
            const SubtitleStyle& style = run.style;
            runs.push_back(
                {run.text,
                 {"", std::max(GetSize(style) * scale, 4.0), style.bold, style.italic, style.underline},
                 ToColor(style.color)});
        }
        return runs;
    }

    std::vector<SubtitleTextRun> runs_;
    SubtitleTextBox box_;
};

/// One character as the writers of 'styl' records count them: sequences of up to three bytes are one, of
/// longer ones each byte.
size_t CharacterLength(std::string_view text, size_t at) {
    const uint8_t first = uint8_t(text[at]);
    const auto isContinuation = [&](size_t i) { return i < text.size() && (text[i] & 0xC0) == 0x80; };
    if (first >= 0xC0 && first < 0xE0) return std::min<size_t>(2, text.size() - at);
    if (first >= 0xE0 && first < 0xF0)
        return std::min<size_t>(isContinuation(at + 2) ? 3 : 2, text.size() - at);
    return 1;
}

/// The length of a block like "{\\an8\\i1}" at the start of the text: codes that players know in any text.
/// Switches the faces that it names.
size_t ReadOverrideBlock(std::string_view text, SubtitleStyle& faces) {
    const size_t end = text.starts_with("{\\") ? text.find('}') : std::string_view::npos;
    if (end == std::string_view::npos) return 0;
    const auto hasCode = [block = text.substr(0, end)](std::string_view code) {
        return block.find(code) != std::string_view::npos;
    };
    faces.bold = hasCode("\\b1") || (faces.bold && !hasCode("\\b0"));
    faces.italic = hasCode("\\i1") || (faces.italic && !hasCode("\\i0"));
    faces.underline = hasCode("\\u1") || (faces.underline && !hasCode("\\u0"));
    return end + 1;
}

/// Many Hebrew and Arabic files are written for players that begin every line on the left: with the full stop
/// in front. Elsewhere no line begins with such a mark, unless with three dots.
bool IsWrittenFromLeft(std::string_view text) {
    constexpr std::string_view kMarks = ".,!?:;", kBesideMarks = " \"'-";
    bool beginsWithDots = false, endsSentence = false;
    while (!text.empty()) {
        std::string_view line = text.substr(0, text.find('\n'));
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        line.remove_prefix(std::min(line.find_first_not_of(kBesideMarks), line.size()));
        line = line.substr(0, line.find_last_not_of(kBesideMarks) + 1);
        if (line.empty()) continue;
        const bool hasDots = line.starts_with("..") || line.starts_with("…");
        if (!hasDots && kMarks.find(line.front()) != kMarks.npos) return true;
        beginsWithDots |= hasDots;
        endsSentence |= kMarks.find(line.back()) != kMarks.npos || line.ends_with("…");
    }
    return beginsWithDots && !endsSentence;
}

/// Of a line in Hebrew or Arabic, which may begin with a foreign name, or be one for the most part.
bool RunsFromRight(const TCFString& line) {
    int fromRight = 0, fromLeft = 0;
    for (const char16_t unit : line.GetUTF16()) {
        const UCharDirection direction = u_charDirection(unit);
        fromLeft += direction == U_LEFT_TO_RIGHT;
        fromRight += direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC;
        if (fromRight > 0 && fromLeft == 0) return true;
    }
    return fromRight > fromLeft;
}

/// Lines are laid out from the left, unless a mark in front of them turns them round.
void MarkDirections(std::vector<SubtitleTextRun>& runs) {
    constexpr std::string_view kFromRight = "\u202B";
    std::string text;
    for (const SubtitleTextRun& run : runs) text += run.text;
    if (IsWrittenFromLeft(text)) return;
    std::string_view rest = text;
    bool beginsLine = true;
    for (SubtitleTextRun& run : runs) {
        for (const char c : std::exchange(run.text, {})) {
            if (beginsLine && RunsFromRight(rest.substr(0, rest.find('\n')))) run.text += kFromRight;
            beginsLine = c == '\n';
            run.text += c;
            rest.remove_prefix(1);
        }
    }
}

/// The text in its own encoding: UTF-8, UTF-16 with its mark, in old movies also Mac Roman.
std::string ReadText(std::span<const uint8_t> bytes) {
    constexpr uint32_t kUTF16 = TCFString::kUTF16;
    const uint16_t mark = ByteReader(bytes).BE16();
    if (mark == 0xFEFF || mark == 0xFFFE) {
        std::vector<uint8_t> units(bytes.begin() + 2, bytes.begin() + ptrdiff_t(bytes.size() / 2 * 2));
        if (mark == 0xFEFF) {
            for (size_t i = 0; i < units.size(); i += 2) std::swap(units[i], units[i + 1]);
        }
        return TCFString::FromBytes(units.data(), units.size(), kUTF16).GetUTF8CString();
    }
    if (!TCFString::FromBytes(bytes.data(), bytes.size(), TCFString::kUTF8).IsEmpty()) {
        return {bytes.begin(), bytes.end()};
    }
    return TCFString::FromBytes(bytes.data(), bytes.size(), TCFString::kMacRoman).GetUTF8CString();
}

class TextSubtitleDecoder : public SubtitleDecoder {
public:
    TextSubtitleDecoder(std::span<const uint8_t> bytes, const Placement& placement) {
        const SampleDescriptionReader description(bytes);
        box_.placement = placement;
        if (description.GetFormat() == FourCC("tx3g")) {
            ReadTimedText(description, bytes);
        } else {
            ReadQuickTimeText(description);
        }
    }

    std::vector<SubtitleEvent> Decode(const platform::Packet& sample) override {
        const int64_t end = sample.duration > 0 ? sample.pts + sample.duration : INT64_MAX;
        return {{sample.pts, end, MakeContent(sample.Data())}};
    }

private:
    // Single bytes stand as they are in either byte order.
    void ReadTimedText(const SampleDescriptionReader& description, std::span<const uint8_t> bytes) {
        if (bytes.size() < 46) return;
        ByteReader in(bytes);
        in.Seek(20);
        box_.horizontal = int8_t(in.U8());
        box_.vertical = int8_t(in.U8());
        box_.background = in.BE32();
        box_.top = int16_t(description.Get16(26));
        box_.left = int16_t(description.Get16(28));
        box_.bottom = int16_t(description.Get16(30));
        box_.right = int16_t(description.Get16(32));
        in.Seek(40);
        style_ = ReadStyle(in);
        readsStyles_ = true;
    }

    void ReadQuickTimeText(const SampleDescriptionReader& description) {
        box_.horizontal = int32_t(description.Get32(20));
        box_.top = int16_t(description.Get16(30));
        box_.left = int16_t(description.Get16(32));
        box_.bottom = int16_t(description.Get16(34));
        box_.right = int16_t(description.Get16(36));
        style_.size = description.Get16(50);
    }

    /// Face, size and color, as in 'styl' records.
    static SubtitleStyle ReadStyle(ByteReader& in) {
        const uint8_t faces = in.U8(), size = in.U8();
        return {(faces & 1) != 0, (faces & 2) != 0, (faces & 4) != 0, double(size), in.BE32()};
    }
    struct StyleRecord {
        size_t start, end;  // in characters
        SubtitleStyle style;
    };

    std::shared_ptr<const SubtitleContent> MakeContent(std::span<const uint8_t> sample) const {
        if (sample.size() < 3) return nullptr;
        ByteReader in(sample);
        const size_t length = in.BE16();
        const auto text = in.Bytes(std::min(length, in.GetLeft()));
        const auto records = readsStyles_ ? FindStyles(in.Rest()) : std::vector<StyleRecord>();
        std::vector<SubtitleTextRun> runs = SplitRuns(ReadText(text), records);
        const bool isBlank = std::ranges::all_of(runs, [](const SubtitleTextRun& run) {
            return run.text.find_first_not_of(" \t\r\n") == std::string::npos;
        });
        return isBlank ? nullptr : MakeTextContent(std::move(runs), box_);
    }

    static std::vector<StyleRecord> FindStyles(std::span<const uint8_t> atoms) {
        constexpr size_t kRecordSize = 12;
        std::vector<StyleRecord> records;
        ByteReader in(FindAtom(atoms, FourCC("styl")));
        in.Skip(2);  // their number
        while (in.GetLeft() >= kRecordSize) {
            StyleRecord& record = records.emplace_back();
            record.start = in.BE16();
            record.end = in.BE16();
            in.Skip(2);  // font
            record.style = ReadStyle(in);
        }
        return records;
    }

    std::vector<SubtitleTextRun> SplitRuns(const std::string& text,
                                           const std::vector<StyleRecord>& records) const {
        std::vector<SubtitleTextRun> runs;
        SubtitleStyle overrides;
        size_t blockEnd = 0;
        auto record = records.begin();
        for (size_t at = 0, index = 0; at < text.size(); index++) {
            const size_t length = CharacterLength(text, at);
            if (at >= blockEnd)
                blockEnd = at + ReadOverrideBlock(std::string_view(text).substr(at), overrides);
            if (at < blockEnd) {
                at += length;
                continue;
            }
            while (record != records.end() && index >= record->end) ++record;
            const bool hasOwn = record != records.end() && index >= record->start;
            SubtitleStyle style = hasOwn ? record->style : style_;
            style.bold |= overrides.bold;
            style.italic |= overrides.italic;
            style.underline |= overrides.underline;
            if (runs.empty() || runs.back().style != style) runs.push_back({"", style});
            if (text[at] != '\r') runs.back().text.append(text, at, length);
            at += length;
        }
        MarkDirections(runs);
        return runs;
    }

    SubtitleTextBox box_;
    SubtitleStyle style_;
    bool readsStyles_ = false;
};

}  // namespace

std::shared_ptr<const SubtitleContent> MakeTextContent(std::vector<SubtitleTextRun> runs,
                                                       const SubtitleTextBox& box) {
    return std::make_shared<TextContent>(std::move(runs), box);
}

std::unique_ptr<SubtitleDecoder> MakeTextSubtitleDecoder(std::span<const uint8_t> description,
                                                         const SubtitleDecoder::Placement& placement) {
    return std::make_unique<TextSubtitleDecoder>(description, placement);
}
