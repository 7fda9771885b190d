// Headers of MPEG-1 and MPEG-2 video (ISO/IEC 11172-2 and 13818-2).
#pragma once

#include "core/BitStream.h"

#include <cstdint>
#include <span>

/// Everything the headers told so far; its user keeps it from header to header.
struct MPEG2SequenceInfo {
    // Sequence header
    int32_t width = 0;
    int32_t height = 0;
    int32_t aspect_ratio_information = 0;
    int32_t frame_rate_code = 0;
    int32_t bitRate = 0;  // bits per second
    int32_t vbv_buffer_size = 0;
    bool constrained_parameters_flag = false;
    int32_t framePeriod27MHz = 0;
    int32_t framePeriod = 0;  // in ticks of 90 kHz, rounded up

    // Group of pictures
    bool drop_frame_flag = false;
    int32_t time_code_hours = 0;
    int32_t time_code_minutes = 0;
    int32_t time_code_seconds = 0;
    int32_t time_code_pictures = 0;
    bool closed_gop = false;
    bool broken_link = false;

    // Picture header
    int32_t temporal_reference = 0;
    int32_t picture_coding_type = 0;  // 1 I, 2 P, 3 B

    // Sequence extension
    bool isMPEG2 = false;
    int32_t profile_and_level_indication = 0;
    bool progressive_sequence = false;
    int32_t chroma_format = 1;

    // Picture coding extension
    int32_t picture_structure = 3;  // 1 top field, 2 bottom field, 3 frame
    bool top_field_first = false;
    bool repeat_first_field = false;
    bool progressive_frame = false;

    // Sequence display extension
    int32_t display_horizontal_size = 0;
    int32_t display_vertical_size = 0;
    bool colour_description = false;
    uint8_t colour_primaries = 0;
    uint8_t transfer_characteristics = 0;
    uint8_t matrix_coefficients = 0;
};

// Each reads on behind its start code and leaves the record as it was when it answers false.
bool ParseMPEG2SequenceHeader(CBitStream& in, MPEG2SequenceInfo& info);  // 0xB3
bool ParseMPEG2GOPHeader(CBitStream& in, MPEG2SequenceInfo& info);       // 0xB8
bool ParseMPEG2PictureHeader(CBitStream& in, MPEG2SequenceInfo& info);   // 0x00
/// 0xB5; answers the extension identifier: 1 sequence, 2 sequence display, 8 picture coding.
int32_t ParseMPEG2Extension(CBitStream& in, MPEG2SequenceInfo& info);

/// Height of a pixel divided by its width.
double GetMPEG2PixelAspect(const MPEG2SequenceInfo& info);
/// The same of a coded picture that a sequence header begins; 0 of any other.
double ReadMPEG2PixelAspect(std::span<const uint8_t> picture);
/// Frames per second; 0 before a sequence header was parsed.
double GetMPEG2FrameRate(const MPEG2SequenceInfo& info);
