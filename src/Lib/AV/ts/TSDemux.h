// Hands the packets of a transport stream to whoever wants them.
#pragma once

#include "Lib/AV/ts/TSPacket.h"
#include "core/LXThread.h"

namespace av {

class TSDemux;

class TSDemuxConsumer {
public:
    virtual ~TSDemuxConsumer() = default;
    /// All packets of one feed that are for this consumer, in their order; valid during the call.
    virtual int ConsumePackets(std::span<const TSPacketRef> packets, TSDemux& demux, int argument) = 0;
};

/// Knows which packets can come at all.
class TSDemuxOwner {
public:
    virtual ~TSDemuxOwner() = default;
    virtual void OnPIDAdded(int /*pid*/) {}
    virtual void OnPIDRemoved(int /*pid*/) {}
    virtual bool AcceptsPID(int /*pid*/) { return true; }
};

/// Any thread. Consumers and owner are called while it is locked; they may add and remove consumers, which
/// counts from the next feed on, and must stay until they are removed.
class TSDemux {
public:
    static constexpr int kEveryPID = -1;

    void SetOwner(TSDemuxOwner* owner);
    /// False for a PID that can't be.
    bool AddConsumer(TSDemuxConsumer& consumer, int pid);
    void RemoveConsumer(TSDemuxConsumer& consumer, int pid = kEveryPID);
    std::vector<int> GetPIDs();  // that have consumers
    /// Whole packets. The answer of the last consumer that got some, 0 without one.
    int Feed(std::span<const uint8_t> packets, int argument = 0);

private:
    struct Registration {
        TSDemuxConsumer* consumer;
        int pid;
    };
    LXMutex mutex_;
    TSDemuxOwner* owner_ = nullptr;
    std::vector<Registration> registrations_;
};

}  // namespace av
