// A unit of VBI data on its way to the moment at which it is due.
#pragma once

#include "Lib/AV/core/frames/AVFrame.h"

#include <functional>

namespace av {

class AVFrameVBI : public AVFrame {
public:
    AVFrameVBI() : AVFrame(kFrameVBI) {}
    TCounted<AVFrame> Clone() const override { return MakeCounted<AVFrameVBI>(*this); }

    void AddCallback(std::function<void()> callback) { callbacks_.push_back(std::move(callback)); }
    void FireCallbacks() const {
        for (const auto& callback : callbacks_) callback();
    }

private:
    std::vector<std::function<void()>> callbacks_;
};

}  // namespace av
