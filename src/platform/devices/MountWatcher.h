// Tells when a volume was mounted or went.
#pragma once

#include <functional>
#include <memory>

namespace platform {

/// Belongs to the main thread; calls come from the main loop.
class MountWatcher {
public:
    /// Null when the system tells nothing about mounts.
    static std::unique_ptr<MountWatcher> Create(std::function<void()> changed);
    ~MountWatcher();

private:
    MountWatcher();
    struct Notifier;
    std::unique_ptr<Notifier> notifier_;
};

}  // namespace platform
