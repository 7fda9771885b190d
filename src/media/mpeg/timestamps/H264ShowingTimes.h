// H.264 tells the order in which pictures are shown. It places those without timestamps between the others.
#pragma once

#include "media/mpeg/AccessUnitSplitter.h"

#include <map>
#include <set>

class H264ShowingTimes {
public:
    /// The picture's place in the order of showing, which goes on over all groups; each frame counts two.
    /// `statedTime` may be kNoTime.
    int64_t Add(const CodedPictureInfo& picture, int64_t decodeTime, int64_t statedTime);
    /// Whether pictures that follow could hardly tell more of this place.
    bool IsTold(int64_t order) const;

    struct Picture {
        int64_t order;
        bool startsOrder;      // so it isn't shown before `expectedTime`
        int64_t expectedTime;  // by its decoding time
        bool isReordered;      // else that is right
        double duration;       // of a frame
    };
    int64_t FindTime(const Picture& picture);

private:
    using Times = std::map<int64_t, int64_t>;
    int64_t EstimateTime(const Picture& picture);
    int64_t FindMoment(const Times::value_type& before, const Times::value_type& next, int64_t order) const;

    Times times_;                             // that are known, by the place in the order
    std::set<int64_t> decodeTimes_;           // of the last pictures
    int64_t firstOrder_ = 0, lastOrder_ = 0;  // of the group's first picture, and the highest so far
    int untimed_ = 0;                         // pictures since the last one with a timestamp
};
