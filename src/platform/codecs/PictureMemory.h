// Memory for decoded pictures.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <mutex>

namespace platform {

/// FFmpeg's own clears each new block by hand before the next packet's thread may begin, so that a film's
/// first pictures come late. The system hands out empty pages anyway, each when it is used.
class PictureMemory {
public:
    PictureMemory() = default;
    ~PictureMemory() { av_buffer_pool_uninit(&pool_); }
    PictureMemory(const PictureMemory&) = delete;

    /// What AVCodecContext::get_buffer2 is to do. Any thread.
    int Fill(AVCodecContext* context, AVFrame* frame, int flags);
    /// Older versions of FFmpeg must be told that, or their threads wait for each other.
    static void AllowAnyThread(AVCodecContext& context);

private:
    AVBufferRef* GetBlock(size_t size);

    std::mutex mutex_;
    AVBufferPool* pool_ = nullptr;
    size_t size_ = 0;  // of its blocks
};

}  // namespace platform
