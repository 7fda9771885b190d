// What the slice kernels read of a picture, filled once before its first slice.
#pragma once

#include "Lib/AV/mpegvideo/records/MDHeaders.h"
#include "Lib/AV/mpegvideo/records/MDPlaneLayout.h"

namespace av {

class MDFrameSlot;
struct MDSliceKernels;

using MDPlanePointers = std::array<uint8_t*, 3>;  // Y, Cb, Cr

/// A reference frame as its two fields: the first lines, and the lines below them. For a P field these may
/// come from two frames.
struct MDReferencePlanes {
    MDPlanePointers top{}, bottom{};
};

/// Where a picture is decoded to and what it's predicted from. A field picture is given the frame's planes.
struct MDPicturePlanes {
    MDReferencePlanes forward, backward;
    MDPlanePointers current{};
    int32_t lumaPitch = 0, chromaPitch = 0;  // bytes from one frame line to the next
    MDFrameSlot* slot = nullptr;

    // The caller's output picture, when kernels may write it: one packed plane.
    uint8_t* output = nullptr;  // its first line; the last in memory when it is stored bottom-up
    ptrdiff_t outputPitch = 0;
    int32_t outputRowLength = 0, outputRows = 0;  // in pixels and lines, with the spare ones
    int32_t cropLeft = 0, cropTop = 0;            // whole macroblocks that lie outside it, on either side
    bool isHalfSize = false;
};

/// What the kernels write besides the frame slot: packed 4:2:2 or nothing. Other output pictures are
/// converted when they are complete.
enum MDKernelMode : int32_t { kMDNoOutput, kMDPacked, kMDPackedBlended, kMDPackedHalf };

struct MDPictureContext {
    MDPicturePlanes planes;
    const MDSliceKernels* kernels = nullptr;
    const MDQuantMatrices* matrices = nullptr;  // in the order of the picture's scan

    int32_t pictureCodingType = 0;
    int32_t pictureStructure = 0;
    int32_t chromaFormat = 0;
    std::array<std::array<uint8_t, 2>, 2> fCode{};  // [forward, backward][horizontal, vertical]
    std::array<bool, 2> fullPelVector{};            // MPEG-1: forward, backward
    int32_t intraDCPrecision = 0;
    bool isMPEG2 = false;
    bool framePredFrameDCT = false;
    bool concealmentMotionVectors = false;
    bool qScaleType = false;
    bool intraVLCFormat = false;
    bool alternateScan = false;
    bool topFieldFirst = false;

    int32_t macroblockWidth = 0;
    int32_t macroblockHeight = 0;  // coded rows of the frame: an even number in interlaced sequences
    int32_t visibleRows = 0;       // macroblock rows of the frame that hold any of its lines
    int32_t macroblockCount = 0;   // of the picture: half the frame's in a field picture

    MDKernelMode mode = kMDNoOutput;
    float blendFactor = 0;
    int32_t blendThreshold = 0;

    bool IsFramePicture() const { return pictureStructure == kMDFrame; }
    /// The rows of the picture itself.
    int32_t GetPictureRows() const { return IsFramePicture() ? macroblockHeight : macroblockHeight / 2; }
};

}  // namespace av
