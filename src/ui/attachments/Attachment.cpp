#include "ui/attachments/Attachment.h"

namespace {

constexpr EventType kEventFindAttachment = MakeEventType("CDr3", FourCC("This"));
constexpr platform::Key<OSType> kParamKey{FourCC("Sign")};
constexpr platform::Key<HIObjectAttachment*> kParamAttachment{FourCC("This")};

}  // namespace

HIObjectAttachment::HIObjectAttachment(platform::EventTarget& object, OSType key, EventType death)
    : key_(key), death_(death) {
    handler_.Install(object, {death, kEventFindAttachment});
}

HIObjectAttachment* HIObjectAttachment::FindAny(platform::EventTarget& object, OSType key) {
    TCarbonEvent event(kEventFindAttachment);
    event.Set(kParamKey, key);
    object.Send(event);
    return event.Get(kParamAttachment);
}

void HIObjectAttachment::Detach() {
    const auto self = std::move(self_);
}

OSStatus HIObjectAttachment::DispatchEvent(TCarbonEvent& event) {
    if (event.GetType() == death_) {
        Detach();
        return kErrNotHandled;
    }
    if (event.GetType() != kEventFindAttachment) return HandleEvent(event);
    if (event.Get(kParamKey) != key_) return kErrNotHandled;
    event.Set(kParamAttachment, this);
    return noErr;
}
