// Presentation graphics of Blu-ray discs.
#pragma once

#include "Lib/AV/captions/subtitles/AVVBIBitmapSubtitleParser.h"
#include "core/ByteReader.h"

#include <array>
#include <map>

namespace av {

class AVVBIBDSubtitleParser : public AVVBIBitmapSubtitleParser {
public:
    void Reset() override { *this = {}; }
    /// Whole segments; a display set shows at its end segment.
    bool Parse(std::span<const uint8_t> unit) override;

private:
    enum SegmentType : uint8_t { kPalette = 0x14, kObject = 0x15, kComposition = 0x16, kEnd = 0x80 };
    using Palette = std::array<platform::Color, 256>;
    struct Object {
        int width = 0, height = 0;
        std::vector<uint8_t> runs = {};
        size_t runsSize = 0;  // when all fragments have come
    };
    struct Place {
        uint16_t objectID;
        int x, y;
    };

    void ReadPalette(ByteReader in);
    void ReadObject(ByteReader in);
    void ReadComposition(ByteReader in);
    void Compose();

    int videoWidth_ = 0, videoHeight_ = 0;
    std::vector<Place> composition_;
    uint8_t paletteID_ = 0;  // of the composition
    // Later display sets of an epoch refer to them.
    std::map<uint8_t, Palette> palettes_;
    std::map<uint16_t, Object> objects_;
};

}  // namespace av
