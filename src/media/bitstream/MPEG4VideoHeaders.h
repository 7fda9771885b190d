// Headers of MPEG-4 Part 2 video (ISO/IEC 14496-2).
#pragma once

#include "core/BitStream.h"

#include <cstdint>
#include <vector>

/// Everything the headers told so far; its user keeps it from header to header.
struct MPEG4StreamInfo {
    enum Flags : uint32_t {
        kVisualObjectSequence = 1,
        kVisualObject = 2,
        kVideoObjectLayer = 4,
        kGroupOfVOP = 8,
        kVOP = 0x10,
    };
    uint32_t flags = 0;
    int32_t profile_and_level_indication = 0;  // the one byte behind 0xB0, which callers read themselves

    // Visual object
    int32_t visual_object_verid = 1;
    int32_t video_format = 5;
    bool video_full_range_flag = false;
    bool colour_description = false;
    uint8_t colour_primaries = 0;
    uint8_t transfer_characteristics = 0;
    uint8_t matrix_coefficients = 0;

    // Video object layer
    int32_t width = 0;
    int32_t height = 0;
    int32_t video_object_layer_shape = 0;
    int32_t aspect_ratio_info = 0;
    int32_t par_width = 0;
    int32_t par_height = 0;
    bool low_delay = false;
    bool interlaced = false;
    int32_t sprite_enable = 0;
    int32_t vop_time_increment_resolution = 0;
    bool fixed_vop_rate = false;
    int32_t fixed_vop_time_increment = 0;

    // Group of VOP: the time code in seconds
    int32_t time_code = 0;
    bool closed_gov = false;
    bool broken_link = false;

    // VOP
    int32_t vop_coding_type = 0;   // 0 I, 1 P, 2 B, 3 S
    int64_t modulo_time_base = 0;  // seconds since the start of the time base, summed up
    int32_t vop_time_increment = 0;
    bool vop_coded = false;
    bool top_field_first = false;

    double pixelRatio = 1.0;           // height of a pixel divided by its width
    double sequenceFrameDuration = 0;  // ticks of a plain frame, 0 when the stream doesn't tell (yet)
    double frameDuration = 0;          // ticks of the current VOP, never 0 behind a layer header
    int64_t vopTime = 0;               // ticks

    /// Visual object and layer headers with their start codes, as a decoder wants them.
    std::vector<uint8_t> visualObjectHeader;
    std::vector<uint8_t> layerHeader;

    // What later headers depend on.
    bool estimatesComplexity = false;
    bool newpred_enable = false;
    bool reduced_resolution_vop_enable = false;

    // VOP times count from here.
    int64_t timeBase = 0;
    int64_t lastTimeBase = 0;

    /// Where no header gives the frame rate, the times of the VOPs tell it: what lies between two reference
    /// pictures, divided by the pictures shown there. In units of the resolution.
    struct RateMeasure {
        int64_t referenceTime = -1;
        int64_t openInterval = 0;  // up to the last reference picture; its B-VOPs are still to come
        int64_t openPictures = 0;
        int64_t time = 0;
        int64_t pictures = 0;
        bool isEven = true;  // all of them lasted equally long
    } measure;
};

// Each reads on behind its start code and leaves the record as it was when it answers false.
bool ParseMPEG4VisualObject(CBitStream& in, MPEG4StreamInfo& info);  // 0xB5
bool ParseMPEG4VOL(CBitStream& in, MPEG4StreamInfo& info);           // 0x20
bool ParseMPEG4GOVHeader(CBitStream& in, MPEG4StreamInfo& info);     // 0xB3
bool ParseMPEG4VOPHeader(CBitStream& in, MPEG4StreamInfo& info);     // 0xB6

/// The layer's pixel shape; 1.0 when it gives none.
double GetMPEG4VOLPixelAspect(const MPEG4StreamInfo& info);
/// Behind each VOP header: the VOP's time and the frame duration.
void ComputeMPEG4VOPTiming(MPEG4StreamInfo& info);
/// A 625-line stream.
bool IsMPEG4PALStream(const MPEG4StreamInfo& info);
