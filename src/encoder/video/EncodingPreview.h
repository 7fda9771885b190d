// Now and then a small picture of what is being encoded, for the person who waits.
#pragma once

#include "contract/KavelEncoder.h"
#include "encoder/FFmpegObjects.h"
#include "platform/codecs/Scaler.h"

#include <atomic>
#include <chrono>
#include <mutex>

class EncodingPreview {
public:
    explicit EncodingPreview(const KavelPreviewProc& proc) : proc_(proc) {}

    /// On the encoding thread, for every picture; most are left alone.
    void Offer(const AVFrame& picture);
    /// On the exporting thread, for every encoded frame.
    void Report(int32_t framesEncoded);

private:
    const KavelPreviewProc proc_;
    std::atomic<int32_t> framesOffered_ = 0;
    std::chrono::steady_clock::time_point next_;
    std::mutex mutex_;
    FramePtr waiting_;
    platform::Scaler scaler_{platform::ScaleQuality::Fast};
};
