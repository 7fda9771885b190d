// Subtitles that are text: 3GPP timed text, QuickTime text, and plain text out of captions.
#pragma once

#include "movies/subtitles/Subtitles.h"

#include <string>

/// Smaller text is enlarged: many files state a size that was meant for a much smaller picture.
constexpr double kMaxLinesPerPicture = 27;

/// How a piece of text looks.
struct SubtitleStyle {
    bool bold = false, italic = false, underline = false;
    double size = 0;              // in the movie's own pixels; 0 the usual one
    uint32_t color = 0xFFFFFFFF;  // 0xRRGGBBAA
    bool operator==(const SubtitleStyle&) const = default;
};

struct SubtitleTextRun {
    std::string text;  // UTF-8
    SubtitleStyle style;
};

/// Where the text stands, in the movie's own pixels.
struct SubtitleTextBox {
    SubtitleDecoder::Placement placement;
    int top = 0, left = 0, bottom = 0, right = 0;  // in the track; empty: the whole track
    int horizontal = 1, vertical = -1;             // 0 left or top, 1 centre, -1 right or bottom
    uint32_t background = 0;                       // 0xRRGGBBAA behind the lines
};

std::shared_ptr<const SubtitleContent> MakeTextContent(std::vector<SubtitleTextRun> runs,
                                                       const SubtitleTextBox& box);

/// For descriptions 'tx3g' and 'text'.
std::unique_ptr<SubtitleDecoder> MakeTextSubtitleDecoder(std::span<const uint8_t> description,
                                                         const SubtitleDecoder::Placement& placement);
