#include "media/bitstream/MPEG4VideoHeaders.h"

#include "core/MediaTime.h"
#include "media/bitstream/StartCodes.h"

#include <algorithm>
#include <bit>

namespace {

enum Shape { kRectangular, kBinary, kBinaryOnly, kGrayscale };
enum CodingType { kI, kP, kB, kS };

constexpr uint8_t kVisualObjectCode = 0xB5;
constexpr uint8_t kLayerCode = 0x20;
constexpr int32_t kMaxGap = 24 * 3600;  // seconds from one VOP to the next

/// Bits of a number from 0 to resolution - 1, at least one.
unsigned TimeIncrementBits(const MPEG4StreamInfo& info) {
    return std::max(1, int(std::bit_width(unsigned(info.vop_time_increment_resolution - 1))));
}

void SkipQuantiserMatrix(CBitStream& in) {
    for (int i = 0; i < 64 && in.GetByte() != 0; ++i) {
    }
}

void ReadVOLControlParameters(CBitStream& in, MPEG4StreamInfo& info) {
    in.SkipBits(2);  // chroma_format
    info.low_delay = in.GetBit();
    if (in.GetBit()) in.SkipBits(79);  // vbv_parameters
}

/// What follows the sprite flags, as far as VOP headers depend on it.
void ReadLayerTools(CBitStream& in, MPEG4StreamInfo& info, int32_t verid) {
    if (info.sprite_enable) {
        if (info.sprite_enable == 1) in.SkipBits(4 * 14);  // size and place of a static sprite
        in.SkipBits(6 + 2 + 1);
        if (info.sprite_enable == 1) in.SkipBits(1);
    }
    if (verid != 1 && info.video_object_layer_shape != kRectangular) in.SkipBits(1);  // sadct_disable
    if (in.GetBit()) in.SkipBits(8);                                                  // not_8_bit
    if (info.video_object_layer_shape == kGrayscale) in.SkipBits(3);
    if (in.GetBit()) {  // quant_type
        if (in.GetBit()) SkipQuantiserMatrix(in);
        if (in.GetBit()) SkipQuantiserMatrix(in);
    }
    if (verid != 1) in.SkipBits(1);  // quarter_sample
    info.estimatesComplexity = !in.GetBit();
    info.newpred_enable = false;
    info.reduced_resolution_vop_enable = false;
    if (info.estimatesComplexity) return;  // its header is long, and nobody writes it
    in.SkipBits(1);                        // resync_marker_disable
    if (in.GetBit()) in.SkipBits(1);       // data_partitioned, reversible_vlc
    if (verid == 1) return;
    info.newpred_enable = in.GetBit();
    if (info.newpred_enable) in.SkipBits(3);
    info.reduced_resolution_vop_enable = in.GetBit();
}

/// Where all pictures last equally long, one that seems to last for several has others missing behind it.
void AddInterval(MPEG4StreamInfo::RateMeasure& measure, int64_t time, int64_t pictures) {
    constexpr int64_t kEnough = 25, kMaxRatio = 4;
    const double usual = measure.pictures > 0 ? double(measure.time) / double(measure.pictures) : 0,
                 each = double(time) / double(pictures);
    if (measure.isEven && measure.pictures >= kEnough && each > kMaxRatio * usual) return;
    measure.isEven &= measure.pictures == 0 || std::abs(each - usual) <= 1 + usual / 8;
    measure.time += time;
    measure.pictures += pictures;
}

void MeasureRate(MPEG4StreamInfo::RateMeasure& measure, int64_t time, int64_t resolution, bool isB) {
    if (isB) {
        ++measure.openPictures;
        return;
    }
    if (time == measure.referenceTime) return;  // a placeholder for the picture before it
    const int64_t step = time - measure.referenceTime;
    if (measure.referenceTime < 0 || step < 0 || step > 10 * resolution) {
        measure.openInterval = 0;  // the first picture, or a jump
    } else {
        if (measure.openInterval > 0) AddInterval(measure, measure.openInterval, measure.openPictures + 1);
        measure.openInterval = step;
    }
    measure.openPictures = 0;
    measure.referenceTime = time;
}

}  // namespace

