// Messages from one object to those that listen.
#pragma once

#include <cstdint>
#include <memory>

struct BroadcasterLinks;
struct ListenerLinks;

/// Often a further base of a class. A listener used across threads removes itself in the destructor of its
/// own class.
class LListener {
public:
    LListener();
    virtual ~LListener();  // detaches from all broadcasters
    LListener(const LListener&) = delete;
    virtual void HandleMessage(int32_t message, void* parameter) = 0;

private:
    friend class LBroadcaster;
    std::shared_ptr<ListenerLinks> links_;
};

class LBroadcaster {
public:
    static constexpr int32_t kBroadcasterDied = 202;

    LBroadcaster();
    virtual ~LBroadcaster();  // broadcasts kBroadcasterDied with itself as parameter
    LBroadcaster(const LBroadcaster&) = delete;

    /// Calls every listener in the order they were added, without a lock held. Listeners and broadcasters may
    /// come, go and be destroyed meanwhile.
    void Broadcast(int32_t message, void* parameter = nullptr);
    void AddListener(LListener* listener);  // never waits for a broadcast
    /// Returns only when no other thread is inside this listener's HandleMessage.
    void RemoveListener(LListener* listener);
    void SetBroadcasting(bool broadcasting);

private:
    std::shared_ptr<BroadcasterLinks> links_;
};
