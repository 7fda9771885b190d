// Notifications by name, for those who don't know each other. Posted and heard on the main thread, at once.
#pragma once

#include "core/LBroadcaster.h"
#include "core/TCFDictionary.h"

#include <functional>
#include <string>

struct Notification {
    std::string name;
    const void* object = nullptr;  // whom it is about
    TCFDictionary userInfo;
};

void PostNotification(const Notification& notification);

/// Hears every notification of a name while it lives. Observers may come and go meanwhile.
class NotificationObserver : private LListener {
public:
    NotificationObserver(const std::string& name, std::function<void(const Notification&)> call);

private:
    void HandleMessage(int32_t message, void* parameter) override;

    std::function<void(const Notification&)> call_;
};
