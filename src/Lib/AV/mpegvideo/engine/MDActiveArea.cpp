/*
 * Measures dark borders on a map of bright macroblocks: first the rows at top and bottom, then the
 * columns at the sides, using only rows between those borders. Scans from top and bottom stop at
 * the middle, so 30 dark rows give 15 and 15.
 */
#include "Lib/AV/mpegvideo/engine/MDActiveArea.h"

#include <algorithm>

namespace av {

namespace {

/// The bright macroblocks of a row between two columns.
struct Span {
    int32_t first, end;
    bool IsEmpty() const { return first >= end; }
};

// Trims only the ends; dark gaps inside stay in the span. With nothing bright, or margins that
// meet, it comes out empty.
Span FindBright(const MDBrightnessMap& map, int32_t row, int32_t first, int32_t end) {
    while (first < end && !map.IsBright(first, row)) ++first;
    while (first < end && !map.IsBright(end - 1, row)) --end;
    return {first, end};
}

}  // namespace

MDActiveArea MDMeasureActiveArea(const MDBrightnessMap& map, int32_t marginColumns, int32_t marginRows,
                                 bool ignoreNarrowBottomRow) {
    const int32_t columns = map.GetColumns(), rows = map.GetRows();
    const auto brightIn = [&](int32_t row) {
        return FindBright(map, row, marginColumns, columns - marginColumns);
    };
    const int32_t middle = rows / 2;
    const auto emptyRowsUpFrom = [&](int32_t row) {
        int32_t count = 0;
        while (row - count >= middle && brightIn(row - count).IsEmpty()) ++count;
        return count;
    };

    MDActiveArea area;
    while (area.top < middle && brightIn(area.top).IsEmpty()) ++area.top;
    area.bottom = emptyRowsUpFrom(rows - 1);
    // If row 29 of 30 has 10 bright columns and rows 26 to 28 are dark, above is 3 and bottom
    // becomes 4. An object that touches the picture leaves bottom at 0.
    if (area.bottom == 0 && ignoreNarrowBottomRow && area.top != 0) {
        const Span object = brightIn(rows - 1);
        const int32_t width = object.end - object.first;
        const int32_t above = width >= 8 && width <= 11 ? emptyRowsUpFrom(rows - 2) : 0;
        if (above > 0) area.bottom = 1 + above;
    }

    // Half the width is the upper limit; after that the narrowest border among the rows wins.
    area.left = area.right = columns / 2;
    for (int32_t row = area.top + marginRows; row < rows - marginRows - area.bottom; ++row) {
        const Span bright = FindBright(map, row, 0, columns);
        if (bright.IsEmpty()) continue;
        area.left = std::min(area.left, bright.first);
        area.right = std::min(area.right, columns - bright.end);
    }
    return area;
}

}  // namespace av
