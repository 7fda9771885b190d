#include "platform/sound/PulledAudioOutput.h"

#include "platform/base/Threads.h"
#include "platform/codecs/AudioLimiter.h"
#include "platform/codecs/Resampler.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <condition_variable>
#include <numbers>
#include <thread>
#include <utility>
#include <vector>

namespace platform {
namespace {

// The device keeps one format, so that a change of speed never opens it again.
constexpr int kRate = 48000, kChannels = 2;
constexpr int kBlocksPerSecond = 50;
constexpr size_t kBlockFrames = kRate / kBlocksPerSecond;
constexpr int kBlocksAfterStop = 10;  // of silence, which push the last samples out
constexpr size_t kFirstBlocks = 3;    // what is left of the device's buffer tells when it plays them
constexpr int64_t kReopenMicroseconds = 2'000'000;
// Wireless ones and screens need a second or two.
constexpr int64_t kLongestWaking = 2'500'000;
constexpr int64_t kLongestSearch = 300'000;

/// The last device that a film has waited for didn't play. No other film waits until one does.
std::atomic<bool> isDeviceDead = false;

struct Form {
    int sampleRate = kRate, channels = kChannels;
    bool operator==(const Form&) const = default;
};

/// Takes the steps out of a stereo signal: at a cut, the last value glides to zero while the new signal
/// rises.
class Declicker {
public:
    void Cut() {
        std::ranges::copy(last_, from_);
        position_ = 0;
    }

    void Process(std::span<float> samples, float volume) {
        for (size_t i = 0; i + kChannels <= samples.size(); i += kChannels) {
            gain_ += std::clamp(volume - gain_, -kGainStep, kGainStep);
            const float rise = position_ < kFrames ? Rise(position_++) : 1;
            for (size_t channel = 0; channel < kChannels; ++channel) {
                float& sample = samples[i + channel];
                last_[channel] = sample = sample * gain_ * rise + from_[channel] * (1 - rise);
            }
        }
    }

    void JumpToVolume(float volume) { gain_ = volume; }

private:
    static constexpr int kFrames = kRate / 200;
    static constexpr float kGainStep = 1.0f / kBlockFrames;

    static float Rise(int position) {
        return 0.5f - 0.5f * std::cos(std::numbers::pi_v<float> * float(position) / kFrames);
    }

    float last_[kChannels] = {}, from_[kChannels] = {};
    int position_ = 0;
    float gain_ = 1;
};

}  // namespace

class PulledAudioOutput::Implementation {
public:
    Implementation(Render render, const std::string& device, bool isAudibleFromStart)
        : isAudible(isAudibleFromStart),
          render_(std::move(render)),
          device_({.device = device, .channels = kChannels, .sampleRate = kRate, .isFloat = true}) {}

    ~Implementation() {
        Change([this] { isEnding_ = true; });
        thread_.join();
    }

    void SetRunning(bool isRunning) {
        Change([&] { isRunning_ = isRunning; });
    }

    bool IsWaking() const { return isRunning_ && !isAwake_; }

    std::atomic<Form> form;
    std::atomic<float> volume = 1;
    std::atomic<bool> isAudible, isDiscontinuous = false, hasDevice = false;

private:
    void Change(const std::function<void()>& change) {
        const std::lock_guard lock(mutex_);
        change();
        changed_.notify_one();
    }

    void Run() {
        SetThreadName("audio output");
        if (NeedsDevice()) device_.Rest();
        while (WaitForStart()) {
            nextOpening_ = 0;
            ForgetSignal();
            isAwake_ = AwaitDevice();
            for (int idleBlocks = 0; isAwake_ && idleBlocks < kBlocksAfterStop && !isEnding_;)
                idleBlocks = PlayBlock() ? 0 : idleBlocks + 1;
            isAwake_ = hasDevice = false;
            NeedsDevice() ? device_.Rest() : device_.Close();
        }
    }

