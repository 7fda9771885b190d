#include "media/bitstream/MPEG2VideoHeaders.h"

#include <algorithm>
#include <cmath>

namespace {

// Frame periods in units of 27 MHz, by frame_rate_code.
constexpr int32_t kFramePeriods[] = {0, 1126125, 1125000, 1080000, 900900, 900000, 540000, 450450, 450000};

// Pixel shapes of MPEG-1 (11172-2, 2.4.3.2), by pel_aspect_ratio.
constexpr double kPelAspectRatios[] = {1.0,    1.0,    0.6735, 0.7031, 0.7615, 0.8055, 0.8437, 0.8935,
                                       0.9157, 0.9815, 1.0255, 1.0695, 1.0950, 1.1575, 1.2015, 1.0};

// Height divided by width.
constexpr double kStandardShape = 3. / 4, kWideShape = 9. / 16, kCinemaShape = 1 / 2.21;

/// The table's values are rounded, and encoders choose the nearest one: what comes out near a usual shape is
/// meant to have it. Some encoders write the codes 2 and 3 of MPEG-2, which stand for the picture's shape.
double GetMPEG1PixelAspect(const MPEG2SequenceInfo& info) {
    constexpr double kRounding = 0.03;
    const double aspect = kPelAspectRatios[info.aspect_ratio_information & 15];
    const double squareShape = double(info.height) / info.width;
    for (const double shape : {kStandardShape, kWideShape})
        if (std::abs(squareShape * aspect / shape - 1) <= kRounding) return shape / squareShape;
    if (info.aspect_ratio_information == 2) return kStandardShape / squareShape;
    if (info.aspect_ratio_information == 3) return kWideShape / squareShape;
    return aspect;
}

void SetFramePeriod(MPEG2SequenceInfo& info, int64_t units) {
    info.framePeriod27MHz = int32_t(units);
    info.framePeriod = int32_t((units + 299) / 300);
}

void ReadSequenceExtension(CBitStream& in, MPEG2SequenceInfo& info) {
    info.isMPEG2 = true;
    info.profile_and_level_indication = int32_t(in.GetByte());
    info.progressive_sequence = in.GetBit();
    info.chroma_format = int32_t(in.GetBits(2));
    info.width = (info.width & 0xFFF) | int32_t(in.GetBits(2) << 12);
    info.height = (info.height & 0xFFF) | int32_t(in.GetBits(2) << 12);
    in.SkipBits(12 + 1 + 8 + 1);  // bit_rate_extension, marker, vbv_buffer_size_extension, low_delay
    const int64_t n = in.GetBits(2) + 1;
    const int64_t d = in.GetBits(5) + 1;
    if (info.frame_rate_code >= 1 && info.frame_rate_code <= 8) {
        SetFramePeriod(info, kFramePeriods[info.frame_rate_code] * d / n);
    }
}

void ReadSequenceDisplayExtension(CBitStream& in, MPEG2SequenceInfo& info) {
    in.SkipBits(3);  // video_format
    info.colour_description = in.GetBit();
    if (info.colour_description) {
        info.colour_primaries = uint8_t(in.GetByte());
        info.transfer_characteristics = uint8_t(in.GetByte());
        info.matrix_coefficients = uint8_t(in.GetByte());
    }
    info.display_horizontal_size = int32_t(in.GetBits(14));
    in.SkipBits(1);
    info.display_vertical_size = int32_t(in.GetBits(14));
}

void ReadPictureCodingExtension(CBitStream& in, MPEG2SequenceInfo& info) {
    in.SkipBits(4 * 4 + 2);  // f_code, intra_dc_precision
    info.picture_structure = int32_t(in.GetBits(2));
    info.top_field_first = in.GetBit();
    in.SkipBits(5);  // frame_pred_frame_dct to alternate_scan
    info.repeat_first_field = in.GetBit();
    in.SkipBits(1);  // chroma_420_type
    info.progressive_frame = in.GetBit();
}

}  // namespace

