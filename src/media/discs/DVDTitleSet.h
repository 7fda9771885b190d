// The tables of a DVD-Video title set (VTS_nn_0.IFO): which sectors its titles play, and what their streams
// are.
#pragma once

#include "core/files/CBigFile.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

struct DVDTitleSet {
    struct Piece {
        uint32_t firstSector, lastSector;  // counted from VTS_nn_1.VOB
        int64_t duration;                  // ticks

        bool operator==(const Piece&) const = default;
    };
    struct Stream {
        int32_t streamID;
        int32_t language;  // three lower-case letters; 0 none
        int32_t kind;      // code extension
    };
    struct Title {
        std::vector<Piece> pieces;
        std::vector<Stream> audio, subpictures;
        std::array<uint32_t, 16> palette{};  // of its subpictures: red, green, blue
    };
    std::vector<Title> titles;
    bool hasClosedCaptions = false;

    static constexpr int64_t kSectorSize = 2048;
    static constexpr int64_t kFullPartSize = ((1 << 19) - 16) * kSectorSize;  // of all VOB files but the last

    /// The set that a VOB file belongs to; none when its tables are missing or broken.
    static std::optional<DVDTitleSet> Read(const TFSSpec& vobFile);
    /// VTS_nn_1.VOB, from where sectors are counted also when it's gone.
    static TFSSpec GetFirstFile(const TFSSpec& vobFile);
};
