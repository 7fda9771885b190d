/*
 * Finds digital services in rows of raw video samples and packs the results into bytes.
 * SliceBuffer takes the rows of two interleaved fields; SliceLine sets a threshold between dark
 * and bright, finds the first pulse and tries the entries of kServices that suit the line number,
 * field and remaining room. For each, a LineSlicer hunts for the run-in pattern and reads the data
 * bits at fixed steps from there, and the first match wins. WriteSlicedLines lays lines out as
 * CVBIParser::ReadSlicedLines takes them apart, so the two must change together.
 */
#include "Lib/AV/captions/vbi/AVVBISlicer.h"

#include "core/ByteWriter.h"

#include <algorithm>
#include <optional>

namespace av {
namespace {

constexpr int kLineLength = AVVBISlicer::kSamplesPerLine;
constexpr double kSampleRate = 27e6;
using Line = std::span<const uint8_t, kLineLength>;

enum class Modulation { kLowBitFirst, kLastGroupFirst, kGroupsInOrder };

// Filter weights in 256ths.
constexpr int kNarrowFilter[] = {64, 128, 64}, kWideFilter[] = {25, 51, 102, 51, 25};

// Of the elements before the data, patternBits are sampled to be compared with the pattern, while
// startCodeBits are merely stepped over. With runInCycles at 0 the search begins at the first
// rising edge, without RefineStart.
struct AVVBISlicerDataType {
    int32_t lineSystem;
    VBIService service;
    int firstLine, lastLine;
    bool isInBothFields;
    Modulation modulation;
    double runInRate, dataRate;  // elements a second
    int patternBits, startCodeBits, dataElements, elementsPerBit, runInCycles;
    uint32_t pattern;
    std::span<const int> filter;
    int bitShift;

