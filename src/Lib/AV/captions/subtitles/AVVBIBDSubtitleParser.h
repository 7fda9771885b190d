// Presentation graphics of Blu-ray discs, with one object to a display set.
#pragma once

#include "Lib/AV/captions/subtitles/AVVBIBitmapSubtitleParser.h"
#include "core/ByteReader.h"

#include <array>

namespace av {

class AVVBIBDSubtitleParser : public AVVBIBitmapSubtitleParser {
public:
    void Reset() override { *this = {}; }
    /// Whole segments; a display set shows at its end segment.
    bool Parse(std::span<const uint8_t> unit) override;

private:
    void ReadPalette(ByteReader in);
    void ReadObject(ByteReader in);
    void ReadComposition(ByteReader in);
    void Compose();

    int videoWidth_ = 0, videoHeight_ = 0;
    bool hasObject_ = false;  // in the composition
    int x_ = 0, y_ = 0;
    std::array<platform::Color, 256> palette_ = MakeClearPalette();
    int width_ = 0, height_ = 0;
    std::vector<uint8_t> runs_;
    size_t runsSize_ = 0;  // when all fragments have come

    static std::array<platform::Color, 256> MakeClearPalette();
};

}  // namespace av
