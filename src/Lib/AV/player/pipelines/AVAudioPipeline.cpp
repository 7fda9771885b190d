/*
 * Chooses an audio device, opens an output for it and swaps outputs while the movie runs. In the
 * subclass with a decoder, PushFrame hands frames to a decoder that matches the output and works
 * into the display, while the logic is told which output is current. An output is there at all
 * times, if only the null one. One mutex guards the output and the device, a second one the
 * decoder, so other threads work on counted copies. SetLogic comes before Start, and Close before
 * destruction.
 */
#include "Lib/AV/player/pipelines/AVAudioPipeline.h"

#include "Lib/AV/audio/decode/AVAnalogAudioDecoder.h"
#include "Lib/AV/audio/digital/AVDigitalAudioDecoder.h"
#include "Lib/AV/audio/digital/AVDigitalAudioOutput.h"
#include "Lib/AV/audio/output/AVAnalogAudioOutput.h"
#include "Lib/AV/audio/output/AVNullAudioOutput.h"
#include "core/Errors.h"
#include "core/MediaTime.h"

namespace av {

AVAudioPipeline::AVAudioPipeline(const AVPipelineConfig& config)
    : config_(config),
      display_(MakeCounted<AVAudioDisplay>(config)),
      output_(MakeCounted<AVNullAudioOutput>(config.threadGroup)) {
    display_->SetSynchronizer(config.synchronizer);
}

void AVAudioPipeline::Start() {
    const AVAudioDevice device = ChooseDevice();
    // Digital is only a wish here: MakeOutput still falls back to analog when the device has no
    // stream or the flags forbid it.
    OpenOutput(device, device.IsDigitalCapable());
}

void AVAudioPipeline::SetLogic(TCounted<AVAudioLogic> logic) {
    logic_ = std::move(logic);
    logic_->SetClock(config_.clock);
    logic_->SetSynchronizer(config_.synchronizer);
    logic_->SetOutput(GetOutput());
    display_->SetLogic(logic_);
}

// CloseOutput stops the output but leaves it in place, so it is still there to be shut down.
void AVAudioPipeline::Close() {
    CloseOutput();
    GetOutput()->Shutdown();
}

// With kPlayerAnalogOnly, a preferred device that is digital capable is turned down even if it is
// available, and ChooseAudioDevice picks another.
AVAudioDevice AVAudioPipeline::ChooseDevice() const {
    AVAudioDevice device;
    if (IsSilent()) return device;
    config_.owner->GetPublicInterface().GetPrefsInterface().GetSelectedAudioDevice(device);
    const bool isAnalogOnly = config_.flags & kPlayerAnalogOnly;
    const bool willDo = device.IsAvailable() && !(isAnalogOnly && device.IsDigitalCapable());
    return willDo ? device : ChooseAudioDevice(isAnalogOnly);
}

void AVAudioPipeline::OpenOutput(const AVAudioDevice& device, bool isDigital) {
    CloseOutput();
    if (CatchStatus("audio output", [&] { InstallOutput(MakeOutput(device, isDigital)); }) != noErr) {
        // InstallOutput swaps the output in before starting it, so a failure may leave a half
        // prepared one behind. Closing again takes it from the logic and drops a decoder made for
        // it before the null output follows.
        CloseOutput();
        InstallOutput(MakeCounted<AVNullAudioOutput>(config_.threadGroup));
    }
    std::lock_guard lock(mutex_);
    // Records the device that was asked for, even when the null output had to take its place.
    device_ = device;
}

// The checks go from silence to digital to analog. For example, a digital request for a device
// with a stream still gets an analog output if the owner has a transfer target.
TCounted<AVAudioOutput> AVAudioPipeline::MakeOutput(const AVAudioDevice& device, bool isDigital) const {
    if (IsSilent() || !device.IsPresent() || IsAudioOutputSuppressed() ||
        config_.owner->IsAudioSuppressed()) {
        return MakeCounted<AVNullAudioOutput>(config_.threadGroup);
    }
    if (isDigital && device.FindStream() && !(config_.flags & kPlayerAnalogOnly) &&
        !config_.owner->HasTransferTarget()) {
        return MakeCounted<AVDigitalAudioOutput>(config_, device);
    }
    return MakeCounted<AVAnalogAudioOutput>(config_, device);
}

// The logic loses the output before it is stopped, so it can't go on driving it. The subclass hook
// comes last and gets an output that has already stopped.
void AVAudioPipeline::CloseOutput() {
    const TCounted<AVAudioOutput> output = GetOutput();
    logic_->SetOutput(nullptr);
    logic_->Flush();
    output->Stop();
    OnOutputClosing(*output);
}

// The old output is shut down before the new one claims the device. Its rate, volume and channel
// mode are read afterwards, so they must outlast Shutdown.
void AVAudioPipeline::InstallOutput(TCounted<AVAudioOutput> output) {
    const TCounted<AVAudioOutput> old = GetOutput();
    old->Shutdown();
    {
        std::lock_guard lock(mutex_);
        retired_.push_back(std::exchange(output_, output));
    }
    output->SetRateIfChanged(old->GetRate());
    output->SetVolume(old->GetVolume());
    output->SetChannelMode(old->GetChannelMode());
    output->SetSynchronizer(config_.synchronizer);
    // A muted player opens its output without claiming the device, just as SetMuted would have
    // left it.
    output->ClaimDevice(!isMuted_);
    output->Play();
    logic_->SetOutput(output);
    OnOutputOpened(*output);
}

TCounted<AVAudioOutput> AVAudioPipeline::GetOutput() const {
    std::lock_guard lock(mutex_);
    return output_;
}

AVAudioDevice AVAudioPipeline::GetDevice() const {
    std::lock_guard lock(mutex_);
    return device_;
}

void AVAudioPipeline::SetMuted(bool muted) {
    // The exchange lets only a real change through: muting twice gives the device up once.
    if (isMuted_.exchange(muted) != muted) GetOutput()->ClaimDevice(!muted);
}

void AVAudioPipeline::ResetDecoding() {
    const StAVAudioDisplaySuspend suspend(display_);
    display_->Reset();  // frees a decoder that waits for room
    ResetDecoder();
    // Clears what the decoder put into the display between the first reset and the end of its
    // flush.
    display_->Reset();
}

// With a decoder

std::shared_ptr<AVAudioDecoder> AVAudioPipelineWithDecoder::GetDecoder() const {
    std::lock_guard lock(decoderMutex_);
    return decoder_;
}

void AVAudioPipelineWithDecoder::OnOutputOpened(AVAudioOutput& output) {
    std::lock_guard lock(decoderMutex_);
    if (output.IsPassThrough()) {
        decoder_ = std::make_shared<AVDigitalAudioDecoder>(display_, config_.threadGroup);
    } else {
        decoder_ = std::make_shared<AVAnalogAudioDecoder>(display_);
        // The output gets a plain pointer to the decoder, which OnOutputClosing has to take back
        // before it drops the decoder.
        output.SetLatencySource(decoder_.get());
    }
}

void AVAudioPipelineWithDecoder::OnOutputClosing(AVAudioOutput& output) {
    output.SetLatencySource(nullptr);
    std::lock_guard lock(decoderMutex_);
    // Someone may still hold the decoder through GetDecoder, so dropping our pointer alone need
    // not end its work.
    if (decoder_) decoder_->Shutdown();
    decoder_.reset();
}

// Compares each audio frame with the one before. From 10 s back to 6 s is a gap of 4 s and returns
// true; an overlap of 1 s returns false. The frame is decoded either way, and the caller decides
// what the jump means.
bool AVAudioPipelineWithDecoder::PushFrame(const TCounted<AVFrame>& frame) {
    if (!frame->IsAudio()) return false;
    // Where recordings are joined, their audio overlaps a little.
    const bool hasTimeGoneBack = lastPTS_.exchange(frame->GetPTS()) - frame->GetPTS() > 3 * kTicksPerSecond;
    // The time is counted even if no decoder takes the frame.
    config_.synchronizer->AddBufferedTime(kKindAudio, frame->GetDuration());
    const auto decoder = GetDecoder();
    if (decoder && config_.synchronizer->HasAudio()) decoder->DecodeFrame(frame);
    return hasTimeGoneBack;
}

void AVAudioPipelineWithDecoder::SetInputBlocked(bool blocked) {
    if (const auto decoder = GetDecoder()) decoder->SetDiscarding(blocked);
}

void AVAudioPipelineWithDecoder::ResetDecoder() {
    if (const auto decoder = GetDecoder()) decoder->Flush();
    // With 0 as the last time, the next frame can't seem to go back unless its own time is far
    // below zero.
    lastPTS_ = 0;
}

}  // namespace av
