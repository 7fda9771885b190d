/*
 * Takes coded frames from one pushing thread, queues them in source_, and has a second thread step
 * a processor that sends its pictures out through emitter_. The chain of processor and thread is
 * built on the first video frame, and drained, torn down and rebuilt when the processor no longer
 * suits the coding. Each reset raises generation_, which invalidates pushes and waits begun under
 * the old number. mutex_ guards the processor pointer, options and status fields, and is not held
 * during the waits for the queue or a drain.
 */
#include "Lib/AV/video/decoder/AVVideoDecoder.h"

#include "Lib/AV/core/host/AVChunks.h"
#include "Lib/AV/core/threads/AVThread.h"
#include "Lib/AV/video/AVVideoLogic.h"
#include "Lib/AV/video/decoder/AVVideoProcessorFactory.h"
#include "core/Errors.h"
#include "core/MediaTime.h"

#include <utility>

namespace av {
namespace {

// 67,108,864 bytes. Above this the queue no longer fills by duration: the next push waits until it
// is empty.
constexpr int64_t kMaxQueuedBytes = 64 << 20;
constexpr int64_t kQueueEntriesPerSecond = 64;
constexpr std::chrono::milliseconds kRecheckInterval(10);

int64_t GetQueueDuration(const AVPipelineConfig& config) {
    return config.exportClient ? kTicksPerSecond / 2 : 9 * kTicksPerSecond;
}

// Entries for the whole duration at 64 a second: 9 seconds of playback give 576, the half second
// of an export about 32. The product is formed before the division so that the half second isn't
// lost to rounding.
size_t GetQueueCapacity(const AVPipelineConfig& config) {
    if (config.flags & kPlayerSinglePicture) return 1;
    return size_t(GetQueueDuration(config) * kQueueEntriesPerSecond / kTicksPerSecond);
}

AVVideoSettings GetInitialSettings(const AVPipelineConfig& config) {
    if (config.flags & kPlayerSinglePicture) return {kDeinterlaceByBlend, kDeinterlaceByBlend};
    return config.owner ? config.owner->GetPublicInterface().GetPrefsInterface().GetVideoSettings()
                        : AVVideoSettings();
}

}  // namespace

// Compares coded order times, not presentation times, so a B picture shown earlier than its
// reference still counts as newer. An equal time replaces the entry.
bool AVVideoBlanker::NoteFrame(const AVFrameVideo& frame) {
    const std::lock_guard lock(mutex_);
    if (latest_ && frame.GetCTS() < latest_->cts) return false;
    latest_ = {frame.GetPTS(), frame.GetCTS(), frame.GetDuration(), frame.GetType()};
    return true;
}

std::optional<AVVideoBlanker::Timing> AVVideoBlanker::GetLatest() const {
    const std::lock_guard lock(mutex_);
    return latest_;
}

// The initializers rely on the order of the members: source_ takes dropper_ and timer_, and
// emitter_ takes source_, so those must be declared first. They use dropper_, as the parameter has
// been moved from.
AVVideoDecoder::AVVideoDecoder(const AVPipelineConfig& config, AVImageBufferPool& pool,
                               AVFrameConsumer& consumer, TCounted<AVFrameDropper> dropper)
    : config_(config),
      pool_(pool),
      consumer_(consumer),
      dropper_(std::move(dropper)),
      pacingRate_(config.exportClient ? config.exportClient->GetPacingRate().value_or(0) : 0),
      source_(GetQueueDuration(config), GetQueueCapacity(config), dropper_, timer_, consumer),
      emitter_(pool, consumer, *dropper_, source_, timer_),
      options_{.settings = GetInitialSettings(config)} {}

AVVideoDecoder::~AVVideoDecoder() {
    // Comes first so that the decoder's thread can't be stuck in a delivery to the consumer while
    // TearDownChain ends it.
    emitter_.SetOutputEnabled(false);
    TearDownChain();
}

// The pushing thread

void AVVideoDecoder::PushFrame(const TCounted<AVFrame>& frame) {
    // Read once, before anything that can wait. If Reset runs later in this call, Enqueue sees
    // another number and drops the frame.
    const int32_t generation = generation_;
    if (isAborting_) return;
    if (frame->IsMarker()) {
        // Without a thread nobody would read the queue, so the marker goes straight to the
        // emitter.
        if (thread_)
            Enqueue(frame, generation);
        else
            emitter_.EmitEndMarker();
        return;
    }
    const auto video = FrameCast<AVFrameVideo>(frame);
    if (!video) return;
    NoteFrame(*video);
    if (!EnsureProcessor(video->GetCodingInfo())) return;

    // Marks the frame with the generation of this push; Pace compares it with the current one to
    // notice a reset.
    video->SetDecodeIndex(generation);
    if (config_.owner && !video->IsPassedOver()) video->SetSeekRole(config_.owner->FindSeekRole(*video));
    // A seek may end meanwhile. Then the decoder waits for the clock, which may wait for audio that comes
    // behind this frame.
    while (QueuesOneFrame() && !source_.WaitUntilEmpty(kRecheckInterval)) {
    }
    // Only a frame that really entered the queue is paced.
    if (Enqueue(frame, generation) && pacingRate_ > 0 && !IsFreeRun()) Pace(*video);
}

// Takes mutex_ through IsFreeRun, so it must not be called with that lock held.
bool AVVideoDecoder::QueuesOneFrame() const {
    return isHeld_ || isReverse_ || IsFreeRun() || pacingRate_ > 0 ||
           source_.GetQueuedBytes() > kMaxQueuedBytes;
}

/// Under the source's lock an abort comes before the test or finds the push waiting, never between the two.
bool AVVideoDecoder::Enqueue(const TCounted<AVFrame>& frame, int32_t generation) {
    const StAVFrameSourceLock lock(source_);
    return !isAborting_ && generation == generation_ && source_.Push(frame, !config_.exportClient);
}

void AVVideoDecoder::NoteFrame(const AVFrameVideo& frame) {
    blanker_.NoteFrame(frame);
    const StateLock lock(mutex_);
    hasReceivedFrames_ = true;
    if (frame.GetPictureType() == kPictureI) lastGOPMask_ = std::exchange(gopMask_, 0);
    gopMask_ |= 1 << frame.GetPictureType();
}

bool AVVideoDecoder::EnsureProcessor(const AVCodingInfo& coding) {
    using Factory = AVVideoProcessorFactory;
    StateLock lock(mutex_);
    // Stores the new coding and compares the old one with it in one step.
    const bool isSameCoding = std::exchange(coding_, coding) == coding;
    // Released here because draining waits for the decoder's thread and TearDownChain locks the
    // same mutex, which isn't recursive. processor_ may be read without it, since only this thread
    // changes it.
    lock.unlock();
    if (processor_ && (isSameCoding ? Factory::IsStillPreferred(*processor_, coding)
                                    : Factory::CanHandle(*processor_, coding)))
        return true;
    // The order matters: pictures can only drain while the old thread runs, and the old chain must
    // be gone before source_ gets another processor.
    DrainChain();
    TearDownChain();
    BuildChain(coding);
    return processor_ != nullptr;
}

void AVVideoDecoder::BuildChain(const AVCodingInfo& coding) {
    AVErrorInterface* errors =
        config_.owner ? &config_.owner->GetPublicInterface().GetErrorInterface() : nullptr;
    const TCounted<AVVideoProcessor> processor = AVVideoProcessorFactory::CreateProcessor(errors, coding);
    // Leaves processor_ null and no thread running, so the next video frame tries again.
    if (!processor) return;
    processor->Setup(source_, emitter_, config_.exportClient != nullptr);
    source_.SetVideoProcessor(processor);
    {
        const StateLock lock(mutex_);
        processor_ = processor;
        PassOptions();
    }
    // Must be set before the thread starts, or its loop would end at once.
    isRunning_ = true;
    // The thread borrows the processor by reference. That holds because processor_ keeps it alive
    // until TearDownChain has ended the thread.
    thread_ =
        std::make_unique<AVThread>("video decoder", config_.threadGroup, [this, &decoding = *processor] {
            while (isRunning_) {
                CatchAndReport("video decoder", [&] { decoding.DecodeStep(); });
                // Caught separately, so that an exception in the decode step doesn't keep this
                // from running.
                CatchAndReport("video decoder", [&] { source_.ResumeAfterSkip(); });
            }
        });
    if (config_.exportClient)
        thread_->SetPriority(AVPThreadPriority(AVPThreadPriority::kLowest, AVPThreadPriority::kTimeSharing));
    thread_->Start();
}

/// Where the coding changes, the pictures before it are shown to the last. A seek ends the wait for them.
void AVVideoDecoder::DrainChain() {
    if (!thread_) return;
    const int32_t generation = generation_;
    // Must precede the marker. Otherwise the emitter could meet it first and pass it to the
    // consumer as a real end of stream.
    emitter_.BeginDrain();
    const auto end = AVFrameFactory::CreateFrame(kFrameMarker);
    // A refused marker leaves the drain flag set; TearDownChain clears it through CancelDrain.
    if (!Enqueue(end, generation)) return;
    while (!emitter_.AwaitDrain(kRecheckInterval) && !isAborting_ && generation == generation_) continue;
}

void AVVideoDecoder::TearDownChain() {
    if (!thread_) return;
    {
        // Cancels waits for a picture buffer while the thread is being ended; a thread waiting in
        // the pool could not leave its loop.
        const StAVImageBufferPoolCancel cancel(pool_);
        // Cleared before the abort, so that a reader woken by it finds the loop condition false.
        isRunning_ = false;
        source_.Abort();
        thread_ = nullptr;
    }
    emitter_.CancelDrain();
    dropper_->SetFineTuneDelegate(nullptr);
    source_.SetVideoProcessor(nullptr);
    TCounted<AVVideoProcessor> old;  // closes its decoder outside the lock
    // Taken after old is declared, so it is released before old is destroyed.
    const StateLock lock(mutex_);
    processor_.swap(old);
}

bool AVVideoDecoder::IsFreeRun() const {
    const StateLock lock(mutex_);
    return logic_ && logic_->IsFreeRun();
}

// Waits as long as the picture should take at the given rate: 1920 by 1080 is 2,073,600 pixels,
// which at 100 pixels per microsecond gives 20,736 microseconds. The caller has checked that the
// rate isn't 0.
void AVVideoDecoder::Pace(const AVFrameVideo& frame) {
    constexpr int64_t kPixelsOfUnknownSize = 1'024'000;
    const AVVideoGeometry geometry = frame.GetGeometry();
    const int64_t pixels =
        geometry.IsValid() ? int64_t(geometry.width) * geometry.height : kPixelsOfUnknownSize;
    StateLock lock(mutex_);
    paceEnded_.wait_for(lock, std::chrono::microseconds(pixels / pacingRate_),
                        [&] { return isAborting_ || frame.GetDecodeIndex() != generation_; });
}

// Control

void AVVideoDecoder::SetAborting(bool isAborting) {
    isAborting_ = isAborting;
    if (!isAborting) return;
    {
        const StAVFrameSourceLock lock(source_);
        source_.Abort();
    }
    // The flag was set without this lock. Taking it before the notification means Pace either sees
    // the flag in its test or is already waiting and gets woken.
    const StateLock lock(mutex_);
    paceEnded_.notify_all();
}

int32_t AVVideoDecoder::Reset() {
    // Raised before the queue is emptied, so that a push under the old number can't refill it
    // afterwards.
    const int32_t generation = ++generation_;
    const StAVImageBufferPoolCancel cancel(pool_);
    source_.Abort();
    dropper_->Reset();
    timer_.Stop();
    const StateLock lock(mutex_);
    paceEnded_.notify_all();
    hasReceivedFrames_ = false;
    lastGOPMask_ = gopMask_ = 0;
    return generation;
}

// The caller holds mutex_. Performance control needs both the user's switch and the consent of the
// logic, if there is one.
void AVVideoDecoder::PassOptions() {
    options_.controlsPerformance = controlsPerformance_ && (!logic_ || logic_->AllowsPerformanceControl());
    options_.isReverse = isReverse_;
    if (processor_) processor_->SetOptions(options_);
}

void AVVideoDecoder::SetVideoLogic(TCounted<AVVideoLogic> logic) {
    const StateLock lock(mutex_);
    // The old logic ends up in the parameter and is released after the lock.
    logic_.swap(logic);
    PassOptions();
}

void AVVideoDecoder::SetPlayMode(int32_t mode) {
    const StateLock lock(mutex_);
    isReverse_ = mode == kReverse;
    PassOptions();
}

bool AVVideoDecoder::SetDisplayRect(const platform::Rect& rect) {
    const StateLock lock(mutex_);
    options_.displayWidth = int32_t(rect.width);
    options_.displayHeight = int32_t(rect.height);
    // Asked before and after the new size is passed on, so the answer is true only when the need
    // arises with this call.
    const bool neededFullQuality = processor_ && processor_->IsFullQualityNeeded();
    PassOptions();
    return processor_ && processor_->IsFullQualityNeeded() && !neededFullQuality;
}

void AVVideoDecoder::SetPerformanceControl(bool isEnabled) {
    const StateLock lock(mutex_);
    controlsPerformance_ = isEnabled;
    PassOptions();
}

AVVideoSettings AVVideoDecoder::GetVideoSettings() const {
    const StateLock lock(mutex_);
    // Without a processor the defaults are answered, even though options_ keeps the settings for
    // the next one.
    return processor_ ? options_.settings : AVVideoSettings();
}

void AVVideoDecoder::SetVideoSettings(const AVVideoSettings& settings) {
    const StateLock lock(mutex_);
    options_.settings = settings;
    PassOptions();
}

void AVVideoDecoder::SetOverscanSettings(const MDOverscanSettings& settings) {
    const StateLock lock(mutex_);
    options_.overscan = settings;
    PassOptions();
}

void AVVideoDecoder::GetStatus(AVPlayerStatus& status) const {
    const StateLock lock(mutex_);
    // Cleared first, so no values of an earlier processor remain when there is none now.
    status.videoFormat = status.width = status.height = status.aspectCode = 0;
    status.backEndID = 0;
    status.lastGOPMask = lastGOPMask_;
    status.hasFieldPictures = coding_.hasFieldPictures;
    if (processor_)
        processor_->GetStatus(status);
    else if (!hasReceivedFrames_)
        status.videoPresent = true;  // nothing speaks against it yet
}

bool AVVideoDecoder::IsWaitingForInput() const {
    return !isRunning_ || source_.IsReaderWaiting();
}

}  // namespace av
