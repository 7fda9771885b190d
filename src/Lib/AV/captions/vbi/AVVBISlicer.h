// Turns the raw samples of vertical-blanking lines into the bits of the services on them, and writes sliced
// lines in the form that CVBIParser reads.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace av {

enum VBIService : uint8_t {
    kVBITeletext = 1,
    kVBIMoji = 3,
    kVBIClosedCaptions = 4,
    kVBIWideScreen = 5,
    kVBIBiphaseVPS = 7,
    kVBIVPS = 8,
};

/// Also the form of the lines that a host has sliced itself.
struct AVVBISlicedLine {
    int32_t unused = 0;
    int32_t field = 0;  // 0 or 1
    int32_t line = 0;
    int32_t bitCount = 0;
    uint8_t service = 0;
    uint8_t data[59] = {};
};
static_assert(sizeof(AVVBISlicedLine) == 76);

class AVVBISlicer {
public:
    static constexpr int kSamplesPerLine = 1440;  // at 27 MHz, one byte each
    static constexpr int kMaxLines = 42;

    struct Field {
        int32_t firstLine = 0, lineCount = 0;
    };

    /// 525 or 625 lines.
    AVVBISlicer(int32_t lineSystem, Field first, Field second)
        : lineSystem_(lineSystem), fields_{first, second} {}

    /// The lines of the two fields lie in turns. Answers those that carry a service, field by field.
    std::vector<AVVBISlicedLine> SliceBuffer(std::span<const uint8_t> samples) const;

private:
    int32_t lineSystem_;
    Field fields_[2];
};

std::vector<uint8_t> WriteSlicedLines(std::span<const AVVBISlicedLine> lines);

}  // namespace av
