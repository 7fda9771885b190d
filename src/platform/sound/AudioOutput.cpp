#include "platform/sound/AudioOutput.h"

#include <alsa/asoundlib.h>

namespace platform {

// Where there is no device, the library would tell it on the terminal.
static void KeepQuiet(const char*, int, const char*, int, const char*, ...) {}

struct AudioOutput::Device {
    snd_pcm_t* pcm = nullptr;
    int channels = 0;
    ~Device() {
        if (pcm) snd_pcm_close(pcm);
    }
};

AudioOutput::AudioOutput(std::unique_ptr<Device> device) : device_(std::move(device)) {}
AudioOutput::~AudioOutput() = default;

std::unique_ptr<AudioOutput> AudioOutput::Open(int channels, int sampleRate) {
    constexpr unsigned kBuffered = 100'000;  // microseconds
    snd_lib_error_set_handler(KeepQuiet);
    auto device = std::make_unique<Device>();
    device->channels = channels;
    if (snd_pcm_open(&device->pcm, "default", SND_PCM_STREAM_PLAYBACK, 0) < 0) return nullptr;
    if (snd_pcm_set_params(device->pcm, SND_PCM_FORMAT_S16, SND_PCM_ACCESS_RW_INTERLEAVED, unsigned(channels),
                           unsigned(sampleRate), 1, kBuffered) < 0)
        return nullptr;
    return std::unique_ptr<AudioOutput>(new AudioOutput(std::move(device)));
}

bool AudioOutput::Write(std::span<const int16_t> samples) {
    while (samples.size() >= size_t(device_->channels)) {
        snd_pcm_sframes_t written =
            snd_pcm_writei(device_->pcm, samples.data(), samples.size() / size_t(device_->channels));
        if (written < 0 && snd_pcm_recover(device_->pcm, int(written), 1) < 0) return false;
        if (written > 0) samples = samples.subspan(size_t(written) * size_t(device_->channels));
    }
    return true;
}

void AudioOutput::Drain() {
    snd_pcm_drain(device_->pcm);
}

}  // namespace platform
