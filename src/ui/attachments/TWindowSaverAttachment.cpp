/*
 * Writes a window's content origin, size and visibility to the application preferences and brings
 * them back. The flags choose which of the three take part, in both directions. Save runs on the
 * termination notification or through SaveWindowState, but Restore runs only through
 * RestoreWindowState, so someone has to call that once the window is set up. The static functions
 * find the saver among the window's attachments and leave the window alone if there is none.
 */
#include "ui/attachments/TWindowSaverAttachment.h"

#include "core/AppPreferences.h"
#include "platform/ui/Window.h"

#include <cstdio>

namespace {

// Fractions are cut off: 120.7 and 300.2 are stored as "{120, 300}".
void WritePair(const std::string& key, double first, double second) {
    SetAppPreference(key, "{" + std::to_string(int(first)) + ", " + std::to_string(int(second)) + "}");
}

/// "{120, 300}"; nothing unless both numbers are positive.
std::optional<HIPoint> ReadPair(const std::string& key) {
    const platform::PropertyValue value = GetAppPreference(key);
    const std::string* text = value.As<std::string>();
    // At most six characters are read per number, so a damaged preference can't overflow an int.
    // The closing brace isn't checked.
    int first = 0, second = 0;
    if (!text || std::sscanf(text->c_str(), "{%6d ,%6d", &first, &second) != 2 || first <= 0 || second <= 0)
        return {};
    return HIPoint{double(first), double(second)};
}

const TWindowSaverAttachment* FindSaver(WindowRef window) {
    return window ? HIObjectAttachment::Find<TWindowSaverAttachment>(*window, TWindowSaverAttachment::kKey)
                  : nullptr;
}

}  // namespace

// The window must not be null. observer_ is declared last, so the keys and flags that Save needs
// are set before it can call.
TWindowSaverAttachment::TWindowSaverAttachment(WindowRef window, const TCFString& name, int32_t flags)
    : HIObjectAttachment(*window, kKey, kEventWindowDispose),
      window_(*window),
      positionKey_(name.GetUTF8CString() + " position"),
      sizeKey_(name.GetUTF8CString() + " size"),
      visibleKey_(name.GetUTF8CString() + " visible"),
      flags_(flags),
      observer_(kApplicationWillTerminateNotification, [this](const Notification&) { Save(); }) {}

void TWindowSaverAttachment::SaveWindowState(WindowRef window) {
    if (const auto* saver = FindSaver(window)) saver->Save();
}

void TWindowSaverAttachment::RestoreWindowState(WindowRef window, bool visibleByDefault) {
    if (const auto* saver = FindSaver(window)) saver->Restore(visibleByDefault);
}

void TWindowSaverAttachment::Save() const {
    // Content bounds are used for saving and restoring alike, so the window's frame doesn't add to
    // the size with each run.
    const HIRect content = window_.GetContentBounds();
    // A maximised window's place is the desktop's choice, not one to come back to.
    if ((flags_ & kPosition) && !window_.IsZoomed()) WritePair(positionKey_, content.x, content.y);
    if ((flags_ & kSize) && !window_.IsZoomed()) WritePair(sizeKey_, content.width, content.height);
    if (flags_ & kVisibility) SetAppPreference(visibleKey_, window_.IsVisible());
    // Save also runs while the application is ending, so the values are not left for a later
    // write.
    SynchronizeAppPreferences();
}

void TWindowSaverAttachment::Restore(bool visibleByDefault) const {
    // The order matters: the screen check needs the final origin and size, and showing comes last
    // so that the window doesn't appear in its old place first.
    if (flags_ & kPosition) RestorePosition();
    if (flags_ & kSize) RestoreSize();
    window_.ConstrainToScreen();
    if (flags_ & kVisibility) RestoreVisibility(visibleByDefault);
}

void TWindowSaverAttachment::RestorePosition() const {
    if (const auto origin = ReadPair(positionKey_))
        window_.SetContentBounds(HIRect::At(*origin, window_.GetContentBounds().GetSize()));
}

void TWindowSaverAttachment::RestoreSize() const {
    const auto pair = ReadPair(sizeKey_);
    if (!pair) return;
    const HISize minimum = window_.GetMinimumSize(), maximum = window_.GetMaximumSize();
    // The limits may have changed since the size was stored: a width of 200 with a minimum of 300
    // becomes 300. The maximum is applied last and wins if the two conflict.
    const HISize size{std::min(std::max(pair->x, minimum.width), maximum.width),
                      std::min(std::max(pair->y, minimum.height), maximum.height)};
    window_.SetContentBounds(HIRect::At(window_.GetContentBounds().GetOrigin(), size));
}

void TWindowSaverAttachment::RestoreVisibility(bool visibleByDefault) const {
    bool isStored = false;
    const bool stored = GetAppPreferenceBoolean(visibleKey_, &isStored);
    // The default counts only when nothing is stored. A stored false leaves the window as it is
    // and doesn't hide it.
    if (isStored ? stored : visibleByDefault) window_.Show();
}
