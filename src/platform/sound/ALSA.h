// ALSA itself, for this folder only.
#pragma once

#include <alsa/asoundlib.h>

#include <mutex>

namespace platform {

inline void IgnoreALSAMessage(const char*, int, const char*, int, const char*, ...) {}

/// Where there is no device, the library would tell it on the terminal.
inline void SilenceALSAMessages() {
    static std::once_flag once;
    std::call_once(once, snd_lib_error_set_handler, IgnoreALSAMessage);
}

}  // namespace platform
