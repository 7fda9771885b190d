/*
 * Keeps a list of which consumer wants which PID and sorts fed packets by it. A feed first gathers
 * one batch for each consumer and calls the consumers only afterwards. One mutex guards the list
 * and stays locked during those calls; as they may add or remove consumers, the same thread must
 * be able to lock it again.
 */
#include "Lib/AV/ts/TSDemux.h"

#include <algorithm>

namespace av {

void TSDemux::SetOwner(TSDemuxOwner* owner) {
    const StLXLock lock(mutex_);
    owner_ = owner;
}

int TSDemux::SignalOwner() const {
    // Reads the atomic pointer once, so the test and the call see the same owner. The mutex isn't
    // taken here.
    TSDemuxOwner* const owner = owner_;
    return owner ? owner->OnSignal(1) : 0;
}

void TSDemux::Broadcast(const std::function<void(TSDemuxConsumer&)>& tell) {
    const StLXLock lock(mutex_);
    // Loops over a copy, because a consumer may change the registrations while it is being told.
    for (const Registration& each : std::vector(registrations_)) tell(*each.consumer);
}

bool TSDemux::AddConsumer(TSDemuxConsumer& consumer, int pid, uint8_t tag, bool notifyOwner) {
    constexpr int kLastPID = 0x1FFF;
    if (pid != kEveryPID && (pid < 0 || pid > kLastPID)) return false;
    const StLXLock lock(mutex_);
    // Repeated registrations aren't merged. The owner is told after this, so it already finds the
    // PID in the list.
    registrations_.push_back({&consumer, pid});
    if (owner_ && notifyOwner) GetOwner()->OnPIDAdded(pid, tag);
    return true;
}

void TSDemux::RemoveConsumer(TSDemuxConsumer& consumer, int pid, bool notifyOwner) {
    const StLXLock lock(mutex_);
    std::vector<int> removed;
    std::erase_if(registrations_, [&](const Registration& each) {
        if (each.consumer != &consumer || (pid != kEveryPID && each.pid != pid)) return false;
        removed.push_back(each.pid);
        return true;
    });
    // The owner is told only when the erasing is finished, since its answer may be to change the
    // list again.
    for (int each : removed) {
        if (owner_ && notifyOwner) GetOwner()->OnPIDRemoved(each);
    }
}

// Lists each PID once, in order of registration; kEveryPID can be among them.
std::vector<int> TSDemux::GetPIDs() {
    const StLXLock lock(mutex_);
    std::vector<int> pids;
    for (const Registration& each : registrations_) {
        if (std::find(pids.begin(), pids.end(), each.pid) == pids.end()) pids.push_back(each.pid);
    }
    return pids;
}

int TSDemux::Feed(std::span<const uint8_t> packets, int argument) {
    struct Batch {
        TSDemuxConsumer* consumer;
        std::vector<TSPacketRef> packets;
    };
    const StLXLock lock(mutex_);
    if (registrations_.empty()) return 0;
    std::vector<Batch> batches;
    // Fewer than 188 bytes left at the end are ignored, not kept for the next feed.
    for (; packets.size() >= kTSPacketSize; packets = packets.subspan(kTSPacketSize)) {
        const TSPacketRef packet{packets.data()};
        const int pid = packet.GetPID();
        if (owner_ && !GetOwner()->AcceptsPID(pid)) continue;
        for (const Registration& each : registrations_) {
            if (each.pid != pid && each.pid != kEveryPID) continue;
            auto batch = std::find_if(batches.begin(), batches.end(),
                                      [&](const Batch& other) { return other.consumer == each.consumer; });
            if (batch == batches.end()) batch = batches.insert(batch, {each.consumer, {}});
            // One that asked twice gets a packet once.
            if (batch->packets.empty() || batch->packets.back().packet != packet.packet)
                batch->packets.push_back(packet);
        }
    }
    int answer = 0;
    // Batches are in the order in which consumers got their first packet, so the answer is that of
    // the consumer whose first packet came last. The batches are local, so changed registrations
    // don't disturb this loop.
    for (const Batch& batch : batches)
        answer = batch.consumer->ConsumePackets(batch.packets, *this, argument);
    return answer;
}

}  // namespace av
