#include "platform/sound/AudioOutput.h"

#include "platform/base/Status.h"
#include "platform/sound/ALSA.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace platform {
namespace {

// A device that takes nothing for this long is gone.
constexpr int64_t kStallMicroseconds = 1'000'000;
constexpr int kWaitMilliseconds = 100;

void SleepUntil(int64_t time) {
    std::this_thread::sleep_for(std::chrono::microseconds(time - GetAudioHostTime()));
}

}  // namespace

int64_t GetAudioHostTime() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

int32_t AudioOutput::Open() {
    Close();
    SilenceALSAMessages();
    const int error =
        snd_pcm_open(&pcm_, settings_.device.c_str(), SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
    if (error < 0) {
        pcm_ = nullptr;
        return error == -EBUSY ? int32_t(kStatusAudioDeviceBusy) : kStatusNotFound;
    }
    snd_pcm_uframes_t buffer = 0, period = 0;
    if (snd_pcm_set_params(pcm_, settings_.isFloat ? SND_PCM_FORMAT_FLOAT : SND_PCM_FORMAT_S16,
                           SND_PCM_ACCESS_RW_INTERLEAVED, unsigned(settings_.channels),
                           unsigned(settings_.sampleRate), !settings_.isExact,
                           unsigned(settings_.bufferMicroseconds)) < 0 ||
        snd_pcm_get_params(pcm_, &buffer, &period) < 0) {
        Close();
        return kStatusAudioFormatRefused;
    }
    bufferFrames_ = buffer;
    return kStatusOK;
}

void AudioOutput::Close() {
    if (pcm_) snd_pcm_close(pcm_);
    pcm_ = nullptr;
}

bool AudioOutput::WaitForDevice(size_t frames) {
    const auto wanted = snd_pcm_sframes_t(std::min(frames, bufferFrames_ / 2));
    const int64_t deadline = GetAudioHostTime() + kStallMicroseconds;
    while (pcm_) {
        const bool isLate = GetAudioHostTime() > deadline;
        const snd_pcm_sframes_t room = snd_pcm_avail(pcm_);
        if (room >= wanted) return true;
        int error = int(room);
        if (isLate) {
            error = -ENODEV;
        } else if (room >= 0 && snd_pcm_state(pcm_) == SND_PCM_STATE_PREPARED) {
            error = snd_pcm_start(pcm_);  // sound servers let a wait before the start time out
        } else if (room >= 0) {
            error = snd_pcm_wait(pcm_, kWaitMilliseconds);
            // The device wakes us for each of its periods, which may be shorter than what we want.
            if (const snd_pcm_sframes_t now = snd_pcm_avail_update(pcm_); now >= 0 && now < wanted)
                SleepUntil(GetAudioHostTime() + ToMicroseconds(wanted - now) / 2 + 500);
        }
        if (error < 0 && snd_pcm_recover(pcm_, error, 1) < 0) Close();
    }
    return false;
}

int64_t AudioOutput::WaitForRoom(size_t frames) {
    snd_pcm_sframes_t delay = 0;
    if (WaitForDevice(frames) && snd_pcm_delay(pcm_, &delay) >= 0 && delay > 0) {
        heardUntil_ = GetAudioHostTime() + ToMicroseconds(delay);
    } else {
        SleepUntil(heardUntil_ - settings_.bufferMicroseconds + ToMicroseconds(int64_t(frames)));
        heardUntil_ = std::max(heardUntil_, GetAudioHostTime());
    }
    return heardUntil_;
}

bool AudioOutput::Write(const void* samples, size_t count) {
    size_t frames = count / size_t(settings_.channels);
    heardUntil_ += ToMicroseconds(int64_t(frames));
    const char* bytes = static_cast<const char*>(samples);
    while (frames > 0 && WaitForDevice(frames)) {
        const snd_pcm_sframes_t written = snd_pcm_writei(pcm_, bytes, frames);
        if (written >= 0) {
            bytes += snd_pcm_frames_to_bytes(pcm_, written);
            frames -= size_t(written);
        } else if (written != -EAGAIN && snd_pcm_recover(pcm_, int(written), 1) < 0) {
            Close();
        }
    }
    return IsOpen();
}

void AudioOutput::Drain() {
    if (!pcm_) return;
    snd_pcm_nonblock(pcm_, 0);
    snd_pcm_drain(pcm_);
    snd_pcm_nonblock(pcm_, 1);
}

}  // namespace platform
