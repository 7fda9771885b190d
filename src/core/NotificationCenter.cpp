#include "core/NotificationCenter.h"

#include <map>

namespace {

constexpr int32_t kPosted = 1;

LBroadcaster& GetBroadcaster(const std::string& name) {
    static auto* broadcasters = new std::map<std::string, LBroadcaster>;  // observers may be static objects
    return (*broadcasters)[name];
}

}  // namespace

void PostNotification(const Notification& notification) {
    GetBroadcaster(notification.name).Broadcast(kPosted, const_cast<Notification*>(&notification));
}

NotificationObserver::NotificationObserver(const std::string& name,
                                           std::function<void(const Notification&)> call)
    : call_(std::move(call)) {
    GetBroadcaster(name).AddListener(this);
}

void NotificationObserver::HandleMessage(int32_t, void* parameter) {
    // The observer may be destroyed inside the call.
    const auto call = call_;
    call(*static_cast<const Notification*>(parameter));
}
