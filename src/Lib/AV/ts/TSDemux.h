// Hands the packets of a transport stream to whoever wants them.
#pragma once

#include "Lib/AV/ts/TSPacket.h"
#include "core/threads/LXThread.h"

#include <atomic>
#include <functional>

namespace av {

class TSDemux;

class TSDemuxConsumer {
public:
    virtual ~TSDemuxConsumer() = default;
    /// All packets of one feed that are for this consumer, in their order; valid during the call.
    virtual int ConsumePackets(std::span<const TSPacketRef> packets, TSDemux& demux, int argument) = 0;
    // What these mean is between the consumers and whoever broadcasts them. The player's 2 is a jump in the
    // stream.
    virtual void OnEvent1() {}
    virtual void OnEvent2() {}
    virtual void OnEvent3(int, int) {}
    virtual void OnEvent4() {}
};

/// Knows which packets can come at all.
class TSDemuxOwner {
public:
    virtual ~TSDemuxOwner() = default;
    virtual void OnPIDAdded(int /*pid*/, uint8_t /*tag*/) {}
    virtual void OnPIDRemoved(int /*pid*/) {}
    virtual int OnSignal(int /*value*/) { return 0; }
    virtual bool AcceptsPID(int /*pid*/) { return true; }
};

/// Any thread. Consumers and owner are called while it is locked; they may add and remove consumers, which
/// counts from the next feed on, and must stay until they are removed.
class TSDemux {
public:
    static constexpr int kEveryPID = -1;

    void SetOwner(TSDemuxOwner* owner);
    TSDemuxOwner* GetOwner() const { return owner_; }
    /// The owner's answer; 0 without one.
    int SignalOwner() const;
    /// False for a PID that can't be. The tag is for the owner.
    bool AddConsumer(TSDemuxConsumer& consumer, int pid, uint8_t tag = 0, bool notifyOwner = true);
    void RemoveConsumer(TSDemuxConsumer& consumer, int pid = kEveryPID, bool notifyOwner = true);
    std::vector<int> GetPIDs();  // that have consumers
    /// Whole packets. The answer of the last consumer that got some, 0 without one.
    int Feed(std::span<const uint8_t> packets, int argument = 0);

    // A consumer is called once for each of its PIDs.
    void BroadcastEvent1() { Broadcast(&TSDemuxConsumer::OnEvent1); }
    void BroadcastEvent2() { Broadcast(&TSDemuxConsumer::OnEvent2); }
    void BroadcastEvent3(int a, int b) {
        Broadcast([=](TSDemuxConsumer& consumer) { consumer.OnEvent3(a, b); });
    }
    void BroadcastEvent4() { Broadcast(&TSDemuxConsumer::OnEvent4); }

    void CountEvent(int value) {
        lastEventValue_ = value;
        ++eventCount_;
    }
    void SetEventCount(int count) { eventCount_ = count; }
    int GetEventCount() const { return eventCount_; }
    int GetLastEventValue() const { return lastEventValue_; }

private:
    void Broadcast(const std::function<void(TSDemuxConsumer&)>& tell);

    struct Registration {
        TSDemuxConsumer* consumer;
        int pid;
    };
    LXMutex mutex_;
    std::atomic<TSDemuxOwner*> owner_ = nullptr;
    std::atomic<int> eventCount_ = 0, lastEventValue_ = 0;
    std::vector<Registration> registrations_;
};

}  // namespace av