bool ParseMPEG4VisualObject(CBitStream& in, MPEG4StreamInfo& info) {
    if (in.BytesLeft() < 1) return false;
    std::vector<uint8_t> header = CopyHeaderWithStartCode(in, kVisualObjectCode);
    int32_t verid = 1;
    if (in.GetBit()) {
        verid = int32_t(in.GetBits(4));
        in.SkipBits(3);
    }
    const uint32_t type = in.GetBits(4);
    if (type == 0) return false;

    info.visualObjectHeader = std::move(header);
    info.visual_object_verid = verid;
    info.video_format = 5;
    info.video_full_range_flag = false;
    info.colour_description = false;
    if ((type == 1 || type == 2) && in.GetBit()) {  // video_signal_type
        info.video_format = int32_t(in.GetBits(3));
        info.video_full_range_flag = in.GetBit();
        info.colour_description = in.GetBit();
        if (info.colour_description) {
            info.colour_primaries = uint8_t(in.GetByte());
            info.transfer_characteristics = uint8_t(in.GetByte());
            info.matrix_coefficients = uint8_t(in.GetByte());
        }
    }
    info.flags |= MPEG4StreamInfo::kVisualObject;
    return true;
}

bool ParseMPEG4VOL(CBitStream& in, MPEG4StreamInfo& info) {
    if (in.BytesLeft() < 8) return false;
    MPEG4StreamInfo layer = info;
    layer.layerHeader = CopyHeaderWithStartCode(in, kLayerCode);
    in.SkipBits(1 + 8);  // random_accessible_vol, video_object_type_indication
    int32_t verid = info.visual_object_verid;
    if (in.GetBit()) {
        verid = int32_t(in.GetBits(4));
        in.SkipBits(3);
    }
    layer.aspect_ratio_info = int32_t(in.GetBits(4));
    layer.par_width = layer.par_height = 0;
    if (layer.aspect_ratio_info == 15) {
        layer.par_width = int32_t(in.GetByte());
        layer.par_height = int32_t(in.GetByte());
    }
    layer.low_delay = false;
    if (in.GetBit()) ReadVOLControlParameters(in, layer);
    layer.video_object_layer_shape = int32_t(in.GetBits(2));
    if (layer.video_object_layer_shape == kGrayscale && verid != 1) in.SkipBits(4);
    in.SkipBits(1);
    layer.vop_time_increment_resolution = int32_t(in.GetWord16());
    in.SkipBits(1);
    if (layer.vop_time_increment_resolution == 0) return false;
    layer.fixed_vop_rate = in.GetBit();
    layer.fixed_vop_time_increment = layer.fixed_vop_rate ? int32_t(in.GetBits(TimeIncrementBits(layer))) : 0;
    if (layer.video_object_layer_shape != kBinaryOnly) {
        if (layer.video_object_layer_shape == kRectangular) {
            in.SkipBits(1);
            layer.width = int32_t(in.GetBits(13));
            in.SkipBits(1);
            layer.height = int32_t(in.GetBits(13));
            in.SkipBits(1);
            if (layer.width == 0 || layer.height == 0) return false;
        }
        layer.interlaced = in.GetBit();
        in.SkipBits(1);  // obmc_disable
        layer.sprite_enable = int32_t(in.GetBits(verid == 1 ? 1 : 2));
        ReadLayerTools(in, layer, verid);
    }

    if (layer.vop_time_increment_resolution != info.vop_time_increment_resolution) layer.measure = {};
    layer.pixelRatio = GetMPEG4VOLPixelAspect(layer);
    layer.flags |= MPEG4StreamInfo::kVideoObjectLayer;
    if (layer.fixed_vop_time_increment > 0) {
        layer.sequenceFrameDuration =
            double(kTicksPerSecond) * layer.fixed_vop_time_increment / layer.vop_time_increment_resolution;
    } else if (layer.measure.pictures == 0) {
        layer.sequenceFrameDuration = 0;
    }
    layer.frameDuration = layer.sequenceFrameDuration > 0 ? layer.sequenceFrameDuration
                          : IsMPEG4PALStream(layer)       ? 3600
                                                          : 3003;
    info = std::move(layer);
    return true;
}

