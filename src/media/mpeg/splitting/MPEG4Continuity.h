// Finds the places where pieces of an MPEG-4 video stream are missing: its pictures know their times.
#pragma once

#include "media/bitstream/MPEG4VideoHeaders.h"
#include "media/mpeg/AccessUnitSplitter.h"

class MPEG4Continuity {
public:
    /// What lies between the last picture and this one. Behind ComputeMPEG4VOPTiming.
    StreamGap AddPicture(const MPEG4StreamInfo& info);

private:
    int references_ = 0;
    double time_ = 0;             // of the last reference picture, in ticks
    double longestStep_ = 0;      // between two of them
    double expected_ = 0;         // the next picture's time, when they are even and none is missing
    bool hasEvenTimes_ = false;   // so it was, from one key picture to the next
    bool lacksPictures_ = false;  // since the last key picture
};
