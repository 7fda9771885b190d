// The volume of the whole desktop.
#pragma once

namespace platform {

/// One step up, as the keyboard's key does; nothing where the default device has no master volume. Doesn't
/// wait for the sound server, which gets one key at a time.
void PostSystemVolumeUpKey();

}  // namespace platform
