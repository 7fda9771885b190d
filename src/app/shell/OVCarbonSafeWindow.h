// What goes wrong inside a click or a key is told, and doesn't end the program.
#pragma once

#include "core/text/TCFString.h"
#include "ui/core/TWindow.h"

/// An exception ends the event with an alert; one that comes while this alert is up is dropped.
OSStatus HandleGuarded(const std::function<OSStatus()>& handle);

/// The base of the application's windows.
class OVCarbonSafeWindow : public TWindowPlus {
protected:
    /// CreateFromNib and FinishCreate; throws when the layout is at fault.
    void Create(const TCFString& windowName, const TCFString& nibName);
    CHIView Find(OSType signature, int32_t id = 0) const { return FindSubview({signature, id}); }
    OSStatus HandleEvent(TCarbonEvent& event) override;
};