    double GetRunInStep() const { return kSampleRate / runInRate; }
    double GetDataStep() const { return kSampleRate / dataRate; }
    // In samples. Closed captions need 26.8 * 19 + 53.6 * 16, about 1367 of the 1440, so SliceLine
    // tries them only if the first pulse rises by sample 72.
    double GetDuration() const {
        return GetRunInStep() * (patternBits + startCodeBits) + GetDataStep() * dataElements;
    }
};

// clang-format off
constexpr AVVBISlicerDataType kServices[] = {
    {525, kVBIMoji,            7, 21, true,  Modulation::kLowBitFirst,    5'727'272, 5'727'272, 24,  0, 272, 1, 7, 0xAAAAE5,   kNarrowFilter, 2},
    {525, kVBIClosedCaptions, 21, 21, true,  Modulation::kLowBitFirst,    1'006'976,   503'488, 19,  0,  16, 1, 5, 0x55543,    kWideFilter,   0},
    {625, kVBITeletext,        7, 22, true,  Modulation::kLowBitFirst,    6'937'500, 6'937'500, 24,  0, 336, 1, 7, 0xAAAAE4,   kNarrowFilter, 0},
    {625, kVBIVPS,            16, 16, false, Modulation::kGroupsInOrder,  5'000'000, 5'000'000, 32,  0, 208, 2, 7, 0xAAAA8A99, kWideFilter,   0},
    {625, kVBIWideScreen,     23, 23, false, Modulation::kLastGroupFirst, 5'000'000, 5'000'000, 29, 24,  84, 6, 0, 0x1F1C71C7, kWideFilter,   0},
};
// clang-format on

struct Pulse {
    int rise = 0, fall = 0, peak = 0;
};

/// In the first quarter of the line, from a sample below the threshold on.
std::optional<Pulse> FindPulse(Line samples, int from, int threshold) {
    // A start inside a pulse would hide its rising edge. RefineStart may go on from a pulse's
    // fall, since that sample is already at or below the threshold.
    if (samples[from] > threshold) return std::nullopt;
    Pulse pulse{.peak = from};
    for (int i = from + 1; i < kLineLength / 4; ++i) {
        const bool isHigh = samples[i] > threshold, wasHigh = samples[i - 1] > threshold;
        if (isHigh && !wasHigh) pulse.rise = i;
        if (samples[i] > samples[pulse.peak]) pulse.peak = i;
        if (!isHigh && wasHigh) {
            pulse.fall = i;
            return pulse.rise > 4 ? std::optional(pulse) : std::nullopt;
        }
    }
    return std::nullopt;
}

/// Looks for one service on one line.
class LineSlicer {
public:
    LineSlicer(Line samples, int threshold, const AVVBISlicerDataType& type)
        : samples_(samples), threshold_(threshold), type_(type), runInStep_(type.GetRunInStep()) {}

    std::optional<AVVBISlicedLine> Slice(const Pulse& first) const {
        const int half = int(runInStep_ / 2),
                  base = type_.runInCycles ? RefineStart(first) : first.rise + half;
        // Tries one sample after another over eight elements, as the estimated start may be off by
        // a fraction of an element or by several.
        for (int start = base; start < base + int(runInStep_ * 8); ++start) {
            const std::optional<int> late = MatchPattern(start);
            if (!late) continue;
            const int skipped = type_.patternBits + type_.startCodeBits - *late;
            // The start is the middle of a run-in element. Caption data elements are twice as
            // long, so their middle lies half a run-in element further on.
            return ReadData(start + int(skipped * runInStep_) +
                            (type_.dataRate != type_.runInRate ? half : 0));
        }
        return std::nullopt;
    }

private:
    /// The middle of the first element, reckoned back from the last cycle of the run-in if it is there.
    int RefineStart(const Pulse& first) const {
        const int middle = first.rise + (first.fall - first.rise) / 2;
        std::optional<Pulse> pulse = first;
        for (int cycle = 1; cycle < type_.runInCycles && pulse; ++cycle)
            pulse = FindPulse(samples_, pulse->fall, threshold_);
        // A cycle is two elements, so seven cycles put the last peak 6 * 2 steps after the first:
        // 46 samples for teletext at 3.89 each. If a cycle is missing or the result is too near
        // the edge, the middle of the first pulse serves.
        const int start = pulse ? pulse->peak - int((type_.runInCycles - 1) * 2 * runInStep_) : 0;
        return start >= 4 ? start : middle;
    }

    bool SampleElement(int start, int index, double step) const {
        const int taps = int(type_.filter.size());
        // The filter is centred on the element, and the clamp keeps all its taps within the line.
        int position = std::clamp(start + int(step * index) - taps / 2, 0, kLineLength - taps), sum = 0;
        for (const int weight : type_.filter) sum += samples_[position++] * weight >> 8;
        return sum > threshold_;
    }

    /// By how many elements the start is late: the first ones of the run-in are often too weak to be seen.
    std::optional<int> MatchPattern(int start) const {
        uint32_t bits = 0;
        for (int i = 0; i < type_.patternBits; ++i) bits = bits << 1 | SampleElement(start, i, runInStep_);
        // The comparison leaves out the pattern's first eight bits. A start that is two elements
        // late has read two bits past the pattern; shifting them out makes the rest match, and
        // Slice then skips 22 elements instead of 24.
        const uint32_t mask = (1u << (type_.patternBits - 8)) - 1;
        for (int late = 0; late < 7; ++late)
            if (((bits >> late ^ type_.pattern) & mask) == 0) return late;
        return std::nullopt;
    }

    AVVBISlicedLine ReadData(int start) const {
        const int count = type_.dataElements / type_.elementsPerBit;
        AVVBISlicedLine line{.bitCount = count + type_.bitShift, .service = type_.service};
        for (int bit = 0; bit < count; ++bit) {
            // One element stands for the whole group: the first of a VPS pair or of the six in a
            // wide-screen bit. For wide screen, the bit sent last goes to the top of the first
            // byte.
            const int group = type_.modulation == Modulation::kLastGroupFirst ? count - 1 - bit : bit;
            if (!SampleElement(start, group * type_.elementsPerBit, type_.GetDataStep())) continue;
            // A bitShift of 2 leaves the two lowest bits of the first byte at zero and is counted
            // in bitCount, so 272 elements give 274 bits.
            const int place = bit + type_.bitShift;
            line.data[place / 8] |=
                uint8_t(type_.modulation == Modulation::kLowBitFirst ? 1 << place % 8 : 0x80 >> place % 8);
        }
        return line;
    }

    const Line samples_;
    const int threshold_;
    const AVVBISlicerDataType& type_;
    const double runInStep_;
};

std::optional<AVVBISlicedLine> SliceLine(Line samples, int32_t lineSystem, int field, int64_t number) {
    constexpr int kLeastSwing = 61;
    const auto [least, most] = std::ranges::minmax(samples.subspan<100, 620>());
    // With samples from 16 to 77 the swing of 61 is just enough, and the threshold is 46. A
    // flatter line counts as empty.
    const int threshold = least + (most - least) / 2;
    const std::optional<Pulse> first = FindPulse(samples, 0, threshold);
    if (most - least < kLeastSwing || !first) return std::nullopt;
    for (const AVVBISlicerDataType& type : kServices) {
        if (type.lineSystem != lineSystem || number < type.firstLine || number > type.lastLine ||
            (field == 1 && !type.isInBothFields) || type.GetDuration() >= kLineLength - first->rise)
            continue;
        if (std::optional<AVVBISlicedLine> line = LineSlicer(samples, threshold, type).Slice(*first)) {
            line->field = field;
            line->line = int32_t(number);
            return line;
        }
    }
    return std::nullopt;
}

}  // namespace

std::vector<AVVBISlicedLine> AVVBISlicer::SliceBuffer(std::span<const uint8_t> samples) const {
    const int64_t total = std::min<int64_t>({int64_t(fields_[0].lineCount) + fields_[1].lineCount, kMaxLines,
                                             int64_t(samples.size() / kLineLength)});
    std::vector<AVVBISlicedLine> lines;
    for (int field = 0; field < 2; ++field) {
        // Line k of a field is row 2k + field: the fourth line of the second field is row 7. The
        // total also stops reading before an incomplete last row.
        for (int k = 0; k < fields_[field].lineCount && 2 * k + field < total; ++k) {
            const Line row = samples.subspan(size_t(2 * k + field) * kLineLength).first<kLineLength>();
            if (const auto line = SliceLine(row, lineSystem_, field, int64_t(fields_[field].firstLine) + k))
                lines.push_back(*line);
        }
    }
    return lines;
}

std::vector<uint8_t> WriteSlicedLines(std::span<const AVVBISlicedLine> lines) {
    ByteWriter out;
    out.U8(0x80).BE16(0xFFFF).Text("Gorv");
    for (const AVVBISlicedLine& line : lines) {
        // The cap keeps the copy within data if a host gives too large a bitCount.
        const uint32_t size = std::min<uint32_t>((uint32_t(line.bitCount) + 7) / 8, sizeof line.data);
        // Rounds size + 6 up to whole words: 13 bytes of VPS give 5 words and 1 byte of padding,
        // 42 of teletext give 12 and none.
        const uint32_t words = (size + 9) / 4, padding = 4 * words - size - 6;
        const uint32_t field = line.field != 0, number = uint32_t(line.line);
        out.BE24(0x00FFFF).U8(0x90 | field << 2).U8(0x80).U8(0x80 | words);
        // The line number is split over two bytes: 21 becomes 2 in the first and 5 in the high
        // half of the second.
        out.U8(field << 6 | (number / 8 & 0x3F)).U8(number % 8 << 4 | (line.service & 0x0F));
        out.Bytes({line.data, size});
        for (uint32_t i = 0; i < padding; ++i) out.U8(padding);
        out.U8(0).U8(size).BE32(0);
    }
    return out.Take();
}

}  // namespace av
