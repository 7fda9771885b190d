#include "platform/sound/AudioOutput.h"

#include "platform/base/Status.h"
#include "platform/base/Threads.h"
#include "platform/sound/ALSA.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <utility>
#include <vector>

namespace platform {
namespace {

// A device that takes nothing for this long is gone.
constexpr int64_t kStallMicroseconds = 1'000'000;
constexpr int kWaitMilliseconds = 100;

constexpr PatientThread::Patience kDrainingPatience(2'000'000);

void SleepUntil(int64_t time) {
    std::this_thread::sleep_for(std::chrono::microseconds(time - GetAudioHostTime()));
}

/// Only the device's description tells it.
bool IsPulseAudio(snd_pcm_t* pcm) {
    snd_output_t* output = nullptr;
    if (snd_output_buffer_open(&output) < 0) return false;
    snd_pcm_dump(pcm, output);
    char* text = nullptr;
    const size_t size = snd_output_buffer_string(output, &text);
    const bool isPulseAudio = std::string_view(text, size).find("PulseAudio") != std::string_view::npos;
    snd_output_close(output);
    return isPulseAudio;
}

}  // namespace

int64_t GetAudioHostTime() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

/// ALSA's side. Its operations may hang, so they are only called on the thread.
class AudioOutput::Device {
public:
    explicit Device(const Settings& settings) : settings_(settings) {}
    ~Device() { Close(); }

    int32_t Open();
    int32_t Find();
    int32_t Prepare();
    void Wake(std::span<const std::byte> samples);
    void Close();
    void Rest();
    /// Answers when a new sample will be heard; 0 unknown.
    int64_t WaitForRoom(size_t frames);
    void Write(std::span<const std::byte> samples);
    void Drain();

    std::atomic<bool> isFound = false, isReady = false, isOpen = false, isWanted = false;

private:
    bool WaitForDevice(size_t frames);
    int64_t ToMicroseconds(int64_t frames) const { return frames * 1'000'000 / settings_.sampleRate; }

