#include "platform/devices/USBDevices.h"

#include "platform/base/Files.h"
#include "platform/base/MainLoop.h"

#include <libudev.h>

#include <QSocketNotifier>
#include <charconv>
#include <optional>

namespace platform {

namespace {

// The kernel shows identities as four hexadecimal digits and speeds as decimal numbers, with a line feed.
std::optional<uint16_t> ReadNumber(const std::string& path, int base) {
    std::vector<uint8_t> bytes;
    if (ReadWholeFile(path, bytes, 4096) != 0) return std::nullopt;
    const char* text = reinterpret_cast<const char*>(bytes.data());
    uint16_t id = 0;
    if (std::from_chars(text, text + bytes.size(), id, base).ec != std::errc()) return std::nullopt;
    return id;
}

}  // namespace

std::vector<USBDevice> ListUSBDevices(const std::string& folder) {
    std::vector<USBDevice> devices;
    std::vector<std::string> names;
    ListFolder(folder, names);
    for (const std::string& name : names) {
        const auto vendorID = ReadNumber(folder + "/" + name + "/idVendor", 16);
        const auto productID = ReadNumber(folder + "/" + name + "/idProduct", 16);
        const auto speed = ReadNumber(folder + "/" + name + "/speed", 10);
        if (vendorID && productID) devices.push_back({*vendorID, *productID, speed.value_or(0)});
    }
    return devices;
}

struct USBWatcher::Monitor {
    std::unique_ptr<udev, decltype(&udev_unref)> context{udev_new(), udev_unref};
    std::unique_ptr<udev_monitor, decltype(&udev_monitor_unref)> events{
        context ? udev_monitor_new_from_netlink(context.get(), "udev") : nullptr, udev_monitor_unref};
    std::unique_ptr<QSocketNotifier> socket;
};

USBWatcher::USBWatcher() : monitor_(std::make_unique<Monitor>()) {}
USBWatcher::~USBWatcher() = default;

std::unique_ptr<USBWatcher> USBWatcher::Create(std::function<void()> changed) {
    EnsureApplication();
    std::unique_ptr<USBWatcher> watcher(new USBWatcher);
    udev_monitor* const events = watcher->monitor_->events.get();
    if (!events || udev_monitor_filter_add_match_subsystem_devtype(events, "usb", "usb_device") < 0 ||
        udev_monitor_enable_receiving(events) < 0)
        return nullptr;
    watcher->monitor_->socket =
        std::make_unique<QSocketNotifier>(udev_monitor_get_fd(events), QSocketNotifier::Read);
    QObject::connect(watcher->monitor_->socket.get(), &QSocketNotifier::activated,
                     [events, changed = std::move(changed)] {
                         if (udev_device* const device = udev_monitor_receive_device(events))
                             udev_device_unref(device);
                         changed();
                     });
    return watcher;
}

}  // namespace platform
