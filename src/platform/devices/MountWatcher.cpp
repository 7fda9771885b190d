#include "platform/devices/MountWatcher.h"

#include "platform/base/MainLoop.h"

#include <fcntl.h>
#include <unistd.h>

#include <QSocketNotifier>
#include <utility>

namespace platform {

struct MountWatcher::Notifier {
    int descriptor;
    QSocketNotifier socket;

    Notifier(int descriptor, std::function<void()> changed)
        : descriptor(descriptor), socket(descriptor, QSocketNotifier::Exception) {
        QObject::connect(&socket, &QSocketNotifier::activated, [this, changed = std::move(changed)] {
            // Reading the table to its end makes the system tell the next change.
            char buffer[4096];
            lseek(this->descriptor, 0, SEEK_SET);
            while (read(this->descriptor, buffer, sizeof buffer) > 0) continue;
            changed();
        });
    }
    ~Notifier() {
        socket.setEnabled(false);
        close(descriptor);
    }
};

MountWatcher::MountWatcher() = default;
MountWatcher::~MountWatcher() = default;

std::unique_ptr<MountWatcher> MountWatcher::Create(std::function<void()> changed) {
    EnsureApplication();
    const int descriptor = open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return nullptr;
    std::unique_ptr<MountWatcher> watcher(new MountWatcher);
    watcher->notifier_ = std::make_unique<Notifier>(descriptor, std::move(changed));
    return watcher;
}

}  // namespace platform
