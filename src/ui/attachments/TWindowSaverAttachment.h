// Remembers a window's place between runs.
#pragma once

#include "core/NotificationCenter.h"
#include "core/text/TCFString.h"
#include "ui/attachments/Attachment.h"

/// The application posts it before it ends.
constexpr const char* kApplicationWillTerminateNotification =
    "com.ostrev.hif.notifications.TApplicationPlusWillTerminate";

/// Keeps the preferences "NAME position", "NAME size" and "NAME visible"; saves when the application ends.
class TWindowSaverAttachment : public HIObjectAttachment {
public:
    static constexpr OSType kKey = FourCC("TWSa");
    enum Flags : int32_t { kPosition = 1, kSize = 2, kVisibility = 4 };

    TWindowSaverAttachment(WindowRef window, const TCFString& name, int32_t flags);

    // Nothing for a window without a saver.
    static void SaveWindowState(WindowRef window);
    static void RestoreWindowState(WindowRef window, bool visibleByDefault);

private:
    void Save() const;
    void Restore(bool visibleByDefault) const;
    void RestorePosition() const;
    void RestoreSize() const;
    void RestoreVisibility(bool visibleByDefault) const;

    platform::Window& window_;
    std::string positionKey_, sizeKey_, visibleKey_;
    int32_t flags_;
    NotificationObserver observer_;
};
