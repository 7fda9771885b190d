#include "Lib/AV/AVWindow/TAccessibleObject.h"

#include "platform/ui/View.h"

namespace av {

platform::Role TAccessibleObject::CopyAccessibleRole() const {
    return platform::Role::kButton;
}

void TAccessibleObject::AddToElement(const std::shared_ptr<TAccessibleObject>& object,
                                     platform::Accessible& parent, platform::Point origin) {
    platform::Accessible& element = object->isIgnored_ ? parent : parent.children.emplace_back();
    if (&element != &parent) {
        element.role = object->CopyAccessibleRole();
        element.name = object->CopyAccessibleDescription();
        element.description = object->CopyAccessibleValue();
        element.frame = object->GetAccessibleFrame().Offset(origin.x, origin.y);
        if (object->IsEnabled() && object->CountAccessibleActions() > 0) {
            element.press = [weak = std::weak_ptr(object)] {
                if (const auto pressed = weak.lock()) pressed->PerformAccessibleAction();
            };
        }
    }
    for (const auto& child : object->CopyAccessibleChildren()) AddToElement(child, element, origin);
}

}  // namespace av
