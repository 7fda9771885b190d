// Where a picture's content begins, in macroblocks from its edges.
#pragma once

#include "Lib/AV/mpegvideo/records/MDSliceJob.h"

namespace av {

struct MDActiveArea {
    int32_t left = 0, top = 0, right = 0, bottom = 0;

    bool operator==(const MDActiveArea&) const = default;
};

/// The margins are left out at either side. A bright object in the last row that is only 8 to 11 macroblocks
/// wide (a logo, a line of text) can be ignored.
MDActiveArea MDMeasureActiveArea(const MDBrightnessMap& map, int32_t marginColumns, int32_t marginRows,
                                 bool ignoreNarrowBottomRow);

}  // namespace av
