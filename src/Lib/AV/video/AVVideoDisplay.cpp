/*
 * Frames enter through PushFrame on the delivering thread, which filters and queues them, and
 * leave through PresentNext on the display's own thread, which splits, times and draws them. Flush
 * makes whatever is between the two obsolete by raising generation_. A Turn carries the number
 * that held when its frame left the queue, and MakePictures and Draw compare it again before they
 * touch the weaver or the screen. None of the three mutexes is held while a frame waits for its
 * time, so control calls can come in then.
 */
#include "Lib/AV/video/AVVideoDisplay.h"

#include "Lib/AV/runtime/AVTime.h"
#include "Lib/AV/video/AVWeave.h"
#include "core/Errors.h"
#include "core/MediaTime.h"

#include <utility>

namespace av {
namespace {

constexpr size_t kMaxQueuedFrames = 512;
constexpr double kMaxFieldRate = 65;
constexpr auto kMaxStepWait = std::chrono::milliseconds(200);

}  // namespace

AVVideoDisplay::AVVideoDisplay(const AVPipelineConfig& config, std::function<int32_t()> getDecodeGeneration)
    : config_(config),
      getDecodeGeneration_(std::move(getDecodeGeneration)),
      isExporting_(config.exportClient != nullptr),
      isTransferring_(config.owner && config.owner->HasTransferTarget()),
      takesOneFrame_(config.owner && config.owner->GetTransferMode() & AVPlayerOwner::kTransferLowLatency),
      queue_(kTicksPerSecond, kMaxQueuedFrames),
      weave_(std::make_unique<AVWeave>(isExporting_)),
      thread_("video display", config.threadGroup, [this] { Run(); }) {
    if (!isExporting_) thread_.SetPriority(AVRealTimePriority());
    // Started last, with thread_ as the last member, because Run uses the queue, the weaver and
    // the mutexes from its first turn.
    thread_.Start();
}

AVVideoDisplay::~AVVideoDisplay() {
    const StAVImageBufferPoolCancel cancel(weave_->GetPool());
    // Set before the flush, so that Run finds it when the flush ends a wait and control comes back
    // to its loop; Join depends on that.
    isEnding_ = true;
    Flush();
    thread_.Join();
}

// Admission

void AVVideoDisplay::PushFrame(const TCounted<AVFrame>& frame) {
    // Markers skip the tests below, even after a stop. On the display's thread, a queue entry that
    // isn't a video frame leads to EndOfStream.
    if (frame->IsMarker()) {
        queue_.Push(frame, true);
        return;
    }
    // In low-latency transfer a new frame is dropped while the queue still holds one, so that
    // delay can't build up there.
    if (takesOneFrame_ && HasQueuedFrames()) return;
    const auto video = FrameCast<AVFrameVideo>(frame);
    if (isStopping_ || isResetting_ || !video || !video->GetImageBuffer() || IsStale(*video)) return;

    // Noted ahead of the next two exits, so that a key picture that isn't shown itself still opens
    // the way for those after it.
    const bool hasStarted = NoteKeyPicture(*video);
    if (video->IsPassedOver()) return;
    // A primer is never queued. It only becomes the weaver's previous picture, and only once a key
    // picture has come.
    if (video->GetSeekRole() == AVSeekRole::Primer) {
        if (hasStarted) PrimeWeave(video);
        return;
    }
    // The logic is asked even before the first key picture, so it sees such frames too, but its
    // yes can't replace the missing start.
    if (const auto logic = GetLogic(); (logic && !logic->AcceptFrame(*video, hasStarted)) || !hasStarted)
        return;
    AVImageBuffer& buffer = *video->GetImageBuffer();
    // Exceeding either limit is enough: 1280 by 720 is high definition, 720 by 576 is not.
    // VideoSettingsChanged chooses between largeKind and smallKind by this.
    isHighDefinition_ = buffer.GetPictureInfo().width > 720 || buffer.GetPictureInfo().height > 576;
    buffer.SetHeld();
    queue_.Push(frame, true);
}

void AVVideoDisplay::PrimeWeave(const TCounted<AVFrameVideo>& frame) {
    const StateLock lock(stateMutex_);
    // Tested under the state lock, which Flush takes too: a primer that arrives after a stop can't
    // put back the picture that the flush has cleared.
    if (!isStopping_ && !IsStale(*frame) && frame->UsesWeave()) weave_->SetPreviousPicture(frame);
}

// A P picture will do, for streams that refresh without I pictures; but when weaving has just been switched
// on, ten of them wait for a clean start.
bool AVVideoDisplay::NoteKeyPicture(const AVFrameVideo& frame) {
    const StateLock lock(stateMutex_);
    if (hasStarted_) return true;
    const int32_t type = frame.GetImageBuffer()->GetTiming().codingType;
    // The count begins at 100, so at first any P picture will do. Once UpdateWeaveInhibit has
    // zeroed it, ten P pictures find 0 to 9 and are refused, and the eleventh finds 10 and passes.
    // With any inhibit bit set, the count is neither tested nor advanced.
    return hasStarted_ =
               type == kMDIntra || (type == kMDPredicted && (weaveInhibit_ != 0 || predictedPictures_++ > 9));
}

// Control

void AVVideoDisplay::Flush() {
    const StateLock lock(stateMutex_);
    queue_.Abort();
    if (logic_) logic_->Reset();
    const StAVImageBufferPoolCancel cancel(weave_->GetPool());
    weave_->ClearPreviousPicture();
    hasStarted_ = false;

    // Taking the draw mutex waits out a Draw in progress. One that comes later finds the raised
    // generation and returns false, so no older frame can follow.
    const std::lock_guard drawLock(drawMutex_);
    ++generation_;
    isAborted_ = false;
    SetCurrentPicture(nullptr);
    const std::lock_guard pictureLock(pictureMutex_);
    lastPresented_.cts = -1;
}

void AVVideoDisplay::Stop() {
    // Set before the flush, so that frames arriving during it are already refused.
    isStopping_ = true;
    Flush();
}

void AVVideoDisplay::SetVideoLogic(TCounted<AVVideoLogic> logic) {
    const StateLock lock(stateMutex_);
    // Brings the display's thread back if it is waiting in the old logic. Its Turn keeps that
    // logic alive until then.
    if (logic_) logic_->Reset();
    logic_.swap(logic);
}

TCounted<AVVideoLogic> AVVideoDisplay::GetLogic() const {
    const StateLock lock(stateMutex_);
    return logic_;
}

void AVVideoDisplay::SetDecodedVideoClient(std::shared_ptr<AVChunkClient> client) {
    const StateLock lock(stateMutex_);
    client_.swap(client);
}

void AVVideoDisplay::SendDecodedVideoChunk(const AVDecodedVideoChunk& chunk) {
    StateLock lock(stateMutex_);
    const std::shared_ptr<AVChunkClient> client = client_;
    // The client is called without this lock, so that a slow one doesn't hold up a flush. The copy
    // keeps it alive if it is replaced meanwhile.
    lock.unlock();
    if (client) client->ReceiveChunk(chunk);
}

void AVVideoDisplay::VideoSettingsChanged(const AVVideoSettings& settings) {
    const bool weaves = (isHighDefinition_ ? settings.largeKind : settings.smallKind) == kDeinterlaceByWeave;
    if (weaves && weaveInhibit_ & kInhibitBySettings) UpdateWeaveInhibit(0, kInhibitBySettings);
    // Frames carry the settings that they were decoded with; this is for those that are already on their way.
    if (!weaves && isWeaving_) UpdateWeaveInhibit(kInhibitBySettings, 0);
}

void AVVideoDisplay::UpdateWeaveInhibit(int32_t set, int32_t clear) {
    const StateLock lock(stateMutex_);
    // Each reason has its own bit, and weaving needs all of them clear. Under a hold (8), setting
    // 1 gives 9; ending the hold leaves 1, and weaving stays off.
    const int32_t inhibit = (weaveInhibit_ | set) & ~clear;
    // Only a real change starts the count of P pictures again; repeating a setting doesn't delay
    // the next start.
    if (weaveInhibit_.exchange(inhibit) != inhibit) predictedPictures_ = 0;
}

void AVVideoDisplay::SetHold(bool isHeld) {
    isHeld_ = isHeld;
    UpdateWeaveInhibit(isHeld ? kInhibitByHold : 0, isHeld ? 0 : kInhibitByHold);
    if (const auto logic = GetLogic()) logic->SetHold(isHeld);
}

void AVVideoDisplay::SuppressFor(int64_t microseconds) {
    // Fetched ahead of the draw mutex, because GetLogic takes the state mutex, which comes first
    // in the lock order.
    const auto logic = GetLogic();
    const std::lock_guard drawLock(drawMutex_);
    // Nobody has to end this: IsSuppressed compares the time with the deadline. A later call
    // replaces it, even with an earlier one.
    suppressedUntil_ = AVMicroseconds() + microseconds;
    SetCurrentPicture(nullptr);
    if (logic) logic->SetSuppressed(true);
}

bool AVVideoDisplay::IsSuppressed() const {
    return AVMicroseconds() <= suppressedUntil_;
}

void AVVideoDisplay::ClearOutput() {
    if (const auto logic = GetLogic()) logic->ClearOutput();
}

void AVVideoDisplay::ResumePresentation() {
    const StateLock lock(stateMutex_);
    if (const auto picture = GetCurrentPicture(); picture && logic_) logic_->SyncClockToFrame(*picture);
}

bool AVVideoDisplay::WaitForPresentingPicture(bool isEnabled) {
    if (!isEnabled) return false;
    const auto logic = GetLogic();
    std::unique_lock lock(pictureMutex_);
    // A frame that is already waiting satisfies the test at once. The picture mutex stays held
    // during the call, so the display's thread can't clear awaitedPTS_ and go on to another frame
    // in between.
    if (waitBegun_.wait_for(lock, kMaxStepWait, [&] { return awaitedPTS_.has_value(); }) && logic)
        logic->InvalidateClock();
    return true;
}

void AVVideoDisplay::RedrawCurrentPicture() {
    const auto logic = GetLogic();
    const std::lock_guard drawLock(drawMutex_);
    if (const auto picture = GetCurrentPicture(); picture && logic) logic->DrawFrame(picture, true);
}

// Queries

AVVideoDisplay::Times AVVideoDisplay::GetLastPresentedTimes() const {
    const std::lock_guard lock(pictureMutex_);
    return lastPresented_;
}

int64_t AVVideoDisplay::GetNextPictureTime() const {
    const TCounted<AVFrame> head = queue_.GetHead();
    const std::lock_guard lock(pictureMutex_);
    // The awaited picture has already left the queue, so it comes before the queue's head.
    return awaitedPTS_.value_or(head && head->IsVideo() ? head->GetPTS() : 0);
}

std::optional<AVVideoPictureStatus> AVVideoDisplay::GetCurrentPictureStatus(bool withSnapshot) const {
    const auto picture = GetCurrentPicture();
    if (!picture) return std::nullopt;
    // Capped at half the range, so that doubling it for a single field still fits 32 bits.
    const int64_t duration = std::min<int64_t>(picture->GetDuration(), INT32_MAX / 2);
    return AVVideoPictureStatus{
        .displayWidth = picture->GetDisplayWidth(),
        .displayHeight = picture->GetDisplayHeight(),
        .displayAspect = picture->GetDisplayAspect(),
        .duration = int32_t(picture->IsSingleField() ? 2 * duration : duration),
        .frameInSecond = picture->GetFrameInSecond(),
        .cts = picture->GetCTS(),
        .wantsWeave = picture->UsesWeave(),
        .snapshot = withSnapshot ? CreatePictureSnapshot(*picture) : platform::Image(),
    };
}

TCounted<AVFrameVideo> AVVideoDisplay::GetCurrentPicture() const {
    const std::lock_guard lock(pictureMutex_);
    return currentPicture_;
}

void AVVideoDisplay::SetCurrentPicture(TCounted<AVFrameVideo> picture) {
    // An export keeps no current picture, so there is no status to report and a redraw does
    // nothing.
    if (isExporting_) return;
    const std::lock_guard lock(pictureMutex_);
    currentPicture_.swap(picture);
}

// The thread

void AVVideoDisplay::Run() {
    while (!isEnding_) CatchAndReport("video display", [&] { PresentNext(); });
}

void AVVideoDisplay::PresentNext() {
    StateLock lock(stateMutex_);
    // Read before Pop, which may wait for long; a flush in that time makes the numbers differ, and
    // the frame is dropped.
    const int32_t generation = generation_;
    lock.unlock();
    const TCounted<AVFrame> next = queue_.Pop(true);
    if (!next) return;
    lock.lock();
    if (generation != generation_ || isAborted_) return;
    // Taken under one lock, so that the three belong together. A later flush resets the logic,
    // which moves the clock's generation on and has this turn refused.
    const Turn turn = {logic_, generation, logic_ ? logic_->GetClockGeneration() : 0};
    lock.unlock();

    const auto frame = FrameCast<AVFrameVideo>(next);
    if (!frame) {
        if (turn.logic) turn.logic->EndOfStream();
        return;
    }
    if (IsSuppressed() || IsStale(*frame)) return;
    FollowFrameRate(frame->GetDuration());
    if (isTransferring_ && config_.synchronizer) config_.synchronizer->ResyncToVideo(frame->GetPTS());

    for (const auto& picture : MakePictures(frame, turn)) {
        if (!WaitUntilDue(*picture, turn) || !Draw(picture, *frame, turn)) return;
        SendDecodedVideoChunk({.frame = picture});
        if (turn.logic && turn.generation == generation_) turn.logic->DidPresentFrame(*picture);
        // An inhibit that was set meanwhile ends the frame here, without its second field. A
        // seek's candidate that was woven despite the rate bit also stops at its first picture.
        if (weaveInhibit_ != 0) return;
    }
}

void AVVideoDisplay::FollowFrameRate(int64_t frameDuration) {
    if (isExporting_ || std::exchange(priorityDuration_, frameDuration) == frameDuration) return;
    // The time of one field: a frame of 40 ms gives 20.
    const double fieldMilliseconds = double(frameDuration) * 1000 / kTicksPerSecond / 2;
    thread_.SetPriority(AVRealTimePriority(fieldMilliseconds));
}

std::vector<TCounted<AVFrameVideo>> AVVideoDisplay::MakePictures(const TCounted<AVFrameVideo>& frame,
                                                                 const Turn& turn) {
    // A seek's picture may stay on screen, whatever the rate.
    const int32_t ignored = frame->GetSeekRole() == AVSeekRole::Candidate ? kInhibitByRate : 0;
    isWeaving_ = frame->UsesWeave() && (weaveInhibit_ & ~ignored) == 0;
    if (!isWeaving_) {
        // After an unwoven frame, the kept picture would no longer be the direct predecessor of
        // the next woven one.
        weave_->ClearPreviousPicture();
        return {frame};
    }
    std::vector<TCounted<AVFrameVideo>> pictures = weave_->MakeFieldPictures(frame);
    // At 30 frames a second, 60 fields stay within the limit of 65; at 50, there would be 100, so
    // only the first picture is kept.
    if (2 * frame->GetFrameRate() > kMaxFieldRate) pictures.resize(1);
    const StateLock lock(stateMutex_);
    // Checked under the state lock, so that a flush during the weaving doesn't get its cleared
    // picture put back.
    if (turn.generation == generation_) weave_->SetPreviousPicture(frame);
    return pictures;
}

bool AVVideoDisplay::WaitUntilDue(const AVFrameVideo& picture, const Turn& turn) {
    if (!turn.logic) return true;
    const auto setAwaited = [&](std::optional<int64_t> pts) {
        const std::lock_guard lock(pictureMutex_);
        awaitedPTS_ = pts;
        waitBegun_.notify_all();
    };
    setAwaited(picture.GetPTS());
    const bool isDue = turn.logic->WaitForFrameTime(picture, turn.clockGeneration);
    setAwaited(std::nullopt);
    return isDue;
}

// False when a flush has come in between. While held or suppressed, the picture counts as shown.
bool AVVideoDisplay::Draw(const TCounted<AVFrameVideo>& picture, const AVFrameVideo& source,
                          const Turn& turn) {
    const std::lock_guard drawLock(drawMutex_);
    if (turn.generation != generation_) return false;
    // SuppressFor sets its deadline and clears the screen under the same draw mutex, so no picture
    // can slip in between the two.
    if (!isHeld_ && !IsSuppressed()) {
        if (turn.logic) turn.logic->DrawFrame(picture, false);
        SetCurrentPicture(picture);
    }
    const std::lock_guard lock(pictureMutex_);
    // The times of the source frame, so that both of its fields report the same pair.
    lastPresented_ = {source.GetCTS(), source.GetPTS()};
    return true;
}

}  // namespace av
