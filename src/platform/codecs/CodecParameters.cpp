#include "platform/codecs/CodecParameters.h"

#include "platform/base/Status.h"
#include "platform/codecs/Decoders.h"
#include "platform/codecs/FFmpegFrame.h"

extern "C" {
#include <libavutil/channel_layout.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>

namespace platform {
namespace {

struct KindRow {
    StreamKind own;
    AVMediaType native;
};
constexpr KindRow kKinds[] = {
    {StreamKind::Unknown, AVMEDIA_TYPE_UNKNOWN}, {StreamKind::Video, AVMEDIA_TYPE_VIDEO},
    {StreamKind::Audio, AVMEDIA_TYPE_AUDIO},     {StreamKind::Subtitle, AVMEDIA_TYPE_SUBTITLE},
    {StreamKind::Data, AVMEDIA_TYPE_DATA},       {StreamKind::Attachment, AVMEDIA_TYPE_ATTACHMENT},
};

/// Of the two letters the first counts: the second only says that the fields lie interleaved.
FieldOrder FromAVFieldOrder(AVFieldOrder order) {
    if (order == AV_FIELD_TT || order == AV_FIELD_TB) return FieldOrder::Top;
    return order == AV_FIELD_BB || order == AV_FIELD_BT ? FieldOrder::Bottom : FieldOrder::Unknown;
}

/// FFmpeg's own messages are no concern of the person who runs the program: statuses tell what matters.
[[maybe_unused]] const bool kQuiet = (av_log_set_level(AV_LOG_QUIET), true);

bool SetExtradata(AVCodecParameters& target, const std::vector<uint8_t>& bytes) {
    if (bytes.empty()) return true;
    if (bytes.size() > INT_MAX - AV_INPUT_BUFFER_PADDING_SIZE) return false;
    target.extradata = static_cast<uint8_t*>(av_mallocz(bytes.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!target.extradata) return false;
    std::memcpy(target.extradata, bytes.data(), bytes.size());
    target.extradata_size = int(bytes.size());
    return true;
}

}  // namespace

AVCodecParameters* ToAVCodecParameters(const CodecParameters& source) {
    const AVCodecDescriptor* descriptor = avcodec_descriptor_get_by_name(source.codec.c_str());
    if (!descriptor) return nullptr;
    AVCodecParameters* target = avcodec_parameters_alloc();
    if (!target) return nullptr;
    target->codec_type = descriptor->type;
    target->codec_id = descriptor->id;
    target->codec_tag = source.tag;
    target->bit_rate = source.bitRate;
    target->profile = source.profile;
    target->level = source.level;
    target->bits_per_coded_sample = source.bitsPerSample;
    if (descriptor->type == AVMEDIA_TYPE_AUDIO) {
        target->sample_rate = source.sampleRate;
        if (source.channels > 0) target->ch_layout = ToAVChannelLayout(source.channelLayout, source.channels);
        target->block_align = source.blockAlign;
        target->frame_size = source.samplesPerFrame;
    } else {
        target->width = source.width;
        target->height = source.height;
        target->sample_aspect_ratio = ToAVRational(source.pixelAspect);
        target->color_primaries = AVColorPrimaries(source.color.primaries);
        target->color_trc = AVColorTransferCharacteristic(source.color.transfer);
        target->color_space = AVColorSpace(source.color.matrix);
        target->color_range = source.color.fullRange ? AVCOL_RANGE_JPEG : AVCOL_RANGE_UNSPECIFIED;
        if (source.fields != FieldOrder::Unknown)
            target->field_order = source.fields == FieldOrder::Top ? AV_FIELD_TT : AV_FIELD_BB;
        if (!source.pixelFormat.empty()) target->format = av_get_pix_fmt(source.pixelFormat.c_str());
    }
    if (!SetExtradata(*target, source.extradata)) avcodec_parameters_free(&target);
    return target;
}

AVCodecContext* AllocateDecoder(const CodecParameters& parameters, AVMediaType type, int32_t& status) {
    AVCodecParameters* native = ToAVCodecParameters(parameters);
#if LIBAVCODEC_VERSION_MAJOR >= 60
    // By Speex' own header, newer versions take wideband frames for twice as long. The rate tells the same,
    // but older versions need the header for packets of several frames.
    if (native && native->codec_id == AV_CODEC_ID_SPEEX &&
        std::ranges::count(std::array{8000, 16000, 32000}, native->sample_rate))
        native->extradata_size = 0;
#endif
    const AVCodec* codec =
        native && native->codec_type == type ? avcodec_find_decoder(native->codec_id) : nullptr;
    AVCodecContext* context = codec ? avcodec_alloc_context3(codec) : nullptr;
    if (context && avcodec_parameters_to_context(context, native) < 0) avcodec_free_context(&context);
    avcodec_parameters_free(&native);
    if (context) {
        context->pkt_timebase = ToAVRational(parameters.timeBase);
        context->max_pixels = kMaxPicturePixels;
    }
    status = context ? kStatusOK : codec ? kStatusNoMemory : kStatusNoDecoder;
    return context;
}

CodecParameters FromAVCodecParameters(const AVCodecParameters& source) {
    CodecParameters target;
    auto kind = std::ranges::find(kKinds, source.codec_type, &KindRow::native);
    if (kind != std::end(kKinds)) target.kind = kind->own;
    if (source.codec_id != AV_CODEC_ID_NONE)
        target.codec = avcodec_get_name(source.codec_id);
    else if (target.kind == StreamKind::Video)  // ProRes in ASF has the code of QuickTime files
        target.codec = FindQuickTimeVideoCodec(__builtin_bswap32(source.codec_tag));
    target.tag = source.codec_tag;
    if (source.extradata_size > 0) {
        target.extradata.assign(source.extradata, source.extradata + source.extradata_size);
    }
    target.bitRate = source.bit_rate;
    target.profile = source.profile;
    target.level = source.level;
    target.bitsPerSample = source.bits_per_coded_sample;
    target.width = source.width;
    target.height = source.height;
    target.pixelAspect = FromAVRational(source.sample_aspect_ratio);
    target.color = {ReadColorCode(source.color_primaries, AVCOL_PRI_NB),
                    ReadColorCode(source.color_trc, AVCOL_TRC_NB),
                    ReadColorCode(source.color_space, AVCOL_SPC_NB), source.color_range == AVCOL_RANGE_JPEG};
    target.fields = FromAVFieldOrder(source.field_order);
    if (source.codec_type == AVMEDIA_TYPE_VIDEO) {
        if (const char* name = av_get_pix_fmt_name(AVPixelFormat(source.format))) target.pixelFormat = name;
    }
    target.sampleRate = source.sample_rate;
    target.channels = source.ch_layout.nb_channels;
    if (source.ch_layout.order == AV_CHANNEL_ORDER_NATIVE) target.channelLayout = source.ch_layout.u.mask;
    target.blockAlign = source.block_align;
    target.samplesPerFrame = source.frame_size;
    return target;
}

}  // namespace platform
