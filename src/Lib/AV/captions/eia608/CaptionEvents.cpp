/*
 * Packs a caption event as raw bytes into a notification posted on the main loop, and unpacks it
 * for the observers.
 */
#include "Lib/AV/captions/eia608/CaptionEvents.h"

#include "core/NotificationCenter.h"
#include "platform/base/MainLoop.h"

#include <cstring>

namespace av {

constexpr const char* kDataKey = "GorimClosedCaptionEventData";

void PostCCEvent(const tClosedCaptionEventData& event) {
    // Captured by value, since the caller's event may be gone when the main loop gets here.
    platform::CallOnMainLoop([event] {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&event);
        Notification notification;
        notification.name = kClosedCaptionNotification;
        notification.userInfo.Set(kDataKey, platform::PropertyData(bytes, bytes + sizeof event));
        PostNotification(notification);
    });
}

std::optional<tClosedCaptionEventData> ReadCCEvent(const Notification& notification) {
    const platform::PropertyDictionary& values = notification.userInfo.GetValues();
    const auto value = values.find(kDataKey);
    const auto* data = value == values.end() ? nullptr : value->second.As<platform::PropertyData>();
    tClosedCaptionEventData event;
    // Bytes of another size or without the tag give nullopt; they are copied out because their
    // storage needn't be aligned for the struct.
    if (!data || data->size() != sizeof event) return std::nullopt;
    std::memcpy(&event, data->data(), sizeof event);
    return event.tag == event.kTag ? std::optional(event) : std::nullopt;
}

}  // namespace av
