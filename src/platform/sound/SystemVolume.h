// The volume of the whole desktop.
#pragma once

namespace platform {

/// One step up, as the keyboard's key does; nothing where the default device has no master volume.
void PostSystemVolumeUpKey();

}  // namespace platform
