#include "Lib/AV/audio/digital/AVDigitalAudioOutput.h"

#include "Lib/AV/audio/decode/CAACDecoder.h"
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

bool AVDigitalAudioOutput::IsFormat(const Format& format) const {
    const std::lock_guard lock(formatMutex_);
    return format.sampleRate == format_.sampleRate && format.decoderID == format_.decoderID;
}

void AVDigitalAudioOutput::SetFormat(const Format& format) {
    const std::scoped_lock lock(mutex_, formatMutex_);
    StopIO();
    format_ = format;
    RebuildPad();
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
    if (isForAnalog || (close && !gActiveOutput)) stream_->ReleaseDevice();
}

void AVDigitalAudioOutput::Tick() {
    const bool hasStalled = isRunning_ && AVMicroseconds() - lastIOTime_ > kStallMicroseconds << failures_;
    if (hasFailed_ || (isRunning_ && !hasStalled)) return;

    std::unique_lock lock(mutex_);
    if (hasStalled) {
        StopIO();
        ++failures_;
    }
    const OSStatus status = IsStartPending() && failures_ < kMaxFailures ? StartIO() : noErr;
    lock.unlock();
    if (status != noErr) ++failures_;
    hasFailed_ = failures_ >= kMaxFailures;
    if (hasFailed_ && status != noErr)
        errors_.ReportWarning(status == platform::kStatusAudioDeviceBusy ? AVErrorInterface::kDeviceHogged
                                                                         : status);
}

/// At rates that IEC 60958 doesn't have, the movie plays without sound.
bool AVDigitalAudioOutput::IsStartPending() const {
    const int32_t rate = GetHardwareRate();
    return isClaimed_ && isPlayWanted_ && !gActiveOutput && (rate == 32000 || rate == 44100 || rate == 48000);
}

OSStatus AVDigitalAudioOutput::StartIO() {
    hasIORun_ = false;
    if (const OSStatus status =
            stream_->Start(GetHardwareRate(), PassThroughFormatForDecoderID(format_.decoderID), *this))
        return status;
    sucker_.reset();
    lastIOTime_ = AVMicroseconds();
    gActiveOutput = this;
    isRunning_ = true;
    return noErr;
}

void AVDigitalAudioOutput::StopIO() {
    if (!isRunning_.exchange(false)) return;
    stream_->DetachClient(*this);
    gActiveOutput = nullptr;
    StartSucker();
}

void AVDigitalAudioOutput::RebuildPad() {
    sucker_.reset();
    pad_.reset();
    if (provider_ && format_.sampleRate > 0) pad_.emplace(*provider_, GetHardwareRate());
    if (!isRunning_) StartSucker();
}

void AVDigitalAudioOutput::StartSucker() {
    if (pad_ && !isStopped_) sucker_.emplace(*pad_, GetSynchronizer(), group_);
}

int32_t AVDigitalAudioOutput::GetHardwareRate() const {
    const bool isAAC = format_.decoderID == kAudioADTS || format_.decoderID == kAudioLATM;
    return format_.sampleRate * (isAAC && IsImplicitSBRRate(format_.sampleRate) ? 2 : 1);
}

void AVDigitalAudioOutput::IOCallback(std::span<int16_t> words, int64_t heardAt) {
    hasIORun_ = true;
    failures_ = 0;
    lastIOTime_ = AVMicroseconds();
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (!lock || isHeld_ || !isRunning_ || !pad_) return;
    const TCounted<AVFrameAudio> block = pad_->PullFrame();
    if (!block) return;
    std::memcpy(words.data(), block->GetData(), words.size_bytes());
    currentTime_ = block->GetPTS();
    if (const TCounted<AVSynchronizer> synchronizer = GetSynchronizer()) {
        const int64_t lead = (heardAt - AVMicroseconds()) * kTicksPerSecond / 1'000'000;
        synchronizer->NoteAudioTime(block->GetPTS() - lead, kRoughAudioTolerance);
    }
}

}  // namespace av
