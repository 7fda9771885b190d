// Finds the places where pieces of an MPEG-1 or MPEG-2 video stream are missing.
#pragma once

#include "media/bitstream/MPEG2VideoHeaders.h"
#include "media/mpeg/AccessUnitSplitter.h"

#include <optional>

class MPEG2Continuity {
public:
    void AddSlice(const MPEG2SequenceInfo& info, int row);
    /// A header of any picture or field.
    void BeginPicture() { row_ = 0; }
    void AddTimeCode(const MPEG2SequenceInfo& info);

    /// What lies between the last frame and this one, which is shown for so many ticks.
    StreamGap AddFrame(const MPEG2SequenceInfo& info, double duration);

private:
    void FollowNumbers(int number, int type);
    void NoteGap();

    int frames_ = 0;
    int row_ = 0, rowStep_ = 1;       // of the last slice; the longest in the first frame
    std::optional<int> waiting_;      // the last reference picture, by its number; the next one shows it
    std::optional<int> next_;         // the number that is shown next
    int inStep_ = 0, outOfStep_ = 0;  // numbers so far
    double timeCode_ = 0;             // of the next frame, in ticks
    bool hasTimeCodes_ = false;       // that count the frames
    StreamGap gap_;
};
