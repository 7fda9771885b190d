/*
 * Gives FFmpeg's decoders one zeroed block per picture, with all planes in it, from a pool that
 * takes blocks back when their frames are released. Fill works out the layout and GetBlock finds
 * the memory, starting a new pool when the size changes. Formats and decoders that don't suit this
 * go to FFmpeg's default.
 */
#include "platform/codecs/PictureMemory.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cstdlib>

namespace platform {
namespace {

constexpr size_t kAlignment = 64;  // of the widest vectors
constexpr size_t kOverrun = 64;    // decoders may write a little behind a plane

// Rounds up to a multiple: 64 stays 64, and 65 becomes 128.
constexpr size_t Align(size_t size, size_t alignment = kAlignment) {
    return (size + alignment - 1) / alignment * alignment;
}

AVBufferRef* AllocateEmpty(size_t size) {
    void* const block = std::calloc(size, 1);
    AVBufferRef* const buffer = av_buffer_create(
        static_cast<uint8_t*>(block), size, [](void*, uint8_t* data) { std::free(data); }, nullptr, 0);
    // Without a buffer nothing owns the block yet.
    if (!buffer) std::free(block);
    return buffer;
}

}  // namespace

int PictureMemory::Fill(AVCodecContext* context, AVFrame* frame, int flags) {
    const auto format = AVPixelFormat(frame->format);
    const AVPixFmtDescriptor* const description = av_pix_fmt_desc_get(format);
    constexpr uint64_t kSpecial = AV_PIX_FMT_FLAG_HWACCEL | AV_PIX_FMT_FLAG_PAL | AV_PIX_FMT_FLAG_BITSTREAM;
    if (!description || description->flags & kSpecial || !(context->codec->capabilities & AV_CODEC_CAP_DR1))
        return avcodec_default_get_buffer2(context, frame, flags);

    int width = frame->width, height = frame->height, alignments[AV_NUM_DATA_POINTERS];
    avcodec_align_dimensions2(context, &width, &height, alignments);
    // Aligns the chroma rows too, which are narrower. With 8-bit 4:2:0 the step is 128, so a width
    // of 1300 becomes 1408 and its chroma rows take 704 bytes, 11 times 64.
    width = int(Align(size_t(width), kAlignment << description->log2_chroma_w));
    ptrdiff_t rowBytes[4] = {};
    // Starts with room to move the first plane up to an aligned address, as calloc promises less
    // than 64.
    size_t planeSizes[4] = {}, size = kAlignment;
    if (int error = av_image_fill_linesizes(frame->linesize, format, width); error < 0) return error;
    std::copy_n(frame->linesize, 4, rowBytes);
    if (int error = av_image_fill_plane_sizes(planeSizes, format, height, rowBytes); error < 0) return error;
    for (const size_t plane : planeSizes) size += Align(plane + kOverrun);

    frame->buf[0] = GetBlock(size);
    if (!frame->buf[0]) return AVERROR(ENOMEM);
    uint8_t* place = frame->buf[0]->data;
    place += Align(size_t(place)) - size_t(place);
    // Formats with fewer than four planes leave the other sizes at 0. buf[0] alone keeps all
    // planes alive.
    for (int plane = 0; plane < 4 && planeSizes[plane] > 0; ++plane) {
        frame->data[plane] = place;
        place += Align(planeSizes[plane] + kOverrun);
    }
    frame->extended_data = frame->data;
    return 0;
}

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
void PictureMemory::AllowAnyThread([[maybe_unused]] AVCodecContext& context) {
#if FF_API_THREAD_SAFE_CALLBACKS
    context.thread_safe_callbacks = 1;
#endif
}
#pragma GCC diagnostic pop

AVBufferRef* PictureMemory::GetBlock(size_t size) {
    // Several decoding threads may ask at once, and one of them may be replacing the pool.
    const std::lock_guard lock(mutex_);
    if (size != size_) {
        av_buffer_pool_uninit(&pool_);  // its last block takes it along
        pool_ = av_buffer_pool_init(size, AllocateEmpty);
        // After a failure 0 remains, which no request matches, so the next one tries again.
        size_ = pool_ ? size : 0;
    }
    return pool_ ? av_buffer_pool_get(pool_) : nullptr;
}

}  // namespace platform
