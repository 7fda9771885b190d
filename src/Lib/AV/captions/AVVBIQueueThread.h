// Transfer mode: turns the VBI buffers that the host fills into packets like those of a file.
#pragma once

#include "Lib/AV/captions/vbi/AVVBISlicer.h"
#include "Lib/AV/core/host/AVTransferTarget.h"
#include "Lib/AV/core/input/AVFeedPacket.h"
#include "Lib/AV/core/threads/AVThread.h"

#include <atomic>

namespace av {

/// The duration is that of a video frame: 3003 means 525 lines, any other 625.
struct AVVBITransferBuffer : AVTransferBuffer {
    std::span<const uint8_t> payload;  // raw samples, unless a flag says otherwise
    AVVBISlicer::Field fields[2];
    bool isPreSliced = false;    // an AVVBISlicedLine for each line of the two fields
    bool isReadyPacket = false;  // cleared when the buffer is given back
    int32_t rewrapValue = 0;     // goes into the header in front of a ready packet
};

/// Runs for as long as it lives; the target outlives it.
class AVVBIQueueThread {
public:
    using PushVBIFrame = std::function<void(const AVFeedPacket&)>;

    AVVBIQueueThread(AVTransferTarget& target, PushVBIFrame push, AVThreadGroup* group);
    ~AVVBIQueueThread() { isStopping_ = true; }

private:
    void Run();

    AVTransferQueue &filled_, &free_;
    const PushVBIFrame push_;
    std::atomic<bool> isStopping_ = false;
    AVThread thread_;
};

}  // namespace av