    const Settings settings_;
    snd_pcm_t* pcm_ = nullptr;
    size_t bufferFrames_ = 0;
};

int32_t AudioOutput::Device::Open() {
    int32_t status = Find();
    if (status == kStatusOK) status = Prepare();
    isOpen = status == kStatusOK;
    return status;
}

int32_t AudioOutput::Device::Find() {
    constexpr double kPeriodInMilliseconds = 20;
    SetScheduling(GetThreadNumber(), Scheduling::kRealTime, kPeriodInMilliseconds);  // where that's allowed
    Close();
    SilenceALSAMessages();
    const auto open = [this](const char* name) {
        return snd_pcm_open(&pcm_, name, SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
    };
    const int error =
        settings_.device == kDefaultAudioDevice ? OpenDefaultDevice(open) : open(settings_.device.c_str());
    if (error < 0) {
        pcm_ = nullptr;
        return error == -EBUSY ? int32_t(kStatusAudioDeviceBusy) : kStatusNotFound;
    }
    isFound = true;
    return kStatusOK;
}

int32_t AudioOutput::Device::Prepare() {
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
    isReady = true;
    return kStatusOK;
}

/// Only the room for new samples tells that some were played: sound servers make up the delay.
void AudioOutput::Device::Wake(std::span<const std::byte> samples) {
    constexpr int64_t kLongestWaking = 10'000'000;
    if (!pcm_) return;
    const auto frames = snd_pcm_uframes_t(snd_pcm_bytes_to_frames(pcm_, ssize_t(samples.size())));
    snd_pcm_sframes_t written = snd_pcm_writei(pcm_, samples.data(), frames);
    // Its server may have gone and come back while it rested.
    if (written < 0 && Find() == kStatusOK && Prepare() == kStatusOK)
        written = snd_pcm_writei(pcm_, samples.data(), frames);
    if (written < 0) return Close();
    snd_pcm_state(pcm_) == SND_PCM_STATE_PAUSED ? snd_pcm_pause(pcm_, 0) : snd_pcm_start(pcm_);
    for (const int64_t deadline = GetAudioHostTime() + kLongestWaking;
         isWanted && !isOpen && GetAudioHostTime() < deadline; SleepUntil(GetAudioHostTime() + 500)) {
        const snd_pcm_sframes_t room = snd_pcm_avail(pcm_);
        if (room < 0 && snd_pcm_recover(pcm_, int(room), 1) < 0) break;
        isOpen = room < 0 || room + written > snd_pcm_sframes_t(bufferFrames_);
    }
    if (!isOpen) return isWanted ? Close() : Rest();
    if (written < snd_pcm_sframes_t(frames))  // its buffer is smaller than we asked for
        Write(samples.subspan(size_t(snd_pcm_frames_to_bytes(pcm_, written))));
}

void AudioOutput::Device::Close() {
    isFound = isReady = isOpen = false;
    if (pcm_) snd_pcm_close(pcm_);
    pcm_ = nullptr;
}

/// The next stream is opened before the last one closes: without any, the server at once computes its silence
/// far ahead. Other servers and cards begin at once, and a card's own device may be for one program alone.
void AudioOutput::Device::Rest() {
    if (pcm_ && !IsPulseAudio(pcm_)) return Close();
    snd_pcm_t* const last = std::exchange(pcm_, nullptr);
    if (Find() != kStatusOK || !IsPulseAudio(pcm_) || Prepare() != kStatusOK)
        Close();
    else if (snd_pcm_start(pcm_) == 0)
        snd_pcm_pause(pcm_, 1);  // else the card would stay awake
    if (last) snd_pcm_close(last);
}

bool AudioOutput::Device::WaitForDevice(size_t frames) {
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

int64_t AudioOutput::Device::WaitForRoom(size_t frames) {
    snd_pcm_sframes_t delay = 0;
    if (!WaitForDevice(frames) || snd_pcm_delay(pcm_, &delay) < 0 || delay <= 0) return 0;
    return GetAudioHostTime() + ToMicroseconds(delay);
}

void AudioOutput::Device::Write(std::span<const std::byte> samples) {
    if (!pcm_) return;
    snd_pcm_sframes_t frames = snd_pcm_bytes_to_frames(pcm_, ssize_t(samples.size()));
    const std::byte* bytes = samples.data();
    while (frames > 0 && WaitForDevice(size_t(frames))) {
        const snd_pcm_sframes_t written = snd_pcm_writei(pcm_, bytes, snd_pcm_uframes_t(frames));
        if (written >= 0) {
            bytes += snd_pcm_frames_to_bytes(pcm_, written);
            frames -= written;
        } else if (written != -EAGAIN && snd_pcm_recover(pcm_, int(written), 1) < 0) {
            Close();
        }
    }
}

void AudioOutput::Device::Drain() {
    if (!pcm_) return;
    snd_pcm_nonblock(pcm_, 0);
    snd_pcm_drain(pcm_);
    snd_pcm_nonblock(pcm_, 1);
}

AudioOutput::AudioOutput(Settings settings)
    : settings_(std::move(settings)),
      device_(std::make_shared<Device>(settings_)),
      thread_("audio device", [device = device_] { device->Close(); }) {}

int32_t AudioOutput::Open() {
    const auto status = std::make_shared<int32_t>(kStatusOK);
    const bool isDone =
        thread_.Do([device = device_, status] { *status = device->Open(); }, 3 * settings_.patience);
    return isDone ? *status : int32_t(kStatusAudioDeviceBusy);
}

void AudioOutput::Find() {
    const auto find = [device = device_] {
        if (device->Find() == kStatusOK) (void)device->Prepare();
    };
    thread_.Do(find, {});
}

void AudioOutput::Wake(std::span<const float> samples) {
    const std::span<const std::byte> bytes = std::as_bytes(samples);
    const int64_t duration = ToMicroseconds(int64_t(samples.size()) / settings_.channels);
    heardUntil_ = std::max(heardUntil_, GetAudioHostTime() + duration);
    device_->isWanted = true;
    thread_.Do([device = device_, copy = std::vector(bytes.begin(), bytes.end())] { device->Wake(copy); },
               {});
}

void AudioOutput::Close() {
    device_->isWanted = false;
    thread_.Do([device = device_] { device->Close(); }, settings_.patience);
}

void AudioOutput::Rest() {
    device_->isWanted = false;
    thread_.Do([device = device_] { device->Rest(); }, settings_.patience);
}

bool AudioOutput::IsOpen() const {
    return device_->isOpen && thread_.IsIdle();
}

bool AudioOutput::IsFound() const {
    return device_->isFound;
}

bool AudioOutput::IsReady() const {
    return device_->isReady && !device_->isOpen && thread_.IsIdle();
}

int64_t AudioOutput::WaitForRoom(size_t frames) {
    const int64_t due = heardUntil_ - settings_.bufferMicroseconds + ToMicroseconds(int64_t(frames));
    const auto heardAt = std::make_shared<int64_t>(0);
    const auto wait = [device = device_, frames, heardAt] { *heardAt = device->WaitForRoom(frames); };
    const PatientThread::Patience untilDue(std::max<int64_t>(due - GetAudioHostTime(), 0));
    if (IsOpen() && thread_.Do(wait, untilDue + settings_.patience) && *heardAt > 0) {
        heardUntil_ = *heardAt;
    } else {
        SleepUntil(due);
        heardUntil_ = std::max(heardUntil_, GetAudioHostTime());
    }
    return heardUntil_;
}

bool AudioOutput::Write(std::span<const std::byte> samples) {
    const size_t frameSize =
        size_t(settings_.channels) * (settings_.isFloat ? sizeof(float) : sizeof(int16_t));
    const int64_t duration = ToMicroseconds(int64_t(samples.size() / frameSize));
    heardUntil_ += duration;
    if (!IsOpen()) return false;
    const auto write = [device = device_, copy = std::vector(samples.begin(), samples.end())] {
        device->Write(copy);
    };
    return thread_.Do(write, PatientThread::Patience(duration) + settings_.patience) && device_->isOpen;
}

void AudioOutput::Drain() {
    thread_.Do([device = device_] { device->Drain(); }, kDrainingPatience);
}

}  // namespace platform
