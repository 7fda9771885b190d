/*
 * Answers the display's questions about a frame by asking the clock and synchronizer when it is
 * due, the dropper whether it is too late, and the output to draw it, while the player hears of
 * the events. These helpers can be exchanged from any thread, so each method copies the counted
 * pointer under the mutex and calls through the copy after unlocking. Any of them may be missing,
 * and each method has an answer for that.
 */
#include "Lib/AV/video/AVVideoLogic.h"

#include "Lib/AV/video/AVFrameDropper.h"
#include "Lib/AV/video/AVVideoOutput.h"

namespace av {

AVVideoLogic::AVVideoLogic(AVPlayerOwner* player) : player_(player) {}
AVVideoLogic::~AVVideoLogic() = default;

template <class T>
TCounted<T> AVVideoLogic::Get(const TCounted<T>& field) const {
    // The result is copied before the lock is released, so the caller has its own reference before
    // a Set can drop the field's.
    const std::lock_guard lock(mutex_);
    return field;
}

template <class T>
void AVVideoLogic::Set(TCounted<T>& field, TCounted<T> value) {
    const std::lock_guard lock(mutex_);
    // The old object leaves with the parameter, after the lock, so its destructor doesn't run
    // under the mutex.
    field.swap(value);
}

void AVVideoLogic::SetClock(TCounted<CTimeBase> clock) {
    Set(clock_, std::move(clock));
}
void AVVideoLogic::SetVideoOutput(TCounted<AVVideoOutput> output) {
    Set(output_, std::move(output));
}
void AVVideoLogic::SetSynchronizer(TCounted<AVSynchronizer> synchronizer) {
    Set(synchronizer_, std::move(synchronizer));
}
void AVVideoLogic::SetDropper(TCounted<AVFrameDropper> dropper) {
    Set(dropper_, std::move(dropper));
}
TCounted<CTimeBase> AVVideoLogic::GetClock() const {
    return Get(clock_);
}
TCounted<AVVideoOutput> AVVideoLogic::GetOutput() const {
    return Get(output_);
}
TCounted<AVSynchronizer> AVVideoLogic::GetSynchronizer() const {
    return Get(synchronizer_);
}
TCounted<AVFrameDropper> AVVideoLogic::GetDropper() const {
    return Get(dropper_);
}

void AVVideoLogic::InvalidateClock() {
    if (const auto clock = GetClock()) clock->Invalidate();
}

bool AVVideoLogic::IsRunning() const {
    const auto clock = GetClock();
    // A transfer counts as running even when the clock stands still or there is none.
    return (player_ && player_->HasTransferTarget()) || (clock && clock->IsRunning());
}

bool AVVideoLogicPlayer::AcceptFrame(AVFrameVideo& frame, bool hasStarted) {
    // The clock gets its sample even from a frame that the player then turns down.
    if (const auto clock = GetClock())
        clock->AddSample(CTimeBase::kVideoSamples, frame.GetPTS() + CTimeBase::kSampleLead);
    return player_ ? player_->OnVideoFrameDecoded(frame, hasStarted) : hasStarted;
}

int64_t AVVideoLogicPlayer::GetClockGeneration() const {
    const auto clock = GetClock();
    // The 0 for a missing clock never gets a frame shown, since WaitForFrameTime refuses without
    // one.
    return clock ? clock->GetGeneration() : 0;
}

bool AVVideoLogicPlayer::WaitForFrameTime(const AVFrameVideo& frame, int64_t generation) {
    const auto clock = GetClock();
    // A turn taken at generation 5 is refused once Reset has moved the clock to 6.
    if (!clock || clock->GetGeneration() != generation) return false;
    if (player_ && player_->GetTransferMode() & AVPlayerOwner::kTransferUnpaced) return true;
    const auto synchronizer = GetSynchronizer();
    // The order matters: the synchronizer hears of the time even in free run, and free run is
    // tested ahead of the dropper, so that a seek's frames aren't dropped as late.
    if ((synchronizer && synchronizer->NoteVideoTime(frame.GetPTS(), generation)) || IsFreeRun()) return true;
    if (const auto dropper = GetDropper(); dropper && dropper->ShouldDropLate(frame)) return false;
    return clock->WaitUntil(frame.GetPTS(), generation, synchronizer && !synchronizer->HasAudioTime());
}

void AVVideoLogicPlayer::DrawFrame(const TCounted<AVFrameVideo>& frame, bool isRedraw) {
    // A redraw takes precedence over free run; ordinary play passes no flag.
    const int32_t flags = isRedraw ? kAVAccessDrawNow : IsFreeRun() ? kAVAccessFlush : 0;
    if (const auto output = GetOutput()) output->ShowPicture(*frame, flags);
}

void AVVideoLogicPlayer::DidPresentFrame(const AVFrameVideo& frame) {
    if (player_) player_->OnVideoFramePresented(frame);
}

void AVVideoLogicPlayer::EndOfStream() {
    if (player_) player_->OnVideoEnded();
}

void AVVideoLogicPlayer::Reset() {
    if (const auto clock = GetClock()) clock->NewGeneration();
}

void AVVideoLogicPlayer::SyncClockToFrame(const AVFrameVideo& frame) {
    if (const auto synchronizer = GetSynchronizer()) synchronizer->StopClockAt(frame.GetPTS());
}

bool AVVideoLogicPlayer::IsFrameAhead(const AVFrameVideo& frame) const {
    const auto clock = GetClock();
    // Without a clock, no frame counts as ahead.
    return clock && !clock->HasPassed(frame.GetPTS());
}

void AVVideoLogicPlayer::SetSuppressed(bool isSuppressed) {
    if (const auto output = GetOutput()) output->ClearPicture(isSuppressed ? kAVAccessDrawNow : 0);
}

void AVVideoLogicPlayer::SetHold(bool isHeld) {
    if (const auto output = GetOutput()) output->SetPictureHidden(isHeld);
}

void AVVideoLogicPlayer::ClearOutput() {
    if (const auto output = GetOutput()) output->RemovePicture();
}

}  // namespace av
