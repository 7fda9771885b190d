/*
 * Moves blocks from a pad to the digital hardware and reports to the movie's clock what is heard.
 * Play and the grant of the device only set flags; Tick reads them and starts the hardware later.
 * While the hardware runs, IOCallback empties the pad, otherwise a sucker does, and the two must
 * not use it at once. One mutex guards the pad, the sucker and the format.
 */
#include "Lib/AV/audio/digital/AVDigitalAudioOutput.h"

#include "Lib/AV/runtime/AVTime.h"
#include "core/Errors.h"
#include "core/MediaTime.h"

#include <cstring>

namespace av {
namespace {

constexpr int64_t kStallMicroseconds = 200'000;  // doubles with every failure
constexpr int kMaxFailures = 4;

std::atomic<AVDigitalAudioOutput*> gActiveOutput = nullptr;

}  // namespace

AVDigitalAudioOutput::AVDigitalAudioOutput(const AVPipelineConfig& config, const AVAudioDevice& device)
    : errors_(config.owner->GetPublicInterface().GetErrorInterface()),
      group_(config.threadGroup),
      stream_(device.IsPresent() ? AcquireAudioHALStream(device) : nullptr) {
    if (!stream_) ThrowLException(kErrBadParameter);
    RegisterAudioHogClient(*this, device.GetDeviceID());
    AVPeriodical::Start(0.25);
}

AVDigitalAudioOutput::~AVDigitalAudioOutput() {
    AVDigitalAudioOutput::Stop();
    UnregisterAudioHogClient(*this);
}

void AVDigitalAudioOutput::Play() {
    const std::lock_guard lock(mutex_);
    isPlayWanted_ = true;
    isHeld_ = false;
}

void AVDigitalAudioOutput::Pause() {
    const std::lock_guard lock(mutex_);
    isPlayWanted_ = isHeld_ = false;
    StopIO();
}

void AVDigitalAudioOutput::Hold() {
    const std::lock_guard lock(mutex_);
    isHeld_ = true;
}

void AVDigitalAudioOutput::Stop() {
    AVPeriodical::Stop();
    const std::lock_guard lock(mutex_);
    // Set before StopIO, which would otherwise start a new sucker.
    isStopped_ = true;
    StopIO();
    sucker_.reset();
}

void AVDigitalAudioOutput::Flush() {
    const std::lock_guard lock(mutex_);
    currentTime_ = 0;
    RebuildPad();
}

void AVDigitalAudioOutput::SetProvider(AVAudioProvider* provider) {
    const std::lock_guard lock(mutex_);
    provider_ = provider;
    RebuildPad();
}

/// While it runs it follows the frames by itself. And being asked for every frame mustn't cost a burst.
bool AVDigitalAudioOutput::IsFormat(const Format& format) const {
    if (isRunning_) return true;
    const std::lock_guard lock(mutex_);
    return GetPassThroughFormat(format.decoderID, format.sampleRate) == format_;
}

void AVDigitalAudioOutput::SetFormat(const Format& format) {
    const std::lock_guard lock(mutex_);
    // While the hardware runs, format_ has to stay what the stream was started with, because
    // IOCallback compares the pad's format with it.
    if (!isRunning_) format_ = GetPassThroughFormat(format.decoderID, format.sampleRate);
}

bool AVDigitalAudioOutput::IsConsuming(bool isDeviceGivenUp) const {
    if (!isDeviceGivenUp) return !isRunning_ || hasIORun_ || hasFailed_;
    const std::lock_guard lock(mutex_);
    return sucker_ && sucker_->HasRun();
}

void AVDigitalAudioOutput::HogGranted() {
    const std::lock_guard lock(mutex_);
    isClaimed_ = true;
}

void AVDigitalAudioOutput::HogRevoked(AVAudioHogClient* holder, bool close) {
    const std::lock_guard lock(mutex_);
    isClaimed_ = false;
    StopIO();
    // Another digital output finds the hardware set up.
    const bool isForAnalog = holder && !dynamic_cast<AVDigitalAudioOutput*>(holder);
    // StopIO has cleared gActiveOutput if it was this output's. A value here means that another
    // output is running, and then closing alone doesn't release the device.
    if (isForAnalog || (close && !gActiveOutput)) stream_->ReleaseDevice();
}

void AVDigitalAudioOutput::Tick() {
    // With two failures behind it, the hardware may be quiet for 800 ms before it counts as
    // stalled.
    const bool hasStalled = isRunning_ && AVMicroseconds() - lastIOTime_ > kStallMicroseconds << failures_;
    const bool isOtherFormatDue = formatEnd_ != 0 && AVMicroseconds() >= formatEnd_;
    if (hasFailed_ || (isRunning_ && !hasStalled && !isOtherFormatDue)) return;

    std::unique_lock lock(mutex_);
    if (hasStalled) {
        StopIO();
        ++failures_;
    }
    if (isOtherFormatDue) FollowFormat();
    const OSStatus status = IsStartPending() && failures_ < kMaxFailures ? StartIO() : noErr;
    if (!isRunning_ && !sucker_) StartSucker();
    // The host is told without the lock held, so that it may call back into this output.
    lock.unlock();
    if (status != noErr) ++failures_;
    hasFailed_ = failures_ >= kMaxFailures;
    if (hasFailed_ && status != noErr)
        errors_.ReportWarning(status == platform::kStatusAudioDeviceBusy ? AVErrorInterface::kDeviceHogged
                                                                         : status);
}

/// At rates that IEC 60958 doesn't have, the movie plays without sound.
bool AVDigitalAudioOutput::IsStartPending() const {
    const int32_t rate = format_.sampleRate;
    return isClaimed_ && isPlayWanted_ && !gActiveOutput && (rate == 32000 || rate == 44100 || rate == 48000);
}

OSStatus AVDigitalAudioOutput::StartIO() {
    // Cleared before the start, because the first callback can come before Start returns here, and
    // its mark would be lost.
    hasIORun_ = false;
    if (const OSStatus status = stream_->Start(format_.sampleRate, format_.id, *this)) return status;
    // Done only after a successful start; until then the sucker goes on taking the frames.
    sucker_.reset();
    lastIOTime_ = AVMicroseconds();
    gActiveOutput = this;
    isRunning_ = true;
    return noErr;
}

void AVDigitalAudioOutput::StopIO() {
    if (DetachHardware()) StartSucker();
}

bool AVDigitalAudioOutput::DetachHardware() {
    if (!isRunning_.exchange(false)) return false;
    stream_->DetachClient(*this);
    gActiveOutput = nullptr;
    return true;
}

/// Nobody takes the frames until the hardware runs again.
void AVDigitalAudioOutput::FollowFormat() {
    formatEnd_ = 0;
    if (!isRunning_ || !pad_) return;
    const std::optional<PassThroughFormat> next = pad_->GetNextFormat();
    // The pad may have been rebuilt since the change was noted. If its format fits now, the
    // hardware runs on.
    if (!next || *next == format_) return;
    DetachHardware();
    format_ = *next;
}

void AVDigitalAudioOutput::RebuildPad() {
    sucker_.reset();
    pad_.reset();
    if (provider_) pad_.emplace(*provider_);
    if (!isRunning_) StartSucker();
}

void AVDigitalAudioOutput::StartSucker() {
    if (pad_ && !isStopped_) sucker_.emplace(*pad_, GetSynchronizer(), group_);
}

void AVDigitalAudioOutput::IOCallback(std::span<int16_t> words, int64_t heardAt) {
    // Noted before any return, so that blocks left silent by a hold or a taken lock don't count as
    // a stall.
    hasIORun_ = true;
    failures_ = 0;
    lastIOTime_ = AVMicroseconds();
    // Waiting here could deadlock: the stream's lock is held during this call, and StopIO takes
    // that lock under mutex_.
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (!lock || isHeld_ || !isRunning_ || !pad_) return;
    const std::optional<PassThroughFormat> next = pad_->GetNextFormat();
    if (!next) return;
    if (*next != format_) {
        // Only the first block left silent for the new format sets the time; later ones would push
        // the change back.
        if (formatEnd_ == 0) formatEnd_ = heardAt;
        return;
    }
    const TCounted<AVFrameAudio> block = pad_->PullFrame();
    // The payload holds kBlockWords words, so the hardware must not ask for more.
    std::memcpy(words.data(), block->GetData(), words.size_bytes());
    currentTime_ = block->GetPTS();
    if (const TCounted<AVSynchronizer> synchronizer = GetSynchronizer()) {
        // A block that is heard 10 ms from now and has a time of 5 s means that the movie is at
        // 4.99 s.
        const int64_t lead = (heardAt - AVMicroseconds()) * kTicksPerSecond / 1'000'000;
        synchronizer->NoteAudioTime(block->GetPTS() - lead, kRoughAudioTolerance);
    }
}

}  // namespace av
