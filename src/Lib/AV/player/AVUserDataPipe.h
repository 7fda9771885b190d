// Brings the user data of pictures from decoding order into display order.
#pragma once

#include "Lib/AV/core/frames/AVUserData.h"

#include <deque>
#include <functional>

namespace av {

/// For the thread that feeds the video pipeline. A frame leaves when a later one arrives.
class AVUserDataPipe {
public:
    using Deliver = std::function<void(const AVUserData::Entry&)>;

    explicit AVUserDataPipe(Deliver deliver) : deliver_(std::move(deliver)) {}

    void PushUserData(TCounted<AVUserData> frame) {
        if (!frame) return;
        if (frame->GetFlags() & AVFrame::kSequenceStart) DeliverAll();
        if (pendingBytes_ > AVUserData::kMaxBytes) Reset();  // its times don't advance
        DeliverBefore(frame->GetFirstTime());
        pendingBytes_ += frame->GetMemorySize();
        pending_.push_front(std::move(frame));
    }
    void DeliverAll() { DeliverBefore(INT64_MAX); }
    void Reset() {
        pending_.clear();
        pendingBytes_ = 0;
    }

private:
    void DeliverBefore(int64_t time) {
        while (!pending_.empty() && pending_.front()->GetFirstTime() < time) {
            const TCounted<AVUserData> frame = std::move(pending_.front());
            pending_.pop_front();
            pendingBytes_ -= frame->GetMemorySize();
            for (const AVUserData::Entry& entry : frame->GetEntries()) deliver_(entry);
        }
    }

    const Deliver deliver_;
    std::deque<TCounted<AVUserData>> pending_;  // earliest first
    int64_t pendingBytes_ = 0;
};

}  // namespace av
