// Attachments add one behaviour to a view or window. They belong to it, and are found again by a key.
#pragma once

#include "ui/core/CHIView.h"

/// Made by Attach. It deletes itself when its object dies; Detach does so earlier.
class HIObjectAttachment {
public:
    virtual ~HIObjectAttachment() = default;
    HIObjectAttachment(const HIObjectAttachment&) = delete;

    /// Null when the object has nothing under the key, or no T.
    template <class T = HIObjectAttachment>
    static T* Find(platform::EventTarget& object, OSType key) {
        return dynamic_cast<T*>(FindAny(object, key));
    }
    /// Deletes the attachment; allowed inside its own HandleEvent.
    void Detach();

protected:
    HIObjectAttachment(platform::EventTarget& object, OSType key, EventType death = kEventObjectDestruct);
    void AddEventType(EventType type) { handler_.AddEventType(type); }
    /// The types that were added.
    virtual OSStatus HandleEvent(TCarbonEvent&) { return kErrNotHandled; }

private:
    template <class T, class... Arguments>
    friend T& Attach(Arguments&&... arguments);
    static HIObjectAttachment* FindAny(platform::EventTarget& object, OSType key);
    OSStatus DispatchEvent(TCarbonEvent& event);

    std::unique_ptr<HIObjectAttachment> self_;
    TEventHandler<HIObjectAttachment> handler_{this, &HIObjectAttachment::DispatchEvent};
    OSType key_;
    EventType death_;
};

/// Goes before the program's object behind the view does.
class HIViewAttachment : public HIObjectAttachment {
public:
    template <class T = HIViewAttachment>
    static T* Find(const CHIView& view, OSType key) {
        return view ? HIObjectAttachment::Find<T>(*view, key) : nullptr;
    }
    CHIView GetView() const { return &view_; }

protected:
    HIViewAttachment(const CHIView& view, OSType key)
        : HIObjectAttachment(*view, key, kEventControlDispose), view_(*view) {}

private:
    platform::View& view_;
};

/// Attach<HIViewBroadcaster>(view, message): the arguments are the constructor's.
template <class T, class... Arguments>
T& Attach(Arguments&&... arguments) {
    auto attachment = std::make_unique<T>(std::forward<Arguments>(arguments)...);
    T& attached = *attachment;
    static_cast<HIObjectAttachment&>(attached).self_ = std::move(attachment);
    return attached;
}
