#include "media/discs/CFileRangeList.h"

int64_t CFileRangeList::GetLength() const {
    int64_t length = 0;
    for (const CFileRange& range : *this) length += range.length;
    return length;
}

int64_t CFileRangeList::GetDuration() const {
    int64_t duration = 0;
    for (const CFileRange& range : *this) {
        if (range.duration <= 0) return 0;
        duration += range.duration;
    }
    return duration;
}
