// The pieces of a file that make up one title of a disc.
#pragma once

#include "core/files/TFSSpec.h"

#include <cstdint>
#include <vector>

struct CFileRange {
    TFSSpec file;          // the title set's first part
    int64_t offset = 0;    // in the stream of all parts, as CVOBFile presents it
    int64_t length = 0;    // bytes
    int64_t duration = 0;  // playing time in 90 kHz ticks; 0 unknown
};

class CFileRangeList : public std::vector<CFileRange> {
public:
    using std::vector<CFileRange>::vector;

    int64_t GetLength() const;
    int64_t GetDuration() const;  // 0 when that of a range is unknown
};
