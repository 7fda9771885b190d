/*
 * Wraps event handlers so that exceptions become an answer to the event, and connects handler
 * objects and a delayed call to the platform's events and timers. The callbacks capture this, so
 * the objects must stay at their address while connected.
 */
#include "core/Events.h"

#include "core/Errors.h"

OSStatus AnswerEvent(const char* where, const std::function<OSStatus()>& handle, OSStatus onException) {
    OSStatus answer = onException;
    CatchAndReport(where, [&] { answer = handle(); });
    return answer;
}

OSStatus AnswerEventOrCode(const char* where, const std::function<OSStatus()>& handle,
                           OSStatus onOtherException) {
    // Empty only if handle threw; a status it returned is passed on unchanged, errors too.
    std::optional<OSStatus> answer;
    const OSStatus thrown = CatchStatus(
        where, [&] { answer = handle(); }, onOtherException);
    return answer.value_or(thrown);
}

void LEventHandler::Install(platform::EventTarget& target, std::vector<EventType> types) {
    handler_ = platform::EventHandler(target, std::move(types), [this](TCarbonEvent& event) {
        return AnswerEventOrCode(
            "event handler", [&] { return HandleEvent(event); }, noErr);
    });
}

void HIF::TEventHandler::AddEventTypes(const std::vector<EventType>& types) {
    // Created once without types, so later calls add to the same handler.
    if (!handler_.IsInstalled())
        handler_ = platform::EventHandler(GetEventTarget(), {},
                                          [this](TCarbonEvent& event) { return HandleEvent(event); });
    for (const EventType type : types) handler_.AddType(type);
}

CCarbonOneShot::CCarbonOneShot(double delay) : delay_(delay), timer_([this] { Fire(); }) {
    // The delay runs from construction.
    timer_.Start(delay_);
}

void CCarbonOneShot::Restart() {
    // Begins the full delay anew, but only while the timer is pending; one no longer scheduled
    // isn't revived.
    if (timer_.IsScheduled()) timer_.Start(delay_);
}
