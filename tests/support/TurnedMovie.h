// Movies of cameras that were held upright or upside down.
#pragma once

#include "support/Tools.h"

#include <algorithm>
#include <string_view>

/// Lets a movie's header say that its first track is shown turned by so many degrees, as ffprobe counts them.
inline void TurnMovie(const std::string& path, int degrees) {
    std::vector<uint8_t> file = ReadWholeFile(path);
    constexpr std::string_view kType = "tkhd";
    const auto header = std::search(file.begin(), file.end(), kType.begin(), kType.end());
    ASSERT_NE(header, file.end());
    const int cosine = degrees == 0 ? 1 : degrees == 180 ? -1 : 0;
    const int sine = degrees == 90 ? 1 : degrees == 270 ? -1 : 0;
    constexpr int kMatrix = 44;  // nine numbers, of which the first, second, fourth and fifth turn
    for (const auto& [place, value] : {std::pair(0, cosine), {1, -sine}, {3, sine}, {4, cosine}}) {
        const auto number = header + kMatrix + 4 * place;
        std::fill_n(number, 2, uint8_t(value < 0 ? 0xFF : 0));
        number[1] = uint8_t(value);
    }
    WriteWholeFile(path, file);
}
