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

/// Where nothing configures it, ALSA's default device is the first card, which the desktop's sound server
/// plays on, too. Its own device is tried first, then. The key is "pcm.default" or "ctl.default".
template <class Open>
int OpenDefaultDevice(const char* key, const Open& open) {
    snd_config_t *all = nullptr, *definition = nullptr;
    const bool isCard = snd_config_update_ref(&all) >= 0 && snd_config_search(all, key, &definition) >= 0 &&
                        snd_config_get_type(definition) == SND_CONFIG_TYPE_STRING;
    if (all) snd_config_unref(all);
    const int error = isCard ? open("pulse") : -ENOENT;
    return error < 0 ? open("default") : error;
}

}  // namespace platform
