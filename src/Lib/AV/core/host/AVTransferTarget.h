// Transfer mode: the host fills buffers of its own with ready pictures, samples and VBI lines, and the player
// only presents them.
#pragma once

#include "core/threads/LXTime.h"

#include <memory>

namespace av {

/// Owned by the host. Times are ticks of 90 kHz.
struct AVTransferBuffer {
    virtual ~AVTransferBuffer() = default;
    int64_t time = 0;
    int32_t duration = 0;
    int64_t tag = 0;  // handed on in chunks
};

struct AVVideoTransferBuffer : AVTransferBuffer {
    std::shared_ptr<uint8_t[]> pixels;  // Cb, Y0, Cr, Y1
    int32_t rowBytes = 0, width = 0, height = 0;
    double displayAspect = 0;  // height / width
    bool isTopFieldFirst = true, isInterlaced = false;
    int64_t streamValue = 0;  // becomes the frame's picture value
    uint32_t inUseTag = 0;    // 'Play' while the player shows it
};

struct AVAudioTransferBuffer : AVTransferBuffer {
    const int16_t* samples = nullptr;  // interleaved
    int32_t samplesPerChannel = 0, channels = 0, sampleRate = 0, bitRate = 0;
    int64_t hostTime = 0;  // AVMicroseconds
};

/// Any thread.
class AVTransferQueue {
public:
    virtual ~AVTransferQueue() = default;
    /// Null when none came before the deadline.
    virtual AVTransferBuffer* WaitForBuffer(LXTime deadline) = 0;
    virtual void PutBuffer(AVTransferBuffer* buffer) = 0;
    virtual int32_t GetCount() const = 0;
};

class AVTransferTarget {
public:
    enum Media { kVideo, kAudio, kVBI };

    virtual ~AVTransferTarget() = default;
    virtual AVTransferQueue& GetFilledQueue(Media media) = 0;
    /// Where the player gives buffers back.
    virtual AVTransferQueue& GetFreeQueue(Media media) = 0;
    virtual bool IsLive() const { return false; }
    /// Pictures wait for their time.
    virtual bool IsPaced() const { return true; }
    /// A picture is taken only while no other waits.
    virtual bool WantsLowLatency() const { return false; }
};

/// Keeps a target alive.
using AVDataTransferQueueClient = std::shared_ptr<AVTransferTarget>;

}  // namespace av