double GetMPEG4VOLPixelAspect(const MPEG4StreamInfo& info) {
    switch (info.aspect_ratio_info) {
        case 2:
            return 11.0 / 12;
        case 3:
            return 11.0 / 10;
        case 4:
            return 11.0 / 16;
        case 5:
            return 33.0 / 40;
        case 15:
            return info.par_width > 0 && info.par_height > 0 ? double(info.par_height) / info.par_width : 1.0;
        default:
            return 1.0;
    }
}

bool ParseMPEG4GOVHeader(CBitStream& in, MPEG4StreamInfo& info) {
    if (in.BitsLeft() < 20) return false;
    const int32_t hours = int32_t(in.GetBits(5));
    const int32_t minutes = int32_t(in.GetBits(6));
    in.SkipBits(1);
    info.time_code = (hours * 60 + minutes) * 60 + int32_t(in.GetBits(6));
    info.closed_gov = in.GetBit();
    info.broken_link = in.GetBit();
    info.timeBase = info.time_code;
    info.flags |= MPEG4StreamInfo::kGroupOfVOP;
    return true;
}

bool ParseMPEG4VOPHeader(CBitStream& in, MPEG4StreamInfo& info) {
    if (!(info.flags & MPEG4StreamInfo::kVideoObjectLayer) || in.BitsLeft() < 8) return false;
    const int32_t type = int32_t(in.GetBits(2));
    int32_t seconds = 0;
    while (in.GetBit()) ++seconds;
    in.SkipBits(1);
    const int32_t increment = int32_t(in.GetBits(TimeIncrementBits(info)));
    in.SkipBits(1);
    if (in.BitsLeft() == 0 || seconds > kMaxGap) return false;

    info.vop_coding_type = type;
    info.vop_time_increment = increment;
    if (type == kB) {
        info.modulo_time_base = info.lastTimeBase + seconds;
    } else {
        info.lastTimeBase = info.timeBase;
        info.timeBase += seconds;
        info.modulo_time_base = info.timeBase;
    }
    info.vop_coded = in.GetBit();
    info.flags |= MPEG4StreamInfo::kVOP;
    if (!info.vop_coded || !info.interlaced || info.estimatesComplexity || info.newpred_enable ||
        info.video_object_layer_shape != kRectangular) {
        return true;
    }
    if (type == kP || (type == kS && info.sprite_enable == 2)) in.SkipBits(1);  // vop_rounding_type
    if (info.reduced_resolution_vop_enable && (type == kI || type == kP))
        in.SkipBits(1);  // vop_reduced_resolution
    in.SkipBits(3);      // intra_dc_vlc_thr
    info.top_field_first = in.GetBit();
    return true;
}

void ComputeMPEG4VOPTiming(MPEG4StreamInfo& info) {
    const int64_t resolution = info.vop_time_increment_resolution;
    if (resolution <= 0) return;
    const int64_t time = info.modulo_time_base * resolution + info.vop_time_increment;
    info.vopTime =
        info.modulo_time_base * kTicksPerSecond + info.vop_time_increment * kTicksPerSecond / resolution;
    if (info.fixed_vop_time_increment > 0) return;  // the layer header gave the duration

    MeasureRate(info.measure, time, resolution, info.vop_coding_type == kB);
    if (info.measure.pictures == 0) return;
    info.sequenceFrameDuration = double(kTicksPerSecond) * double(info.measure.time) /
                                 (double(resolution) * double(info.measure.pictures));
    info.frameDuration = info.sequenceFrameDuration;
}

bool IsMPEG4PALStream(const MPEG4StreamInfo& info) {
    if (info.video_format == 1) return true;
    if (info.video_format == 2) return false;
    return info.height == 576 || info.height == 288;
}