    bool WaitForStart() {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return isRunning_ || isEnding_; });
        return !isEnding_;
    }

    bool NeedsDevice() const { return isAudible && volume > 0; }

    /// True when the device is ready for its first samples; else looks for it now and then. Where closing was
    /// late, one may be open after a start, and asleep: then it is looked for, too.
    bool FindDevice() {
        if (device_.IsBusy()) return false;
        const bool isReady = device_.IsReady(), isOpen = nextOpening_ > 0 && device_.IsOpen();
        if (!isReady) {
            if (isOpen || GetAudioHostTime() < nextOpening_) return false;
            device_.Find();
        }
        nextOpening_ = GetAudioHostTime() + kReopenMicroseconds;
        return isReady;
    }

    /// The device keeps the first samples until it is awake; what came later would never be heard. Where even
    /// the system doesn't answer, there is none to wait for. False when stopped meanwhile.
    bool AwaitDevice() {
        const int64_t start = GetAudioHostTime();
        int64_t searchStart = start;
        bool hasSamples = false;
        const auto dropSamples = [&] {  // else it plays them once it wakes
            if (!std::exchange(hasSamples, false)) return;
            device_.Close();
            searchStart = GetAudioHostTime();
            nextOpening_ = 0;
        };
        while (isRunning_ && !isEnding_) {
            if (isDiscontinuous.exchange(false)) dropSamples();
            if (nextOpening_ > 0 && !device_.IsBusy() && !device_.IsReady()) return true;
            const int64_t deadline =
                device_.IsFound() ? start + kLongestWaking : searchStart + kLongestSearch;
            isDeviceDead = isDeviceDead || GetAudioHostTime() > deadline;
            if (isDeviceDead || !NeedsDevice()) {
                dropSamples();
                return true;
            }
            if (FindDevice()) {
                ForgetSignal();
                block_.clear();
                // Some are held back on their way, and a server that has got too few never asks for more.
                for (int block = 0; block_.size() < kFirstBlocks * kBlockFrames * kChannels; ++block)
                    RenderBlock(GetAudioHostTime() + block * 1'000'000 / kBlocksPerSecond);
                device_.Wake(block_);
                hasSamples = true;
            }
            std::this_thread::sleep_for(std::chrono::microseconds(500));
        }
        return false;
    }

    /// False while stopped.
    bool PlayBlock() {
        if (NeedsDevice() && FindDevice()) {
            block_.assign(kFirstBlocks * kBlockFrames * kChannels, 0);
            device_.Wake(block_);
        }
        hasDevice = device_.IsOpen();
        if (hasDevice) isDeviceDead = false;
        const int64_t heardAt = device_.WaitForRoom(kBlockFrames);
        block_.clear();
        const bool isRunning = RenderBlock(heardAt);
        if (!block_.empty()) device_.Write(block_);
        return isRunning;
    }

    /// Appends to the block; false while stopped.
    bool RenderBlock(int64_t heardAt) {
        heardAt += int64_t(limiter_.GetHeldSamples()) * 1'000'000 / kRate;
        std::unique_lock lock(mutex_);
        const bool isRunning = isRunning_;
        const auto [rate, channels] = form.load();
        const int sourceFrames = std::max(rate / kBlocksPerSecond, 1);
        AudioFrame source = AudioFrame::Allocate(SampleFormat::F32, false, rate, channels, sourceFrames);
        int filled = 0;
        if (isAwake_ && isDiscontinuous.exchange(false)) Cut();
        if (isRunning && source) {
            const std::span samples(reinterpret_cast<float*>(source.Plane()),
                                    size_t(sourceFrames) * size_t(channels));
            filled = int(std::min(render_(samples, heardAt), samples.size()) / size_t(channels));
        }
        const bool goesOn = form.load() != Form{rate, channels};
        lock.unlock();

        if (filled > 0) AppendSignal(source, filled, {rate, channels});
        if (filled < sourceFrames && !goesOn)
            AppendSilence(kBlockFrames * size_t(sourceFrames - filled) / size_t(sourceFrames));
        return isRunning;
    }

    void AppendSignal(AudioFrame& source, int frames, Form signalForm) {
        if (std::exchange(signalForm_, signalForm) != signalForm) {
            if (AudioFrame rest = resampler_.Finish()) Append(limiter_.Exchange(std::move(rest)));
            Cut();
        }
        source.samples = frames;
        if (AudioFrame converted = resampler_.Convert(source))
            Append(limiter_.Exchange(std::move(converted)));
    }

    void Append(const AudioFrame& frame) {
        if (!frame) return;
        if (std::exchange(isSilent_, false)) declicker_.Cut();
        const auto* samples = reinterpret_cast<const float*>(frame.Plane());
        const size_t begin = block_.size();
        block_.insert(block_.end(), samples, samples + frame.samples * kChannels);
        declicker_.Process(std::span(block_).subspan(begin), volume);
    }

    void AppendSilence(size_t frames) {
        if (!isSilent_ || limiter_.GetHeldSamples() > 0) Cut();
        isSilent_ = true;
        const size_t begin = block_.size();
        block_.resize(begin + frames * kChannels);
        declicker_.Process(std::span(block_).subspan(begin), volume);
    }

    /// What a device was given that never woke wasn't heard.
    void ForgetSignal() {
        limiter_ = {};
        resampler_.Flush();
        declicker_ = {};
        declicker_.JumpToVolume(volume);
        isSilent_ = true;
    }

    void Cut() {
        Append(limiter_.Exchange({}));
        resampler_.Flush();
        declicker_.Cut();
    }

    const Render render_;

    std::mutex mutex_;  // for these; held while rendering
    std::condition_variable changed_;
    std::atomic<bool> isRunning_ = false, isAwake_ = false, isEnding_ = false;

    // The thread's own
    AudioOutput device_;
    int64_t nextOpening_ = 0;
    Resampler resampler_{{.format = SampleFormat::F32, .sampleRate = kRate, .channels = kChannels}};
    Form signalForm_;
    AudioLimiter limiter_;
    Declicker declicker_;
    bool isSilent_ = true;
    std::vector<float> block_;

    std::thread thread_{[this] { Run(); }};
};

PulledAudioOutput::PulledAudioOutput(Render render, const std::string& device, bool isAudible)
    : implementation_(std::make_unique<Implementation>(std::move(render), device, isAudible)) {}
PulledAudioOutput::~PulledAudioOutput() = default;

void PulledAudioOutput::SetFormat(int sampleRate, int channels) {
    implementation_->form = Form{sampleRate, channels};
}
void PulledAudioOutput::SetVolume(float volume) {
    implementation_->volume = std::clamp(volume, 0.0f, 1.0f);
}
void PulledAudioOutput::SetAudible(bool isAudible) {
    implementation_->isAudible = isAudible;
}
void PulledAudioOutput::Start() {
    implementation_->SetRunning(true);
}
void PulledAudioOutput::Stop() {
    implementation_->SetRunning(false);
    MarkDiscontinuity();
}
void PulledAudioOutput::MarkDiscontinuity() {
    implementation_->isDiscontinuous = true;
}
bool PulledAudioOutput::IsWaking() const {
    return implementation_->IsWaking();
}
bool PulledAudioOutput::HasDevice() const {
    return implementation_->hasDevice;
}

}  // namespace platform
