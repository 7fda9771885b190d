// What screen readers are told about things in a video window, which are no views of the toolkit.
#pragma once

#include "core/Status.h"
#include "platform/graphics/Geometry.h"

#include <atomic>
#include <memory>
#include <string>
#include <vector>

namespace platform {
enum class Role;
struct Accessible;
}  // namespace platform

namespace av {

/// Asked on the main thread. Unless it says otherwise, it is a button.
class TAccessibleObject {
public:
    virtual ~TAccessibleObject() = default;

    virtual platform::Role CopyAccessibleRole() const;
    virtual std::string CopyAccessibleDescription() const { return {}; }  // also its title
    virtual std::string CopyAccessibleValue() const { return {}; }
    /// From the top left of the video.
    virtual platform::Rect GetAccessibleFrame() const { return {}; }
    virtual bool IsEnabled() const { return true; }
    virtual std::vector<std::shared_ptr<TAccessibleObject>> CopyAccessibleChildren() const { return {}; }
    /// The one action there is, is to be pressed.
    virtual int32_t CountAccessibleActions() const { return 1; }
    virtual OSStatus PerformAccessibleAction() { return kErrNotHandled; }
    /// Screen readers pass over it to its children.
    void SetAccessibilityIgnored(bool isIgnored) { isIgnored_ = isIgnored; }

    /// Adds the object and all below it to an element of the toolkit, in which the video lies at `origin`.
    /// The element may outlive them.
    static void AddToElement(const std::shared_ptr<TAccessibleObject>& object, platform::Accessible& parent,
                             platform::Point origin);

private:
    std::atomic<bool> isIgnored_ = false;
};

}  // namespace av
