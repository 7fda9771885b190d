#include "Lib/AV/captions/subtitles/AVVBIDVDSubtitleParser.h"

#include "core/BitStream.h"
#include "core/ByteReader.h"

#include <climits>

namespace av {
namespace {

using Bytes = std::span<const uint8_t>;
using platform::Color;

/// What the commands have set.
struct Display {
    uint16_t colors = 0, contrasts = 0;  // a nibble for each pixel value, 0 the lowest
    int left = 0, top = 0, width = 0, height = 0;
    std::optional<std::array<uint32_t, 2>> fields;  // where their pixels lie
    bool isExtended = false;
    Bytes palette, transparencies;  // of the extended form

    uint8_t GetAlpha(size_t value) const { return uint8_t((contrasts >> 4 * value & 15) * 17); }
};

struct Subpicture {
    Display display;
    int64_t stopTime = 0;
};

void ReadArea(ByteReader& in, Display& display) {
    const uint32_t columns = in.BE24(), rows = in.BE24();
    display.left = int(columns >> 12);
    display.width = int(columns & 0xFFF) - display.left + 1;
    display.top = int(rows >> 12);
    display.height = int(rows & 0xFFF) - display.top + 1;
}

/// Answers whether they stop the display.
bool ReadCommands(ByteReader& in, Display& display) {
    for (bool stops = false;;) {
        switch (const uint8_t command = in.GetLeft() > 0 ? in.U8() : 0xFF) {
            case 0x00:  // forced start
            case 0x01:  // start
                break;
            case 0x02:
                stops = true;
                break;
            case 0x03:
                display.colors = in.BE16();
                break;
            case 0x04:
                display.contrasts = in.BE16();
                break;
            case 0x05:
            case 0x85:
                ReadArea(in, display);
                display.isExtended |= command == 0x85;
                break;
            case 0x06:
                display.fields = {in.BE16(), in.BE16()};
                break;
            case 0x86:
                display.fields = {in.BE32(), in.BE32()};
                break;
            case 0x83:
                display.palette = in.Bytes(3 * 256);
                break;
            case 0x84:
                display.transparencies = in.Bytes(256);
                break;
            default:
                return stops;
        }
    }
}

/// The display as the last control sequence with pixels leaves it.
std::optional<Subpicture> ReadControlSequences(Bytes unit) {
    ByteReader in(unit);
    const bool hasLongOffsets = in.BE16() == 0;
    if (hasLongOffsets) in.Skip(4);
    const auto readOffset = [&] { return hasLongOffsets ? in.BE32() : in.BE16(); };
    Display display;
    Subpicture result;
    // Each sequence must lie behind the last, whose own link points at itself.
    for (size_t next = readOffset();
         next >= in.GetPosition() && next + (hasLongOffsets ? 6 : 4) < unit.size();) {
        in.Seek(next);
        const int64_t delay = in.BE16() * 1024;
        next = readOffset();
        display.fields.reset();
        if (ReadCommands(in, display)) result.stopTime = delay;
        if (!in.IsGood()) return std::nullopt;
        if (display.fields && display.width > 0 && display.height > 0) result.display = display;
    }
    if (!result.display.fields || (result.display.isExtended && result.display.palette.empty()))
        return std::nullopt;
    return result;
}

struct Run {
    int length;  // 0: to the end of the line
    uint8_t value;
};

Run ReadRun(CBitStream& in) {
    uint32_t code = in.GetBits(4);
    for (uint32_t least = 4; least <= 64 && code < least; least *= 4) code = code << 4 | in.GetBits(4);
    return {int(code >> 2), uint8_t(code & 3)};
}

Run ReadExtendedRun(CBitStream& in) {
    const bool isRun = in.GetBit();
    const auto value = uint8_t(in.GetBits(in.GetBit() ? 8 : 2));
    if (!isRun) return {1, value};
    if (!in.GetBit()) return {int(in.GetBits(3)) + 2, value};
    const int length = int(in.GetBits(7));
    return {length ? length + 9 : 0, value};
}

/// Calls `put(x, y, run)` for the top field, then for the bottom one.
template <class Put>
void ForEachRun(Bytes unit, const Display& display, Put put) {
    for (size_t field = 0; field < 2; ++field) {
        CBitStream in(unit);
        in.SetBytePosition((*display.fields)[field]);
        for (int y = int(field); y < display.height; y += 2, in.ByteAlign()) {
            for (int x = 0; x < display.width && in.BitsLeft() > 0;) {
                Run run = display.isExtended ? ReadExtendedRun(in) : ReadRun(in);
                if (run.length == 0 || run.length > display.width - x) run.length = display.width - x;
                put(display.left + x, display.top + y, run);
                x += run.length;
            }
        }
    }
}

/// The last visible pixel belongs to the outline; of the other values, the more frequent is the text.
std::vector<Color> GuessColors(Bytes unit, const Display& display) {
    std::array<int64_t, 4> counts = {};
    uint8_t outline = 0;
    ForEachRun(unit, display, [&](int, int, Run run) {
        if (display.GetAlpha(run.value) > 0) counts[outline = run.value] += run.length;
    });
    std::vector<size_t> inner;
    for (size_t value = 0; value < counts.size() && inner.size() < 2; ++value)
        if (value != outline && counts[value] > 0) inner.push_back(value);
    std::ranges::stable_sort(inner, std::greater(), [&](size_t value) { return counts[value]; });

    std::vector<Color> colors(4, platform::kBlack);
    colors[inner.empty() ? outline : inner[0]] =
        platform::kWhite;  // text without an outline must be readable
    if (inner.size() > 1) colors[inner[1]] = Color::FromHex(0x808080);
    return colors;
}

std::vector<Color> GetColors(Bytes unit, const Display& display, const std::array<Color, 16>* palette) {
    std::vector<Color> colors;
    if (display.isExtended) {
        for (size_t i = 0; i < 256; ++i) {
            const Bytes entry = display.palette.subspan(3 * i);
            const uint8_t alpha = display.transparencies.empty() ? 0 : 255 - display.transparencies[i];
            colors.push_back(ColorFromYCrCb(entry[0], entry[1], entry[2], alpha));
        }
        return colors;
    }
    if (!palette) colors = GuessColors(unit, display);
    for (size_t value = 0; value < 4; ++value) {
        if (palette) colors.push_back((*palette)[display.colors >> 4 * value & 15]);
        colors[value].alpha = display.GetAlpha(value);
    }
    return colors;
}

}  // namespace

bool AVVBIDVDSubtitleParser::Parse(Bytes unit) {
    Hide();
    const std::optional<Subpicture> picture = ReadControlSequences(unit);
    if (!picture) return true;
    const Display& display = picture->display;
    const auto [width, height] =
        ChooseCanvasSize(display.left, display.left + display.width, display.top + display.height);
    SubtitleCanvas& canvas =
        Show(width, height, picture->stopTime > 0 ? picture->stopTime : kOpenEndedDuration);
    const std::vector<Color> colors = GetColors(unit, display, palette_ ? &*palette_ : nullptr);
    ForEachRun(unit, display,
               [&](int x, int y, Run run) { canvas.PutRun(x, y, run.length, colors[run.value]); });
    return true;
}

void AVVBIDVDSubtitleParser::SetPalette(const std::array<uint32_t, 16>& words, bool isYCrCb) {
    palette_.reset();
    if (std::ranges::all_of(words, [](uint32_t word) { return (word & 0xFFFFFF) == 0; })) return;
    std::ranges::transform(words, palette_.emplace().begin(), [&](uint32_t word) {
        const Color bytes = Color::FromHex(word);
        return isYCrCb ? ColorFromYCrCb(bytes.red, bytes.green, bytes.blue, 255) : bytes;
    });
}

std::pair<int, int> AVVBIDVDSubtitleParser::ChooseCanvasSize(int left, int right, int bottom) const {
    constexpr std::pair<int, int> kSizes[] = {
        {720, 480}, {720, 576}, {1280, 720}, {1440, 1080}, {1920, 1080}};
    if (right <= videoWidth_ && bottom <= videoHeight_) return {videoWidth_, videoHeight_};
    std::pair best((right + 1) & ~1, (bottom + 1) & ~1);
    for (int least = INT_MAX; const auto& [width, height] : kSizes) {
        const int distance = std::abs(width - (left + right)) + height - bottom;
        if (width < right || height < bottom || distance >= least) continue;
        least = distance;
        best = {width, height};
    }
    return best;
}

}  // namespace av
