// What decoded frames need before anyone looks at them, the same for conversions and for the player.
#pragma once

#include "platform/codecs/Frames.h"

#include <string>
#include <vector>

namespace platform {

/// Brighter and more colorful than usual screens can show: PQ and HLG.
inline bool IsHighDynamicRange(const ColorDescription& color) {
    return color.transfer == 16 || color.transfer == 18;
}

class FilterGraph;

/// Deinterlaces, mirrors and rotates. Frames keep their `pts` and `duration`; interlaced ones come out one
/// frame late. Throws when there is no memory.
class UprightFilter {
public:
    /// Mirrored left to right first, then clockwise by 0, 90, 180 or 270 degrees.
    explicit UprightFilter(bool mirrored = false, int rotation = 0);
    ~UprightFilter();
    UprightFilter& operator=(UprightFilter&&) noexcept;

    /// The frames that are ready now.
    std::vector<VideoFrame> Add(const VideoFrame& frame);
    /// What is still inside.
    std::vector<VideoFrame> Finish();

private:
    bool mirrored_;
    int rotation_;
    bool deinterlaces_ = false;  // from the first interlaced frame on
    std::unique_ptr<FilterGraph> graph_;
};

/// Brings frames of a high dynamic range into BT.709.
class ToneMapper {
public:
    ToneMapper();
    ~ToneMapper();

    /// In 4:2:0 and at that size. Throws when there is no memory.
    VideoFrame Convert(const VideoFrame& frame, int width, int height);
    /// The same for players, at the speed of playing: large frames come out smaller.
    VideoFrame ConvertQuickly(const VideoFrame& frame);

private:
    int width_ = 0, height_ = 0;
    std::string colors_;
    std::unique_ptr<FilterGraph> graph_;
};

}  // namespace platform
