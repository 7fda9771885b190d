// Subtitles that are pictures; Decoders.h has the class.
#include "platform/codecs/Decoders.h"
#include "platform/codecs/FFmpegFrame.h"

#include <algorithm>

namespace platform {
namespace {

// A few bytes color any number of pixels, of which each takes four here and several subtitles are kept.
constexpr int64_t kMaxSubtitlePixels = 4096 * 2304;

// Adding 127 rounds to the nearest rather than down: 255 at alpha 128 gives (32640 + 127) / 255 =
// 128.
constexpr uint8_t Premultiply(uint32_t component, uint32_t alpha) {
    return uint8_t((component * alpha + 127) / 255);
}

/// A palette picture, as all of FFmpeg's subtitle decoders make them.
SubtitleBitmap MakeBitmap(const AVSubtitleRect& rect) {
    SubtitleBitmap bitmap = {rect.x, rect.y, rect.w, rect.h, {}};
    // FFmpeg's palette holds 32-bit numbers with alpha in the top byte, then red, green and blue.
    // The bitmap gets bytes in the order blue, green, red, alpha.
    const uint32_t* palette = reinterpret_cast<const uint32_t*>(rect.data[1]);
    // All 256 entries exist and begin transparent, so a pixel whose index lies beyond nb_colors
    // stays within the table and shows nothing.
    uint8_t colors[256][4] = {};
    for (int i = 0; i < std::clamp(rect.nb_colors, 0, 256); i++) {
        uint32_t color = palette[i], alpha = color >> 24;
        colors[i][0] = Premultiply(color & 0xFF, alpha);
        colors[i][1] = Premultiply(color >> 8 & 0xFF, alpha);
        colors[i][2] = Premultiply(color >> 16 & 0xFF, alpha);
        colors[i][3] = uint8_t(alpha);
    }
    bitmap.pixels.resize(size_t(rect.w) * size_t(rect.h) * 4);
    uint8_t* out = bitmap.pixels.data();
    for (int y = 0; y < rect.h; y++) {
        // Rows may be longer in memory than the picture is wide, so each is found by linesize,
        // while the output is packed.
        const uint8_t* row = rect.data[0] + ptrdiff_t(y) * rect.linesize[0];
        for (int x = 0; x < rect.w; x++, out += 4) std::copy_n(colors[row[x]], 4, out);
    }
    return bitmap;
}

// Wraps one FFmpeg decoder context. Decode and Flush use it unchecked, so Open must have succeeded
// before; OpenPictureSubtitleDecoder hands out a decoder only then. The destructor also works
// after a failed Open, as freeing a null context does nothing.
class FFmpegSubtitleDecoder : public PictureSubtitleDecoder {
public:
    ~FFmpegSubtitleDecoder() override { avcodec_free_context(&context_); }

    int32_t Open(const CodecParameters& parameters) {
        int32_t status;
        context_ = AllocateDecoder(parameters, AVMEDIA_TYPE_SUBTITLE, status);
        if (!context_) return status;
        // MakeBitmaps holds each rectangle to the same limit.
        context_->max_pixels = kMaxSubtitlePixels;
        // Of teletext only the subtitles, not the news.
        AVDictionary* settings = nullptr;
        if (context_->codec_id == AV_CODEC_ID_DVB_TELETEXT) av_dict_set(&settings, "txt_page", "subtitle", 0);
        // Where the colors are missing, the standard's own, not a guess.
        if (context_->codec_id == AV_CODEC_ID_DVB_SUBTITLE) av_dict_set(&settings, "compute_clut", "0", 0);
        // Captions as they appear, not when they go.
        if (context_->codec_id == AV_CODEC_ID_EIA_608) {
            av_dict_set(&settings, "real_time", "1", 0);
            av_dict_set(&settings, "real_time_latency_msec", "0", 0);
        }
        const int error = avcodec_open2(context_, nullptr, &settings);
        // avcodec_open2 takes out the settings it knows and leaves the others, so the dictionary
        // has to be freed whether it succeeds or not.
        av_dict_free(&settings);
        if (error == AVERROR(ENOMEM)) return kStatusNoMemory;
        return error < 0 ? kStatusNoDecoder : kStatusOK;
    }

    DecodeResult Decode(const Packet& packet, SubtitleBitmaps& out) override {
        AVPacket* native = av_packet_alloc();
        AVSubtitle subtitle = {};
        int complete = 0;
        // Stays negative if the packet can't be allocated or referenced, which is then reported as
        // damage, just like a decoding error.
        int used = -1;
        if (native && NativePacket::Reference(packet, native)) {
            used = avcodec_decode_subtitle2(context_, &subtitle, &complete, native);
        }
        av_packet_free(&native);
        if (used < 0) return DecodeResult::Damaged;
        // The decoder took the bytes but has no subtitle yet. `out` keeps what it held, as it is
        // only replaced when the result is Done.
        if (!complete) return DecodeResult::NeedsInput;
        out = MakeBitmaps(subtitle);
        // MakeBitmaps has copied the pixels and texts, so nothing in `out` points into what is
        // freed here.
        avsubtitle_free(&subtitle);
        return DecodeResult::Done;
    }

    void Flush() override { avcodec_flush_buffers(context_); }

private:
    SubtitleBitmaps MakeBitmaps(const AVSubtitle& subtitle) const {
        SubtitleBitmaps result;
        // Read after decoding, since a decoder may learn the canvas size only from the stream.
        result.canvasWidth = context_->width;
        result.canvasHeight = context_->height;
        result.startMilliseconds = subtitle.start_display_time;
        // Decoders write 0 or all bits where the stream gives no end.
        if (subtitle.end_display_time && subtitle.end_display_time != UINT32_MAX) {
            result.endMilliseconds = subtitle.end_display_time;
        }
        for (unsigned i = 0; i < subtitle.num_rects; i++) {
            const AVSubtitleRect& rect = *subtitle.rects[i];
            // One forced rectangle makes the whole set forced.
            result.forced |= (rect.flags & AV_SUBTITLE_FLAG_FORCED) != 0;
            // Widened before multiplying: 65535 * 65535 doesn't fit in an int and could otherwise
            // slip past the limit.
            const int64_t pixels = int64_t(rect.w) * rect.h;
            const bool hasPicture = rect.type == SUBTITLE_BITMAP && rect.data[0] && rect.data[1];
            // A rectangle without a usable picture, or with one that is too large, still counts if
            // it has text; otherwise it is left out.
            if (hasPicture && pixels > 0 && pixels <= kMaxSubtitlePixels) {
                result.bitmaps.push_back(MakeBitmap(rect));
            } else if (rect.ass) {
                result.texts.emplace_back(rect.ass);
            }
        }
        return result;
    }

    AVCodecContext* context_ = nullptr;
};

}  // namespace

std::unique_ptr<PictureSubtitleDecoder> OpenPictureSubtitleDecoder(const CodecParameters& parameters,
                                                                   int32_t* status) {
    auto decoder = std::make_unique<FFmpegSubtitleDecoder>();
    int32_t result = decoder->Open(parameters);
    // The caller may pass null if the reason for a failure doesn't matter to it.
    if (status) *status = result;
    if (result != kStatusOK) return nullptr;
    return decoder;
}

}  // namespace platform
