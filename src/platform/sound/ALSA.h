// ALSA itself, for this folder only.
#pragma once

#include <alsa/asoundlib.h>

#include <mutex>
#include <string_view>

namespace platform {

inline void IgnoreALSAMessage(const char*, int, const char*, int, const char*, ...) {}

/// Where there is no device, the library would tell it on the terminal.
inline void SilenceALSAMessages() {
    static std::once_flag once;
    std::call_once(once, snd_lib_error_set_handler, IgnoreALSAMessage);
}

/// Where nobody has chosen another, ALSA's default device is the first card, which the desktop's sound server
/// plays on, too. Its own device is tried first, then, and else where the chosen one can't be had.
template <class Open>
int OpenDefaultDevice(const Open& open) {
    snd_config_t *all = nullptr, *found = nullptr;
    const auto isFirst = [&](const char* key) {
        long number = 0;
        return snd_config_search(all, key, &found) < 0 ||
               (snd_config_get_integer(found, &number) >= 0 && number == 0);
    };
    const char* name = nullptr;
    const bool isFirstCard =
        snd_config_update_ref(&all) >= 0 && snd_config_search(all, "pcm.default", &found) >= 0 &&
        snd_config_get_string(found, &name) >= 0 && std::string_view(name) == "cards.pcm.default" &&
        isFirst("defaults.pcm.card") && isFirst("defaults.pcm.device");
    if (all) snd_config_unref(all);
    const int error = open(isFirstCard ? "pulse" : "default");
    return error < 0 ? open(isFirstCard ? "default" : "pulse") : error;
}

}  // namespace platform
