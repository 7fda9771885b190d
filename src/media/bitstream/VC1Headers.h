// Headers of VC-1 video (SMPTE 421M), with the simple and main profile in the private form of streams:
// 00 00 01 0F, width and height of 16 bits, and the 4 bytes of the sequence header.
#pragma once

#include "core/BitStream.h"
#include "core/Status.h"

#include <cstdint>
#include <span>
#include <vector>

/// Everything the headers told so far; its user keeps it from header to header.
struct VC1StreamInfo {
    enum Flags : uint32_t { kSequenceHeader = 1, kEntryPoint = 2, kFrame = 4 };
    uint32_t flags = 0;
    int32_t profile = 0;  // 1 simple or main, 2 advanced

    // Sequence header
    int32_t width = 0;
    int32_t height = 0;
    int32_t level = 0;
    bool pulldown = false;
    bool interlace = false;
    bool tfcntrflag = false;
    bool finterpflag = false;
    bool psf = false;
    bool rangered = false;   // simple and main profile
    int32_t maxbframes = 0;  // simple and main profile
    bool display_ext = false;
    int32_t disp_horiz_size = 0;
    int32_t disp_vert_size = 0;
    bool color_format_flag = false;
    uint8_t color_prim = 0;
    uint8_t transfer_char = 0;
    uint8_t matrix_coef = 0;
    int32_t hrd_num_leaky_buckets = 0;

    // Entry point
    bool broken_link = false;
    bool closed_entry = false;

    // Frame: 0 I, 1 P, 2 B, 3 BI, 4 skipped; of a field pair the first field's
    int32_t frameType = -1;
    int32_t fcm = 0;  // 0 progressive, 1 interlaced frame, 2 field pair
    int32_t rptfrm = 0;
    bool tff = true;
    bool rff = false;

    double pixelRatio = 1.0;           // height of a pixel divided by its width
    double sequenceFrameDuration = 0;  // ticks of a plain frame, 0 when the stream doesn't tell
    double frameDuration =
        0;  // ticks of the current frame with its repeats, never 0 behind a sequence header

    /// Sequence header and entry point with their start codes, as a decoder wants them.
    std::vector<uint8_t> sequenceHeader;
    std::vector<uint8_t> entryPoint;
};

// Each reads on behind its start code and leaves the record as it was when it answers false.
bool ParseVC1SequenceHeader(CBitStream& in, VC1StreamInfo& info);  // 0x0F, both forms
bool ParseVC1EntryPoint(CBitStream& in, VC1StreamInfo& info);      // 0x0E
bool ParseVC1FrameHeader(CBitStream& in, VC1StreamInfo& info);     // 0x0D

/// Behind each frame header: the frame duration with the repeats.
void UpdateVC1FrameTiming(VC1StreamInfo& info);

/// Walks the start codes; 0 when a sequence header was parsed, else kErrNoUsableStream.
OSStatus ParseVC1Stream(std::span<const uint8_t> bytes, VC1StreamInfo& info);
/// A frame behind its start code, if it has one: 0 I, 1 P, 2 B, 3 BI, 4 skipped; -1 without a profile.
int32_t GetVC1FrameType(std::span<const uint8_t> bytes, const VC1StreamInfo& info);
/// A 625-line stream.
bool IsVC1PALStream(const VC1StreamInfo& info);
