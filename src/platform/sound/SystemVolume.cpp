#include "platform/sound/SystemVolume.h"

#include "platform/sound/ALSA.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <string_view>
#include <system_error>
#include <thread>

namespace platform {
namespace {

void TurnSystemVolumeUp() {
    constexpr long kSteps = 16;
    snd_mixer_t* opened = nullptr;
    if (snd_mixer_open(&opened, 0) < 0) return;
    const std::unique_ptr<snd_mixer_t, int (*)(snd_mixer_t*)> mixer(opened, snd_mixer_close);
    const auto attach = [opened](const char* name) { return snd_mixer_attach(opened, name); };
    if (OpenDefaultDevice(attach) < 0 || snd_mixer_selem_register(opened, nullptr, nullptr) < 0 ||
        snd_mixer_load(opened) < 0)
        return;
    for (snd_mixer_elem_t* control = snd_mixer_first_elem(opened); control;
         control = snd_mixer_elem_next(control)) {
        long least = 0, most = 0, volume = 0;
        if (std::string_view(snd_mixer_selem_get_name(control)) != "Master" ||
            snd_mixer_selem_get_playback_volume_range(control, &least, &most) < 0 ||
            snd_mixer_selem_get_playback_volume(control, SND_MIXER_SCHN_FRONT_LEFT, &volume) < 0)
            continue;
        snd_mixer_selem_set_playback_volume_all(
            control, std::min(most, volume + std::max(1L, (most - least) / kSteps)));
        return;
    }
}

}  // namespace

void PostSystemVolumeUpKey() {
    static std::atomic<bool> isBusy = false;
    if (isBusy.exchange(true)) return;
    try {
        std::thread([] {
            TurnSystemVolumeUp();
            isBusy = false;
        }).detach();
    } catch (const std::system_error&) {
        isBusy = false;
    }
}

}  // namespace platform
