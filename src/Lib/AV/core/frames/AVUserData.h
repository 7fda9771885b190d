// The user data that came with one picture, above all closed captions.
#pragma once

#include "Lib/AV/core/frames/AVFrame.h"

namespace av {

class AVUserData : public AVFrame {
public:
    struct Entry {
        std::vector<uint8_t> data;
        int64_t time;  // the picture's CTS
    };
    static constexpr int64_t kMaxBytes = 1 << 20;

    AVUserData() : AVFrame(kFrameUserData) {}
    TCounted<AVFrame> Clone() const override { return MakeCounted<AVUserData>(*this); }
    int64_t GetMemorySize() const override { return AVFrame::GetMemorySize() + totalBytes_; }

    /// Dropped once the frame holds more than kMaxBytes.
    void AddEntry(std::span<const uint8_t> data, int64_t time) {
        if (totalBytes_ > kMaxBytes) return;
        entries_.push_back({{data.begin(), data.end()}, time});
        totalBytes_ += int64_t(data.size());
    }
    std::span<const Entry> GetEntries() const { return entries_; }
    int64_t GetFirstTime() const { return entries_.empty() ? -1 : entries_.front().time; }

private:
    std::vector<Entry> entries_;
    int64_t totalBytes_ = 0;
};

}  // namespace av
