#include "Lib/AV/audio/output/AVAnalogAudioOutput.h"

#include "Lib/AV/audio/AVAudioDecoder.h"
#include "Lib/AV/core/host/AVAudioProcessorSet.h"
#include "Lib/AV/runtime/AVTime.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "platform/sound/PulledAudioOutput.h"

#include <utility>

namespace av {

constexpr int64_t kIdleMicroseconds = 100'000;
constexpr int64_t kRemnantMicroseconds = 500'000;
constexpr auto kWaitForClock = std::chrono::milliseconds(20);

namespace {

AVAudioOutput::Format GetFormat(const AVFrameAudio& frame) {
    return {frame.GetFormat().sampleRate, frame.GetFormat().outputChannels};
}

int64_t GetTicks(size_t samples, const AVAudioOutput::Format& format) {
    return int64_t(samples) * kTicksPerSecond / std::max(format.sampleRate * format.channels, 1);
}

}  // namespace

AVAnalogAudioOutput::AVAnalogAudioOutput(const AVPipelineConfig& config, const AVAudioDevice& device)
    : device_(device),
      owner_(*config.owner),
      group_(config.threadGroup),
      isTransferMode_(owner_.HasTransferTarget()),
      bufferTime_(GetAudioBufferTimeForDevice(device)) {
    if (!device_.IsPresent()) ThrowLException(kErrBadParameter);
    if (!device_.isSystemDefault) RegisterAudioHogClient(*this, device_.GetDeviceID());
    AVPeriodical::Start(0.1);
}

AVAnalogAudioOutput::~AVAnalogAudioOutput() {
    if (!device_.isSystemDefault) UnregisterAudioHogClient(*this);
}

void AVAnalogAudioOutput::Play() {
    const std::lock_guard lock(mutex_);
    isPlayWanted_ = true;
    if (isClaimed_) StartUnit();
}

void AVAnalogAudioOutput::Pause() {
    const std::lock_guard lock(mutex_);
    isPlayWanted_ = false;
    pausedAt_ = AVMicroseconds();
    DiscardQueue();
    if (!unit_ || !unit_->IsWaking()) return;
    FallSilent();  // nothing was heard that could fade out
    unit_->MarkDiscontinuity();
}

void AVAnalogAudioOutput::Stop() {
    AVPeriodical::Stop();
    const std::lock_guard lock(mutex_);
    StopUnit();
    isPlayWanted_ = wantsSucker_ = false;
    sucker_.reset();
}

void AVAnalogAudioOutput::Flush() {
    const std::lock_guard lock(mutex_);
    DiscardQueue();
    if (sucker_) StartSucker();
}

void AVAnalogAudioOutput::SetProvider(AVAudioProvider* provider) {
    const std::lock_guard lock(mutex_);
    provider_ = provider;
    if (wantsSucker_) StartSucker();
}

int64_t AVAnalogAudioOutput::GetCurrentTime() const {
    const std::lock_guard lock(mutex_);
    return queue_.empty() ? 0 : queue_.front()->GetPTS() + ToTicks(position_);
}

void AVAnalogAudioOutput::ClaimDevice(bool claim) {
    if (!device_.isSystemDefault) return SetAudioHogRequest(*this, claim);
    if (claim) return HogGranted();
    HogRevoked(nullptr, false);
}

void AVAnalogAudioOutput::SetVolume(float volume) {
    AVAudioOutput::SetVolume(volume);
    const std::lock_guard lock(unitMutex_);
    if (unit_) unit_->SetVolume(volume);
}

void AVAnalogAudioOutput::SetRate(double rate) {
    const std::lock_guard lock(mutex_);
    AVAudioOutput::SetRate(rate);
    ApplyFormat();
}

void AVAnalogAudioOutput::SetLatencySource(const AVAudioDecoder* decoder) {
    const std::lock_guard lock(mutex_);
    latencySource_ = decoder;
}

void AVAnalogAudioOutput::HogGranted() {
    const std::lock_guard lock(mutex_);
    if (!std::exchange(isClaimed_, true) && device_.IsDigitalCapable()) device_.SetHogMode(true);
    if (isPlayWanted_) StartUnit();
}

void AVAnalogAudioOutput::HogRevoked(AVAudioHogClient* holder, bool close) {
    const std::lock_guard lock(mutex_);
    if (std::exchange(isClaimed_, false) && device_.IsDigitalCapable()) device_.SetHogMode(false);
    StopUnit();
    if (!sucker_) StartSucker();
    if (!holder && !close) return;  // the unit plays its last samples, then gives the device back by itself
    const std::lock_guard unitLock(unitMutex_);
    unit_.reset();
}

void AVAnalogAudioOutput::Tick() {
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (!lock || !isRunning_ || isPlayWanted_ || AVMicroseconds() - pausedAt_ <= kIdleMicroseconds) return;
    StopUnit();
    StartSucker();
}

void AVAnalogAudioOutput::StartUnit() {
    if (!unit_) {
        const std::lock_guard lock(unitMutex_);
        unit_ = std::make_unique<platform::PulledAudioOutput>(
            std::bind_front(&AVAnalogAudioOutput::RenderCallback, this),
            device_.dataSources.empty() ? platform::kDefaultAudioDevice
                                        : platform::GetConvertingAudioDevice(device_.dataSources.front()));
        unit_->SetVolume(GetVolume());
        ApplyFormat();
    }
    wantsSucker_ = false;
    sucker_.reset();
    if (!std::exchange(isRunning_, true)) {
        hasJustStarted_ = true;
        unit_->Start();
    }
    NoteWaking(unit_->IsWaking());
}

void AVAnalogAudioOutput::StopUnit() {
    if (std::exchange(isRunning_, false)) {
        unit_->Stop();
        NoteWaking(false);
    }
    fader_.Mute();
    DiscardQueue();
}

void AVAnalogAudioOutput::NoteWaking(bool isWaking) const {
    if (const TCounted<AVSynchronizer> synchronizer = GetSynchronizer())
        synchronizer->NoteWakingOutput(isWaking);
}

void AVAnalogAudioOutput::ApplyFormat() {
    constexpr double kMinRate = 1000, kMaxRate = 1'536'000;
    if (!unit_ || format_.sampleRate < 1 || format_.channels < 1) return;
    unit_->SetFormat(int(std::clamp(format_.sampleRate * GetRate(), kMinRate, kMaxRate)), format_.channels);
}

/// The next frame may have another one. The unit asks for it at once.
void AVAnalogAudioOutput::FollowFormat() {
    if (queue_.empty() || queue_.front()->IsDiscarded() || GetFormat(*queue_.front()) == format_) return;
    format_ = GetFormat(*queue_.front());
    ApplyFormat();
}

void AVAnalogAudioOutput::StartSucker() {
    wantsSucker_ = true;
    sucker_.reset();
    if (provider_) sucker_.emplace(*provider_, GetSynchronizer(), group_);
}

/// What was taken from the provider serves only to fade out.
void AVAnalogAudioOutput::DiscardQueue() {
    for (const auto& frame : queue_) frame->SetDiscarded(true);
    fader_.FadeOut(GetFadeOutFrames());
    if (fader_.IsSilent()) FallSilent();
}

void AVAnalogAudioOutput::FallSilent() {
    fader_.Mute();
    for (; !queue_.empty() && queue_.front()->IsDiscarded(); position_ = 0) queue_.pop_front();
}

size_t AVAnalogAudioOutput::RenderCallback(std::span<float> samples, int64_t heardAt) {
    [[maybe_unused]] thread_local const int priority = AVSetThreadPriority(AVRealTimePriority());
    // A device that is still empty would take silence for its whole buffer at once, which then comes first.
    NoteWaking(unit_->IsWaking());
    if (hasJustStarted_.exchange(false))
        if (const TCounted<AVSynchronizer> synchronizer = GetSynchronizer())
            synchronizer->WaitForClock(kWaitForClock);
    const std::unique_lock lock(mutex_, std::try_to_lock);
    size_t filled = 0;
    if (lock && provider_) CatchAndReport("audio output", [&] { filled = Render(samples, heardAt); });
    return filled;
}

size_t AVAnalogAudioOutput::Render(std::span<float> samples, int64_t heardAt) {
    if (isTransferMode_) return Fill(samples, heardAt);

    const int64_t buffered = (latencySource_ ? latencySource_->GetLatency() : 0) + GetQueuedTime() +
                             provider_->GetBufferedDuration();
    const int64_t usable = isUnderrun_ ? 0 : buffered;
    if (fader_.IsSilent()) {
        if (!isPlayWanted_) return 0;
        if (usable < bufferTime_) {
            Prebuffer(buffered, heardAt);
            return 0;
        }
        fader_.FadeIn(GetFadeFrames());
    }
    isTimeReported_ = false;
    if (usable >= bufferTime_ / 2)
        isStarving_ = false;
    else if (queue_.empty() || !queue_.front()->IsDiscarded())
        NoteUnderrun();

    const Format format = format_;
    const size_t filled = Fill(samples, heardAt);
    fader_.Apply(samples.first(filled), size_t(format.channels));
    const bool isCutOff = filled < samples.size() && format == format_;
    if (isCutOff || fader_.IsSilent()) FallSilent();
    return filled;
}

void AVAnalogAudioOutput::Prebuffer(int64_t buffered, int64_t heardAt) {
    Refill(heardAt);
    if (!std::exchange(isTimeReported_, true)) ReportTime(heardAt);
    // The last moments of a stream are too little to start with, and would keep the movie from ending.
    if (std::exchange(lastBuffered_, buffered) != buffered || buffered >= bufferTime_) lastGrowth_ = heardAt;
    if (heardAt - lastGrowth_ > kRemnantMicroseconds) DiscardQueue();
}

void AVAnalogAudioOutput::NoteUnderrun() {
    const TCounted<AVSynchronizer> synchronizer = GetSynchronizer();
    if (!std::exchange(isStarving_, true) && synchronizer) synchronizer->RequestWake();
    isUnderrun_ = true;
    fader_.FadeOut(GetFadeOutFrames());
}

size_t AVAnalogAudioOutput::Fill(std::span<float> samples, int64_t heardAt) {
    // New frames don't go on where discarded ones end: they wait for their fade-in.
    const bool isDiscarding = !queue_.empty() && queue_.front()->IsDiscarded();
    if (!isDiscarding) Refill(heardAt);
    ReportTime(heardAt);
    size_t filled = 0;
    while (filled < samples.size() && !queue_.empty() && queue_.front()->IsDiscarded() == isDiscarding &&
           GetFormat(*queue_.front()) == format_) {
        const std::span<const float> rest = queue_.front()->GetPCM().subspan(position_);
        const size_t count = std::min(rest.size(), samples.size() - filled);
        std::ranges::copy(rest.first(count), samples.begin() + ptrdiff_t(filled));
        filled += count;
        position_ += count;
        if (count < rest.size()) break;
        queue_.pop_front();
        position_ = 0;
        if (!isDiscarding) Refill(heardAt + ToTicks(filled) * 1'000'000 / kTicksPerSecond);
    }
    ProcessAudio(samples.first(filled));
    if (filled < samples.size()) FollowFormat();
    return filled;
}

/// Keeps enough at hand for a fade-out; of live input only the next frame that isn't late.
void AVAnalogAudioOutput::Refill(int64_t heardAt) {
    while (queue_.empty() || (!isTransferMode_ && GetQueuedTime() <= bufferTime_ / 2)) {
        TCounted<AVFrameAudio> frame = provider_->PullFrame();
        if (!frame) return;
        if (!isTransferMode_ || AVSynchronizer::IsWithinTolerance(heardAt - frame->GetHostTime(), false))
            queue_.push_back(std::move(frame));
    }
}

void AVAnalogAudioOutput::ReportTime(int64_t heardAt) {
    const TCounted<AVSynchronizer> synchronizer = GetSynchronizer();
    if (!synchronizer || queue_.empty() || queue_.front()->IsDiscarded()) return;
    const double lead = double(heardAt - AVMicroseconds()) / 1e6 * kTicksPerSecond * GetRate();
    synchronizer->NoteAudioTime(queue_.front()->GetPTS() + ToTicks(position_) - int64_t(lead));
}

void AVAnalogAudioOutput::ProcessAudio(std::span<float> samples) {
    AVAudioProcessorSet* processors = owner_.GetAudioProcessors();
    if (processors && processors->IsEnabled() && !samples.empty())
        processors->Process({samples, format_.sampleRate, format_.channels});
    const int32_t mode = GetChannelMode();
    if (format_.channels != 2 || (mode != kLeftOnBoth && mode != kRightOnBoth)) return;
    for (size_t i = 0; i + 1 < samples.size(); i += 2)
        samples[i] = samples[i + 1] = samples[i + (mode == kRightOnBoth)];
}

int64_t AVAnalogAudioOutput::ToTicks(size_t samples) const {
    return GetTicks(samples, format_);
}

int64_t AVAnalogAudioOutput::GetQueuedTime() const {
    int64_t ticks = -ToTicks(position_);
    for (const auto& frame : queue_) ticks += GetTicks(frame->GetPCM().size(), GetFormat(*frame));
    return ticks;
}

size_t AVAnalogAudioOutput::GetFadeFrames() const {
    return size_t(bufferTime_ / 2 * std::max(format_.sampleRate, 0) / kTicksPerSecond);
}

/// No more than there are in this format.
size_t AVAnalogAudioOutput::GetFadeOutFrames() const {
    size_t samples = 0;
    for (const auto& frame : queue_) {
        if (GetFormat(*frame) != format_) break;
        samples += frame->GetPCM().size();
    }
    return std::min((samples - std::min(position_, samples)) / size_t(std::max(format_.channels, 1)),
                    GetFadeFrames());
}

}  // namespace av