bool ParseMPEG2SequenceHeader(CBitStream& in, MPEG2SequenceInfo& info) {
    if (in.BytesLeft() < 8) return false;
    const int32_t width = int32_t(in.GetBits(12));
    const int32_t height = int32_t(in.GetBits(12));
    const int32_t aspect = int32_t(in.GetBits(4));
    const int32_t rate = int32_t(in.GetBits(4));
    if (width < 16 || height < 16 || aspect == 0 || aspect == 15 || rate == 0 || rate > 8) return false;

    info.width = width;
    info.height = height == 1088 ? 1080 : height;  // as decoders cut it
    info.aspect_ratio_information = aspect;
    info.frame_rate_code = rate;
    info.bitRate = int32_t(in.GetBits(18)) * 400;
    in.SkipBits(1);
    info.vbv_buffer_size = int32_t(in.GetBits(10));
    info.constrained_parameters_flag = in.GetBit();
    SetFramePeriod(info, kFramePeriods[rate]);
    for (int matrix = 0; matrix < 2; ++matrix) {
        if (in.GetBit()) in.SkipBits(64 * 8);
    }
    return true;
}

bool ParseMPEG2GOPHeader(CBitStream& in, MPEG2SequenceInfo& info) {
    if (in.BitsLeft() < 27) return false;
    info.drop_frame_flag = in.GetBit();
    info.time_code_hours = int32_t(in.GetBits(5));
    info.time_code_minutes = int32_t(in.GetBits(6));
    in.SkipBits(1);
    info.time_code_seconds = int32_t(in.GetBits(6));
    info.time_code_pictures = int32_t(in.GetBits(6));
    info.closed_gop = in.GetBit();
    info.broken_link = in.GetBit();
    return true;
}

bool ParseMPEG2PictureHeader(CBitStream& in, MPEG2SequenceInfo& info) {
    if (in.BitsLeft() < 13) return false;
    info.temporal_reference = int32_t(in.GetBits(10));
    info.picture_coding_type = int32_t(in.GetBits(3));
    return true;
}

int32_t ParseMPEG2Extension(CBitStream& in, MPEG2SequenceInfo& info) {
    const int32_t identifier = int32_t(in.GetBits(4));
    if (identifier == 1 && in.BitsLeft() >= 44) ReadSequenceExtension(in, info);
    if (identifier == 2 && in.BitsLeft() >= 33) ReadSequenceDisplayExtension(in, info);
    if (identifier == 8 && in.BitsLeft() >= 30) ReadPictureCodingExtension(in, info);
    return identifier;
}

double GetMPEG2PixelAspect(const MPEG2SequenceInfo& info) {
    if (info.width <= 0 || info.height <= 0) return 1.0;
    if (info.aspect_ratio_information == 1) return 1.0;
    if (!info.isMPEG2) return GetMPEG1PixelAspect(info);
    const double width = info.width, height = info.height;
    double displayAspect = 0;  // height divided by width
    switch (info.aspect_ratio_information) {
        case 8:
        case 12:  // the two shapes of MPEG-1 that stand for 4:3
            return width * kStandardShape / height;
        case 2:
            displayAspect = kStandardShape;
            break;
        case 3:
            displayAspect = kWideShape;
            break;
        case 4:
            displayAspect = kCinemaShape;
            break;
        default:
            return kPelAspectRatios[info.aspect_ratio_information & 15];
    }
    // The shape belongs to the display size, where one is given. Many streams give a wrong one: believe it
    // only when the whole picture then comes out near 16:9.
    const double displayWidth = info.display_horizontal_size, displayHeight = info.display_vertical_size;
    if (displayWidth >= 16 && displayWidth <= width && displayHeight >= 16 && displayHeight <= height) {
        const double aspect = displayAspect * displayWidth / displayHeight;
        if (std::abs(height / width * aspect - kWideShape) <= 0.05) return aspect;
    }
    return width * displayAspect / height;
}

double ReadMPEG2PixelAspect(std::span<const uint8_t> picture) {
    constexpr uint8_t kPicture = 0x00, kSequenceHeader = 0xB3, kExtension = 0xB5;
    constexpr size_t kStartCodeSize = 4;
    if (FastFindStartCodePrefix(picture.first(std::min(picture.size(), kStartCodeSize))) != 0) return 0;
    MPEG2SequenceInfo info;
    for (size_t at = 0; at + kStartCodeSize <= picture.size() && picture[at + 3] != kPicture;
         at = FastFindStartCodePrefix(picture, at + kStartCodeSize)) {
        CBitStream in(picture.subspan(at + kStartCodeSize));
        if (picture[at + 3] == kSequenceHeader && !ParseMPEG2SequenceHeader(in, info)) return 0;
        if (picture[at + 3] == kExtension) ParseMPEG2Extension(in, info);
    }
    return info.width > 0 ? GetMPEG2PixelAspect(info) : 0;
}

double GetMPEG2FrameRate(const MPEG2SequenceInfo& info) {
    return info.framePeriod27MHz > 0 ? 27e6 / info.framePeriod27MHz : 0;
}
