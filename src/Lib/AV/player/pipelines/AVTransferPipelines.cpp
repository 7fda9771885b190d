/*
 * Ties the threads that empty the host's buffers to the video and audio displays. Video starts its
 * thread once the logic is set and ends it before the base pipeline stops. Audio turns each buffer
 * of samples into a PCM frame, returns the buffer and then pushes the frame.
 */
#include "Lib/AV/player/pipelines/AVTransferPipelines.h"

namespace av {

AVVideoPipelineWithYUV::AVVideoPipelineWithYUV(const AVPipelineConfig& config, AVTransferTarget& target)
    : AVVideoPipeline(config),
      freeQueue_(target.GetFreeQueue(AVTransferTarget::kVideo)),
      thread_(config, target, *display_) {}

void AVVideoPipelineWithYUV::SetVideoLogic(TCounted<AVVideoLogic> logic) {
    AVVideoPipeline::SetVideoLogic(std::move(logic));
    // Comes last, since a buffer that is already filled can reach the display at once.
    thread_.Start();
}

void AVVideoPipelineWithYUV::Stop() {
    if (!display_) return;
    // The thread uses the display by reference, so it has to end before the base class stops.
    // Stopping the display is repeated until a picture being pushed gets through.
    thread_.Stop([this] { display_->Stop(); });
    AVVideoPipeline::Stop();
}

void AVVideoPipelineWithYUV::GetStatus(AVPlayerStatus& status) const {
    AVVideoPipeline::GetStatus(status);
    // Runs after the base class, so the thread's values for size, format and rate win.
    thread_.GetStatus(status);
}

void AVVideoPipelineWithYUV::SetVideoSettings(const AVVideoSettings& settings) {
    thread_.SetVideoSettings(settings);
    AVVideoPipeline::SetVideoSettings(settings);
}

AVAudioBufferQueueThread::~AVAudioBufferQueueThread() {
    // The thread calls the virtual Take, so it must be joined before this part of the object is
    // gone.
    Stop([this] { display_.Reset(); });
}

void AVAudioBufferQueueThread::Take(AVAudioTransferBuffer& buffer) {
    // All channels together: 1024 samples in 2 channels make 2048 values.
    const std::span samples(buffer.samples, size_t(buffer.samplesPerChannel) * size_t(buffer.channels));
    display_.DeliverChunk({.samples = samples.data(),
                           .byteCount = int32_t(samples.size_bytes()),
                           .channels = buffer.channels,
                           .sampleRate = buffer.sampleRate,
                           .duration = buffer.duration,
                           .samplesPerChannel = buffer.samplesPerChannel,
                           .tag = buffer.tag,
                           .time = buffer.time});
    if (!IsPlaying()) return;

    const auto frame = MakeCounted<AVFrameAudio>(kFramePCM);
    frame->SetTimes(buffer.time, buffer.time, buffer.duration);
    frame->SetFormat({.frameDuration = buffer.duration,
                      .outputChannels = buffer.channels,
                      .sourceChannels = buffer.channels,
                      .sampleRate = buffer.sampleRate,
                      .bitRate = buffer.bitRate,
                      .samplesPerFrame = buffer.samplesPerChannel,
                      .codec = kAudioCodecS302M});
    frame->SetPCMFromInt16(samples);
    frame->SetHostTime(buffer.hostTime);
    frame->SetFlags(AVFrame::kHasPCM | AVFrame::kHasHostTime);
    // The buffer may be refilled from here on, so everything is read from it beforehand. Returning
    // it before the push keeps a wait for room in the display from holding it.
    GiveBack();
    display_.PushFrame(frame);
}

}  // namespace av
