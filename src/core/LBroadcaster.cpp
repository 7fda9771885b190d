#include "core/LBroadcaster.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

// One lock guards all links between broadcasters and listeners; it is held for moments only, never during
// HandleMessage. What a broadcast touches after a call are these records, since both objects may be gone.

struct ListenerLinks {
    struct Call {
        std::thread::id thread;
        bool isRemoving = false;  // waits in RemoveListener, inside this call
    };

    LListener* listener;
    std::vector<std::weak_ptr<BroadcasterLinks>> broadcasters;
    std::vector<Call> calls;  // that are inside HandleMessage
};

struct BroadcasterLinks {
    struct Link {
        std::shared_ptr<ListenerLinks> listener;
        uint64_t number;  // tells a listener that was added anew during a broadcast
        bool operator==(const Link&) const = default;
    };

    std::vector<Link> links;
    bool isOn = true;
};

namespace {

struct Guard {
    std::mutex mutex;
    std::condition_variable callEnded;
    uint64_t lastNumber = 0;
};
Guard& GetGuard() {
    static Guard* guard = new Guard;  // broadcasters may be static objects
    return *guard;
}

/// Waits until no other thread is inside the listener's HandleMessage. Two that remove the same listener
/// there don't wait for each other.
void WaitForCalls(ListenerLinks& links, std::unique_lock<std::mutex>& lock) {
    const auto self = std::this_thread::get_id();
    const auto markOwn = [&](bool isRemoving) {
        for (ListenerLinks::Call& call : links.calls)
            if (call.thread == self) call.isRemoving = isRemoving;
    };
    const bool isInside = std::any_of(links.calls.begin(), links.calls.end(),
                                      [&](const ListenerLinks::Call& call) { return call.thread == self; });
    const auto isFree = [&] {
        return std::all_of(links.calls.begin(), links.calls.end(), [&](const ListenerLinks::Call& call) {
            return call.thread == self || (isInside && call.isRemoving);
        });
    };
    markOwn(true);
    GetGuard().callEnded.notify_all();
    GetGuard().callEnded.wait(lock, isFree);
    markOwn(false);
}

void Unlink(BroadcasterLinks& broadcaster, const ListenerLinks& listener) {
    std::erase_if(broadcaster.links, [&](const auto& link) { return link.listener.get() == &listener; });
}

/// Notes a call of HandleMessage for its length, also when it throws. The lock is open meanwhile.
class CallNote {
public:
    CallNote(std::shared_ptr<ListenerLinks> links, std::unique_lock<std::mutex>& lock)
        : links_(std::move(links)), lock_(lock) {
        links_->calls.push_back({std::this_thread::get_id()});
        lock_.unlock();
    }
    ~CallNote() {
        lock_.lock();
        const auto own = std::find_if(links_->calls.rbegin(), links_->calls.rend(), [](const auto& call) {
            return call.thread == std::this_thread::get_id();
        });
        links_->calls.erase(std::next(own).base());
        GetGuard().callEnded.notify_all();
    }
    CallNote(const CallNote&) = delete;

private:
    const std::shared_ptr<ListenerLinks> links_;
    std::unique_lock<std::mutex>& lock_;
};

}  // namespace

LListener::LListener() : links_(std::make_shared<ListenerLinks>()) {
    links_->listener = this;
}

LListener::~LListener() {
    std::unique_lock lock(GetGuard().mutex);
    for (const auto& weak : links_->broadcasters)
        if (const auto broadcaster = weak.lock()) Unlink(*broadcaster, *links_);
    WaitForCalls(*links_, lock);
}

LBroadcaster::LBroadcaster() : links_(std::make_shared<BroadcasterLinks>()) {}

LBroadcaster::~LBroadcaster() {
    Broadcast(kBroadcasterDied, this);
    const std::lock_guard lock(GetGuard().mutex);
    links_->links.clear();
}

void LBroadcaster::Broadcast(int32_t message, void* parameter) {
    const auto links = links_;
    std::unique_lock lock(GetGuard().mutex);
    if (!links->isOn) return;
    const auto listeners = links->links;
    for (const BroadcasterLinks::Link& link : listeners) {
        if (std::find(links->links.begin(), links->links.end(), link) == links->links.end()) continue;
        const CallNote note(link.listener, lock);
        link.listener->listener->HandleMessage(message, parameter);
    }
}

void LBroadcaster::AddListener(LListener* listener) {
    if (!listener) return;
    const std::lock_guard lock(GetGuard().mutex);
    const auto& added = listener->links_;
    const bool isThere = std::any_of(links_->links.begin(), links_->links.end(),
                                     [&](const auto& link) { return link.listener == added; });
    if (isThere) return;
    links_->links.push_back({added, ++GetGuard().lastNumber});
    std::erase_if(added->broadcasters,
                  [&](const auto& weak) { return weak.expired() || weak.lock() == links_; });
    added->broadcasters.push_back(links_);
}

void LBroadcaster::RemoveListener(LListener* listener) {
    if (!listener) return;
    std::unique_lock lock(GetGuard().mutex);
    Unlink(*links_, *listener->links_);
    WaitForCalls(*listener->links_, lock);
}

void LBroadcaster::SetBroadcasting(bool broadcasting) {
    const std::lock_guard lock(GetGuard().mutex);
    links_->isOn = broadcasting;
}
