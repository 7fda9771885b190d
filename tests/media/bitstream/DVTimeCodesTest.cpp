#include "media/bitstream/DVTimeCodes.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

struct Step {
    int frames;             // so many follow, counted from `first` on
    int first;              // since the start of an hour
    int clock = 0;          // seconds
    bool isMarked = false;  // the first one begins a recording
};

uint8_t ToBCD(int number) {
    return uint8_t(number / 10 << 4 | number % 10);
}

void PutPack(std::vector<uint8_t>& frame, size_t place, std::vector<uint8_t> pack) {
    std::ranges::copy(pack, frame.begin() + std::ptrdiff_t(place));
}

/// The blocks before audio and video. A negative number is a frame without a time code.
std::vector<uint8_t> MakeFrame(int rate, int number, int clock, bool isMarked) {
    constexpr size_t kBlock = 80;
    std::vector<uint8_t> frame(6 * kBlock, 0xFF);
    frame[3] = rate == 25 ? 0xBF : 0x3F;
    const int seconds = number / rate;
    if (number >= 0)
        PutPack(frame, kBlock + 6 + 3 * 8,
                {0x13, ToBCD(number % rate), ToBCD(seconds % 60), ToBCD(seconds / 60), ToBCD(1)});
    PutPack(frame, 3 * kBlock + 3 + 5, {0x61, 0x3F, uint8_t(isMarked ? 0x48 : 0xC8), 0xFC, 0xFF});
    PutPack(frame, 3 * kBlock + 3 + 15, {0x63, 0xFF, ToBCD(clock), 0, 0});
    return frame;
}

double FindMissingFrames(int rate, const std::vector<Step>& steps) {
    const double frameTime = rate == 25 ? 1 / 25.0 : 1001 / 30000.0;
    DVTimeCodes timeCodes;
    double missing = 0;
    int shown = 0;
    for (const Step& step : steps)
        for (int i = 0; i < step.frames; ++i) {
            const int number = step.first < 0 ? -1 : step.first + i;
            missing += timeCodes.AddFrame(MakeFrame(rate, number, step.clock, step.isMarked && i == 0),
                                          shown++ * frameTime);
        }
    return missing / frameTime;
}

}  // namespace

TEST(DVTimeCodes, TellMissingFramesFromWhatTapesHold) {
    const struct {
        const char* name;
        int rate;
        std::vector<Step> steps;
        int missing;
    } kCases[] = {
        {"some are missing", 25, {{50, 1000}, {50, 1060}, {50, 1111}}, 11},
        {"behind frames without time codes", 25, {{50, 1000}, {5, -1}, {50, 1065}}, 10},
        {"a scene was cut out", 25, {{50, 1000}, {50, 1100, 2}}, 0},
        {"the next recording leaves out some numbers", 25, {{50, 1000}, {50, 1060, 9}}, 0},
        {"so does one of a camera whose clock isn't set", 25, {{50, 1000}, {50, 1060, 0, true}}, 0},
        {"the next recording begins anew", 25, {{50, 1000}, {50, 0}}, 0},
        {"one code is damaged", 25, {{50, 1000}, {1, 1060}, {50, 1051}}, 0},
        {"others were repeated in their place", 25, {{50, 1000}, {1, 1049}, {1, 1049}, {50, 1052}}, 0},
        {"drop frame", 30, {{50, 1750}, {50, 1802}}, 0},
        {"drop frame at the tenth minute", 30, {{100, 17950}}, 0},
        {"non-drop frame", 30, {{100, 1750}}, 0},
        {"some are missing at 30 frames", 30, {{50, 1000}, {50, 1060}}, 10},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.name);
        EXPECT_NEAR(FindMissingFrames(row.rate, row.steps), row.missing, 0.01);
    }
    EXPECT_EQ(DVTimeCodes().AddFrame(std::vector<uint8_t>(100, 0xFF), 0), 0) << "a torn frame";
}
