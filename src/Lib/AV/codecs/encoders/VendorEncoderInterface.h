// The calls and records of a vendor's H.264 encoder library.
#pragma once

#include "Lib/AV/codecs/plugins/VendorStream.h"

namespace av {

struct VendorEncoder;

struct VendorEncoderSettings {
    enum Interlacing : int32_t { kProgressive = 0, kFieldPictures = 1, kInterlacedFrames = 2 };

    int32_t isMainProfile;  // else Baseline
    int32_t level;          // level_idc
    int32_t width, height;
    double frameRate;
    int32_t frameRateNumerator, frameRateDenominator;
    int32_t sarWidth, sarHeight;
    int32_t keyFrameInterval, idrInterval;  // in frames
    int32_t bFrames;
    int32_t interlacing, isTopFieldFirst;
    int32_t bitRate, peakBitRate;
    int32_t bufferSize, countsBufferInBytes;
    int32_t searchRange;
    int32_t slicesFollowRows, sliceCount;
    int32_t hasTimingInfo, fixedFrameRate;
    int32_t vendorValue;
};

}  // namespace av

extern "C" {
void h264OutVideoDefaults(av::VendorEncoderSettings* settings, int32_t preset, int32_t isPAL);
int32_t h264OutVideoChkSettings(av::VendorLookup lookup, av::VendorEncoderSettings* settings,
                                uint32_t options, void*);
/// Null or -1 when the settings are refused.
av::VendorEncoder* h264OutVideoNew(av::VendorLookup lookup, const av::VendorEncoderSettings* settings,
                                   int32_t, int32_t, int32_t, int32_t);
/// Each access unit goes into the stream, followed by its VendorUnitInfo.
int32_t h264OutVideoInit(av::VendorEncoder* encoder, av::VendorStream* stream, uint32_t options,
                         const uint8_t reserved[64]);
/// Behind start codes; `length` comes with the room.
int32_t h264OutVideoGetParSets(av::VendorEncoder* encoder, uint8_t* bytes, int32_t* length);
/// The layout is 'I420' or 'UYVY'.
int32_t h264OutVideoPutFrameV(av::VendorEncoder* encoder, const uint8_t* const planes[3],
                              const int32_t rowBytes[3], OSType layout);
int32_t h264OutVideoFlush(av::VendorEncoder* encoder);
int32_t h264OutVideoDone(av::VendorEncoder* encoder, int32_t abort);
void h264OutVideoFree(av::VendorEncoder* encoder);
}
