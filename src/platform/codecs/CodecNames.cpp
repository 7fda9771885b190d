// What FFmpeg calls its codecs, by the codes that files have for them. Decoders.h has the functions.
#include "platform/codecs/Decoders.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace platform {
namespace {

std::string FindCodec(const AVCodecTag* table, uint32_t tag) {
    const AVCodecTag* const tables[] = {table, nullptr};
    AVCodecID id = av_codec_get_id(tables, tag);
    return id == AV_CODEC_ID_NONE ? std::string() : avcodec_get_name(id);
}

/// Codes in tables are little-endian: the first character lies lowest.
constexpr uint32_t Swap(uint32_t code) {
    return code >> 24 | (code >> 8 & 0xFF00) | (code << 8 & 0xFF0000) | code << 24;
}

}  // namespace

bool HasDecoder(const std::string& codec) {
    const AVCodecDescriptor* descriptor = avcodec_descriptor_get_by_name(codec.c_str());
    return descriptor && avcodec_find_decoder(descriptor->id);
}

std::string GetCodecLongName(const std::string& codec) {
    const AVCodecDescriptor* descriptor = avcodec_descriptor_get_by_name(codec.c_str());
    return descriptor && descriptor->long_name ? descriptor->long_name : std::string();
}

std::string FindRIFFVideoCodec(uint32_t fourCC) {
    return FindCodec(avformat_get_riff_video_tags(), Swap(fourCC));
}

std::string FindRIFFAudioCodec(uint32_t formatTag, int bitsPerSample) {
    std::string codec = FindCodec(avformat_get_riff_audio_tags(), formatTag);
    // The table knows one width of PCM only.
    if (codec == "pcm_s16le" || codec == "pcm_u8") {
        if (bitsPerSample <= 0) return "pcm_s16le";
        return bitsPerSample <= 8    ? "pcm_u8"
               : bitsPerSample <= 16 ? "pcm_s16le"
               : bitsPerSample <= 24 ? "pcm_s24le"
               : bitsPerSample <= 32 ? "pcm_s32le"
                                     : "pcm_s64le";
    }
    if (codec == "pcm_f32le" && bitsPerSample == 64) return "pcm_f64le";
    return codec;
}

std::string FindQuickTimeVideoCodec(uint32_t fourCC) {
    return FindCodec(avformat_get_mov_video_tags(), Swap(fourCC));
}

std::string FindQuickTimeAudioCodec(uint32_t fourCC) {
    return FindCodec(avformat_get_mov_audio_tags(), Swap(fourCC));
}

}  // namespace platform
