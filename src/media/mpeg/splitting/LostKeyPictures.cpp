#include "media/mpeg/splitting/LostKeyPictures.h"

LostKeyPictures::Place LostKeyPictures::Add(const Picture& picture) {
    // Where key pictures are far apart, the others mend themselves bit by bit.
    constexpr double kMaxSecondsWithoutKey = 1, kRounding = 0.001;
    constexpr int kReordering = 4;  // pictures that are shown before the key picture and come behind it
    // Some streams number all pictures alike: what was lost when the next group was due is its key picture.
    const bool isGroupOver = lastGroupSize_ > 0 && groupSize_ + kReordering >= lastGroupSize_;
    if (picture.lacksKey || (picture.lacksReference && isGroupOver)) lostTime_ = picture.time;
    if (picture.isKey && !lostTime_) lastGroupSize_ = groupSize_;
    groupSize_ = picture.isKey ? 1 : groupSize_ + 1;
    if (!lostTime_) return Place::kWhole;
    if (picture.isKey && !picture.lacksKey) {
        lostTime_.reset();
        return Place::kBeginsAnew;
    }
    const double end = *lostTime_ + kMaxSecondsWithoutKey - kRounding;
    return picture.time < end ? Place::kHidden : Place::kSpoiled;
}
