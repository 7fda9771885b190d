#include "movies/packets/SourceDamage.h"

#include "movies/TimeScale.h"
#include "movies/decode/LossMeter.h"

#include <algorithm>

void SourceDamage::AddHole(const ReaderTimeRange& range) {
    AppendRange(holes, range);
}

void SourceDamage::AddCountedHole(int64_t size, int64_t before, int64_t timeBefore) {
    const int64_t time = MultiplyDivide(size, timeBefore, std::max<int64_t>(before, 1));
    if (time > kShortHole) closedTime += time;
}

void SourceDamage::Add(const SourceDamage& other) {
    gaps.insert(gaps.end(), other.gaps.begin(), other.gaps.end());
    holes.insert(holes.end(), other.holes.begin(), other.holes.end());
    leaps.insert(leaps.end(), other.leaps.begin(), other.leaps.end());
    joints.insert(joints.end(), other.joints.begin(), other.joints.end());
    closedTime += other.closedTime;
    seams.insert(seams.end(), other.seams.begin(), other.seams.end());
    if (gapTime == 0) gapTime = other.gapTime;
    pauseTime += other.pauseTime;
    statedEnd = std::max(statedEnd, other.statedEnd);
    breaksOff |= other.breaksOff;
    hasTail |= other.hasTail;
    lacksLengths |= other.lacksLengths;
    mayLackAudio |= other.mayLackAudio;
    lacksSubtitles |= other.lacksSubtitles;
}
