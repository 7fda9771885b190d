// Styled subtitle text. The readers write the tags <b>, <i>, <u> and <font color=#RRGGBB size=N> into their
// texts; tracks carry them as 3GPP timed text.
#pragma once

#include "media/mp4/SampleDescription.h"

#include <climits>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The style of a stretch of text as a 'tx3g' description and its samples hold it.
struct TimedTextStyle {
    enum Face : uint8_t { kBold = 1, kItalic = 2, kUnderline = 4 };
    uint16_t fontID = 1;
    uint8_t face = 0;
    uint8_t size = 0;
    uint32_t color = 0xFFFFFFFF;  // red, green, blue, alpha
    bool operator==(const TimedTextStyle&) const = default;
};

/// What becomes of the sizes that a markup states.
struct FontSizes {
    double scale = 1;
    int smallest = 0, largest = INT_MAX;
};

/// A 'tx3g' sample of at most 4,096 bytes; two zero bytes for a blank text.
std::vector<uint8_t> BuildTimedTextSample(std::string_view markup, const TimedTextStyle& standard,
                                          const FontSizes& sizes = {});

std::string RemoveMarkup(std::string_view markup);

/// "#RRGGBB", or the name of a color that subtitles use.
std::optional<uint32_t> ParseHTMLColor(std::string_view text);
/// Empty without a color and a size.
std::string MakeFontTag(std::optional<uint32_t> color, int size);
