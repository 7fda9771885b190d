#include "platform/ui/Event.h"

#include "platform/base/MainLoop.h"
#include "platform/base/Status.h"
#include "platform/ui/Input.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace platform {
namespace {

bool Climbs(EventType type) {
    switch (type) {
        case kEventCommandProcess:
        case kEventCommandUpdateStatus:
        case kEventRawKeyDown:
        case kEventRawKeyRepeat:
        case kEventTextInput:
        case kEventMouseMoved:
        case kEventMouseWheel:
        case kEventControlContextualMenuClick:
            return true;
        default:
            return false;
    }
}

}  // namespace

void Parameters::Store(Code name, std::any value) {
    const auto known = std::ranges::find(values_, name, &std::pair<Code, std::any>::first);
    if (known == values_.end()) return void(values_.emplace_back(name, std::move(value)));
    known->second = std::move(value);
}

const std::any* Parameters::Look(Code name) const {
    const auto known = std::ranges::find(values_, name, &std::pair<Code, std::any>::first);
    return known == values_.end() ? nullptr : &known->second;
}

double GetCurrentEventTime() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

struct EventTarget::Entry {
    EventTarget* target;  // null once it is removed
    std::vector<EventType> types;
    EventHandler::Function function;

    bool Takes(EventType type) const { return std::ranges::find(types, type) != types.end(); }
};

/// What is left of an event's way. It holds every target that it has reached.
struct Event::Way {
    std::vector<Ref<EventTarget>> reached;
    std::vector<std::shared_ptr<EventTarget::Entry>> handlers;  // of the last of them, the next one last
    bool defaultIsLeft = false, hasEnded = false;

    void Reach(EventTarget& target, EventType type) {
        reached.emplace_back(&target);
        for (const auto& entry : target.handlers_)
            if (entry->Takes(type)) handlers.push_back(entry);
        defaultIsLeft = true;
    }

    EventStatus Step(Event& event) {
        EventTarget& target = *reached.back();
        if (!handlers.empty()) {
            const auto entry = std::move(handlers.back());
            handlers.pop_back();
            return entry->target ? entry->function(event) : kEventNotHandled;
        }
        if (std::exchange(defaultIsLeft, false)) return target.HandleByDefault(event);
        EventTarget* parent = Climbs(event.type_) ? target.GetParentTarget() : nullptr;
        if (parent) Reach(*parent, event.type_);
        hasEnded = !parent;
        return kEventNotHandled;
    }
};

Event::Event(EventType type) : type_(type), time_(GetCurrentEventTime()) {}

EventStatus Event::CallNextHandler() {
    EventStatus status = kEventNotHandled;
    while (way_ && !way_->hasEnded && status == kEventNotHandled)
        CatchAndReport("event handler", [&] { status = way_->Step(*this); });
    if (way_) way_->hasEnded = true;
    return status;
}

EventTarget::~EventTarget() {
    for (const auto& entry : handlers_) entry->target = nullptr;
}

EventStatus EventTarget::Send(Event& event) {
    Event::Way way;
    way.Reach(*this, event.type_);
    Event::Way* const outer = std::exchange(event.way_, &way);
    const EventStatus status = event.CallNextHandler();
    event.way_ = outer;
    return status;
}

EventStatus EventTarget::SendCommand(const Command& command) {
    Event event(kEventCommandProcess);
    event.Set(kParamCommand, command);
    event.Set(kParamModifiers, GetCurrentModifiers());
    return Send(event);
}

bool EventTarget::HasHandler(EventType type) const {
    return std::ranges::any_of(handlers_, [type](const auto& entry) { return entry->Takes(type); });
}

void intrusive_ptr_release(EventTarget* target) {
    if (target->references_ == 1 && !std::exchange(target->isDying_, true)) {
        target->WillDie();
        target->Send(Event(kEventObjectDestruct));
    }
    if (--target->references_ == 0) delete target;
}

EventHandler::EventHandler(EventTarget& target, std::vector<EventType> types, Function function)
    : entry_(std::make_shared<EventTarget::Entry>(
          EventTarget::Entry{&target, std::move(types), std::move(function)})) {
    target.handlers_.push_back(entry_);
}

EventHandler& EventHandler::operator=(EventHandler&& other) noexcept {
    Remove();
    entry_ = std::move(other.entry_);
    return *this;
}

void EventHandler::AddType(EventType type) {
    if (IsInstalled() && !entry_->Takes(type)) entry_->types.push_back(type);
}

void EventHandler::Remove() {
    if (IsInstalled()) std::erase(std::exchange(entry_->target, nullptr)->handlers_, entry_);
    entry_.reset();
}

bool EventHandler::IsInstalled() const {
    return entry_ && entry_->target;
}

void PostEvent(Event event) {
    CallOnMainLoop([event = std::move(event)]() mutable { GetApplicationEventTarget().Send(event); });
}

}  // namespace platform
