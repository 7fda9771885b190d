// Finds the places where pictures of an H.264 stream are missing.
#pragma once

#include "media/bitstream/H264Headers.h"
#include "media/mpeg/AccessUnitSplitter.h"

class H264Continuity {
public:
    /// What lies between the last picture and this one. Behind ComputeH264PictureOrderCount, for a first
    /// slice.
    StreamGap AddPicture(const H264StreamInfo& info);

private:
    StreamGap FollowNumbers(const H264StreamInfo& info);

    int64_t order_ = 0;         // of showing, of the last picture that isn't bidirectional
    uint32_t frameNumber_ = 0;  // of the last reference picture
};
