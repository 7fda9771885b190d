// Pictures become H.264.
#pragma once

#include "encoder/mp4/MP4Writer.h"
#include "encoder/video/VideoFilterPipeline.h"

#include <functional>
#include <map>

struct VideoQuality {
    OSType choice = 0;    // 'TcQT' is fast; the others make the most of the bits
    int32_t profile = 0;  // 66, 77 or 100
    int64_t bitRate = 0;  // never exceeded for long
    int64_t buffer = 0;   // bits by which a scene may exceed it
};

class VideoEncoder {
public:
    using Output = std::function<void(MP4Sample)>;

    VideoEncoder(const PictureFormat& format, const VideoQuality& quality, Output output);

    MP4TrackInfo GetTrack() const;
    void Encode(FramePtr picture);
    void Finish();

private:
    void Receive();

    const PictureFormat format_;
    const Output output_;
    CodecPtr codec_;
    std::map<int64_t, int64_t> durations_;  // of the pictures inside, by their time
};
