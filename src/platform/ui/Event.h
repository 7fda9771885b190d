// Events, their targets and the handlers on them. Main thread only, but for PostEvent.
#pragma once

#include "platform/ui/EventTypes.h"

#include <any>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <functional>
#include <memory>
#include <vector>

namespace platform {

template <class T>
using Ref = boost::intrusive_ptr<T>;

/// Values under typed keys.
class Parameters {
public:
    template <class T>
    void Set(Key<T> key, std::type_identity_t<T> value) {
        Store(key.name, std::move(value));
    }
    /// Null when there is none.
    template <class T>
    const T* Find(Key<T> key) const {
        return std::any_cast<T>(Look(key.name));
    }
    /// Zero, null or empty when there is none.
    template <class T>
    T Get(Key<T> key) const {
        const T* value = Find(key);
        return value ? *value : T{};
    }

private:
    void Store(Code name, std::any value);
    const std::any* Look(Code name) const;

    std::vector<std::pair<Code, std::any>> values_;
};

class Event : public Parameters {
public:
    explicit Event(EventType type);  // stamped with the current time
    EventType GetType() const { return type_; }
    double GetTime() const { return time_; }

    /// From inside a handler: runs the rest of the event's way now and answers its status. Whatever the
    /// calling handler then answers ends the event.
    EventStatus CallNextHandler();

private:
    friend class EventTarget;
    struct Way;

    EventType type_;
    double time_;
    Way* way_ = nullptr;  // while it is being sent
};

/// Seconds on a clock that never jumps.
double GetCurrentEventTime();

/// A view, a window, a menu, the application. Counted: whoever sends an event holds the target meanwhile.
///
/// An event passes the target's handlers, newest first, then the target's own default behaviour. Commands,
/// keys, the wheel, mouse moves and contextual clicks then climb: view, superviews, window, application. The
/// first answer other than kEventNotHandled ends it.
class EventTarget {
public:
    EventTarget() = default;
    EventTarget(const EventTarget&) = delete;
    EventStatus Send(Event& event);
    EventStatus Send(Event&& event) { return Send(event); }
    /// Sends kEventCommandProcess.
    EventStatus SendCommand(const Command& command);
    bool HasHandler(EventType type) const;

protected:
    virtual ~EventTarget();
    virtual EventTarget* GetParentTarget() const { return nullptr; }
    virtual EventStatus HandleByDefault(Event&) { return kEventNotHandled; }
    /// The last reference is going. The object is still whole, and may be held again for a while.
    virtual void WillDie() {}
    /// For the functions that make targets.
    template <class T>
    static Ref<T> Adopt(T* made) {
        return Ref<T>(made, false);
    }

private:
    friend class Event;
    friend class EventHandler;
    friend void intrusive_ptr_add_ref(EventTarget* target) { ++target->references_; }
    friend void intrusive_ptr_release(EventTarget* target);
    struct Entry;

    std::vector<std::shared_ptr<Entry>> handlers_;  // the newest last
    int references_ = 1;                            // its maker's, so that a constructor may send events
    bool isDying_ = false;
};
void intrusive_ptr_release(EventTarget* target);

/// One function on one target, for as long as this object lives. It may be removed or destroyed inside its
/// own call, and may outlive the target. What the function throws counts as kEventNotHandled.
class EventHandler {
public:
    using Function = std::function<EventStatus(Event&)>;

    EventHandler() = default;
    EventHandler(EventTarget& target, std::vector<EventType> types, Function function);
    EventHandler(EventHandler&& other) noexcept = default;
    EventHandler& operator=(EventHandler&& other) noexcept;
    ~EventHandler() { Remove(); }

    void AddType(EventType type);  // nothing when it isn't installed
    void Remove();
    bool IsInstalled() const;

private:
    std::shared_ptr<EventTarget::Entry> entry_;
};

/// The end of every climb.
EventTarget& GetApplicationEventTarget();
/// Sees mouse-downs, keys and their texts before any window does.
EventTarget& GetEventDispatcherTarget();
/// From any thread: the main loop sends the event to the application. Its parameters must be plain values.
void PostEvent(Event event);

}  // namespace platform
