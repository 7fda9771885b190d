// Objects that handle events.
#pragma once

#include "core/threads/MainThread.h"
#include "platform/ui/Event.h"

using namespace platform::events;

using TCarbonEvent = platform::Event;
using HICommand = platform::Command;

/// Made uninstalled. It may be removed, and its object destroyed, inside its own call.
class LEventHandler {
public:
    LEventHandler() = default;
    virtual ~LEventHandler() = default;
    LEventHandler(const LEventHandler&) = delete;

    /// Both remove an earlier installation.
    void Install(platform::EventTarget& target, std::vector<EventType> types);
    void InstallForEventType(platform::EventTarget& target, EventType type) { Install(target, {type}); }
    void AddEventType(EventType type) { handler_.AddType(type); }
    void Remove() { handler_.Remove(); }

protected:
    /// An LException is answered as its code, any other exception as noErr.
    virtual OSStatus HandleEvent(TCarbonEvent& event) = 0;

private:
    platform::EventHandler handler_;
};

/// Calls a member of an object.
template <class T>
class TEventHandler : public LEventHandler {
public:
    TEventHandler(T* object, OSStatus (T::*member)(TCarbonEvent&)) : object_(object), member_(member) {}

private:
    OSStatus HandleEvent(TCarbonEvent& event) override {
        return object_ && member_ ? (object_->*member_)(event) : kErrNotHandled;
    }

    T* object_;
    OSStatus (T::*member_)(TCarbonEvent&);
};

namespace HIF {

/// Base of the application and the windows.
class TEventHandler {
public:
    virtual ~TEventHandler() = default;
    /// The first call installs the handler.
    void AddEventTypes(const std::vector<EventType>& types);

protected:
    void RemoveHandler() { handler_.Remove(); }
    virtual platform::EventTarget& GetEventTarget() = 0;
    /// Any exception is answered as not handled.
    virtual OSStatus HandleEvent(TCarbonEvent& event) = 0;

private:
    platform::EventHandler handler_;
};

}  // namespace HIF

/// The status of `handle`, or `onException` when it throws.
OSStatus AnswerEvent(const char* where, const std::function<OSStatus()>& handle, OSStatus onException);
/// The same, but an LException is answered as its code.
OSStatus AnswerEventOrCode(const char* where, const std::function<OSStatus()>& handle,
                           OSStatus onOtherException);

/// A task that runs once on the main loop, `delay` seconds after it was made. The destructor cancels it.
class CCarbonOneShot {
public:
    explicit CCarbonOneShot(double delay);
    virtual ~CCarbonOneShot() = default;
    /// Moves the firing to the delay from now; nothing when it has fired.
    void Restart();

protected:
    /// May delete the object.
    virtual void Fire() = 0;

private:
    double delay_;
    TimerTask timer_;
};
