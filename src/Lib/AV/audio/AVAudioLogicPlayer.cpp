/*
 * Queues decoded frames on the decoder's thread and hands them out one by one when the output
 * asks, provided the clock runs and delivery isn't suspended. The synchronizer decides which
 * frames lie before the first picture and whether a gap in the audio is waited out. The times of
 * the last frame handed out are kept for clock corrections. The output, the times and the queue
 * are guarded separately, so a producer that waits for room holds none of the mutexes here.
 */
#include "Lib/AV/audio/AVAudioLogicPlayer.h"

#include "core/MediaTime.h"

#include <algorithm>

namespace av {

constexpr int64_t kMaxQueuedTicks = 60'000;
constexpr int64_t kMaxTicksInSeek = 10 * kTicksPerSecond;
constexpr size_t kMaxQueuedFrames = 12'000;  // ten seconds of TrueHD
constexpr int64_t kMaxStampJitter = kTicksPerSecond / 20;

AVAudioLogicPlayer::AVAudioLogicPlayer(TCounted<AVSynchronizer> synchronizer, int64_t lastPictures)
    : lastPictures_(lastPictures), queue_(kMaxQueuedTicks, kMaxQueuedFrames) {
    SetSynchronizer(std::move(synchronizer));
}

AVAudioLogicPlayer::~AVAudioLogicPlayer() {
    if (!output_) return;
    // The output was given a bare pointer to this object. It must be detached before the queue and
    // the other members go.
    output_->Pause();
    output_->SetProvider(nullptr);
}

void AVAudioLogicPlayer::SetOutput(TCounted<AVAudioOutput> output) {
    const std::lock_guard lock(outputMutex_);
    // The old output is detached before the new one is attached, so the two never pull from the
    // same queue. Setting the same output again skips this.
    if (output_ && output_ != output) output_->SetProvider(nullptr);
    output_.swap(output);
    if (output_) output_->SetProvider(this);
}

void AVAudioLogicPlayer::TellOutput(void (AVAudioOutput::*operation)()) {
    const std::lock_guard lock(outputMutex_);
    if (output_) (*output_.*operation)();
}

void AVAudioLogicPlayer::SetVolume(float volume) {
    const std::lock_guard lock(outputMutex_);
    if (output_) output_->SetVolume(volume);
}

float AVAudioLogicPlayer::GetVolume() const {
    const std::lock_guard lock(outputMutex_);
    return output_ ? output_->GetVolume() : 1;
}

bool AVAudioLogicPlayer::IsClockRunning() const {
    const TCounted<CTimeBase> clock = GetClock();
    return clock && clock->IsRunning();
}

void AVAudioLogicPlayer::PushFrame(const TCounted<AVFrameAudio>& frame) {
    if (!PrepareOutput(*frame)) return;
    const TCounted<AVSynchronizer> synchronizer = GetSynchronizer();
    const bool hasVideo = synchronizer && synchronizer->HasVideo();
    // The last pictures only come out with the end of the data, however much audio lies behind them.
    constexpr int64_t kMostCollected = 600 * kTicksPerSecond;
    // Past the last pictures, frames are collected without holding up the reader until the queue
    // has 600 seconds; from there on they are pushed with the usual wait. Without video this
    // branch isn't taken.
    if (hasVideo && frame->GetIndexTime() >= lastPictures_ && queue_.GetQueuedDuration() < kMostCollected)
        queue_.Collect(frame);
    else  // A seek must get through to its picture, however much audio lies before it.
        queue_.Push(frame, !(isSeeking_ && hasVideo));
}

bool AVAudioLogicPlayer::PrepareOutput(const AVFrameAudio& frame) {
    const AVAudioOutput::Format format = {frame.GetFormat().sampleRate, frame.GetFormat().outputChannels,
                                          AVStreamFormatTable::AudioIndexOfFrameType(frame.GetType())};
    // Held for the format check alone and released before the frame is queued. If it were kept
    // during a wait for room, Pause, Flush and SetOutput would be stuck behind the producer.
    const std::lock_guard lock(outputMutex_);
    if (output_ && !output_->IsFormat(format)) output_->SetFormat(format);
    return output_ != nullptr;
}

void AVAudioLogicPlayer::Flush() {
    // The queue goes first; otherwise the output could pull old frames again right after its own
    // flush. Clearing the times last makes AdjustTime answer its input until a new frame is
    // pulled.
    queue_.Abort();
    TellOutput(&AVAudioOutput::Flush);
    const std::lock_guard lock(timesMutex_);
    lastFrame_ = {};
}

void AVAudioLogicPlayer::SuspendDelivery() {
    // The flag is raised before the output is told and lowered after it is told to resume, so
    // pulls get nothing during either call.
    isSuspended_ = true;
    TellOutput(&AVAudioOutput::DeliverySuspended);
}

void AVAudioLogicPlayer::ResumeDelivery() {
    TellOutput(&AVAudioOutput::DeliveryResumed);
    isSuspended_ = false;
}

/// A slow picture rate and a decoder that works on many pictures at once make a picture come seconds after it
/// was read. Its audio is kept meanwhile, and then the reader stays as far ahead.
void AVAudioLogicPlayer::SetSeeking(bool isSeeking) {
    isSeeking_ = isSeeking;
    if (isSeeking) queue_.Flush();
    // After a seek the limit never falls below what is already held from the first picture on: a
    // lead of 200,000 ticks makes it 200,000, a lead of 20,000 leaves it at 60,000.
    queue_.SetDurationLimit(isSeeking ? kMaxTicksInSeek : std::max(kMaxQueuedTicks, GetLead()));
}

/// How much there is from the first picture on.
int64_t AVAudioLogicPlayer::GetLead() const {
    const TCounted<AVSynchronizer> synchronizer = GetSynchronizer();
    int64_t lead = 0;
    queue_.ForEach([&](const TCounted<AVFrame>& frame) {
        if (!synchronizer || !synchronizer->IsBeforeFirstVideo(frame->GetPTS())) lead += frame->GetDuration();
    });
    return lead;
}

void AVAudioLogicPlayer::DropEarlyFrames() {
    // The test also reports the dropped frame's time to the synchronizer. The loop ends at the
    // first frame that isn't early, or at an empty queue.
    for (TCounted<AVFrame> head; (head = queue_.GetHead()) && DropsAsEarly(*head);) PopFrame();
}

/// The first pop after a flush only takes note of it.
TCounted<AVFrame> AVAudioLogicPlayer::PopFrame() {
    TCounted<AVFrame> frame = queue_.Pop(false);
    return frame ? frame : queue_.Pop(false);
}

bool AVAudioLogicPlayer::DropsAsEarly(const AVFrame& frame) const {
    const TCounted<AVSynchronizer> synchronizer = GetSynchronizer();
    if (!synchronizer || !synchronizer->IsBeforeFirstVideo(frame.GetPTS())) return false;
    synchronizer->NoteAudioTime(frame.GetPTS());
    return true;
}

int64_t AVAudioLogicPlayer::GetFirstQueuedTime() const {
    const TCounted<AVFrame> head = queue_.GetHead();
    return head ? head->GetPTS() : 0;
}

AVAudioBufferState AVAudioLogicPlayer::GetBufferState(const AVAudioDevice& device, int32_t halves) const {
    // Comes before the duration, as many short frames can fill the queue by their number while
    // adding up to little time.
    if (queue_.IsFullOrPushWaiting()) return kAudioBufferFull;
    const int64_t time = GetAudioBufferTimeForDevice(device);
    // With a buffer time of 9000 and one half, more than 9000 + 4500 = 13,500 ticks must be
    // queued; exactly that many is still low.
    return GetQueuedDuration() > time + halves * (time / 2) ? kAudioBufferReady : kAudioBufferLow;
}

AVAudioLogicPlayer::FrameTimes AVAudioLogicPlayer::GetLastFrame() const {
    const std::lock_guard lock(timesMutex_);
    return lastFrame_;
}

int64_t AVAudioLogicPlayer::AdjustTime(int64_t time, int64_t referencePTS) const {
    const FrameTimes last = GetLastFrame();
    if (!last.isValid) return time;
    // -1 means that no time is given: the answer is the last frame's CTS, rounded down to a whole
    // second.
    if (time == -1) return last.cts - last.cts % kTicksPerSecond;
    // With the last audio at 5000 and the picture at 2000, a time of 100 becomes 3100. Audio that
    // is behind the picture adds nothing, and the shift ends at ten seconds.
    return time + std::clamp<int64_t>(last.pts - referencePTS, 0, 10 * kTicksPerSecond);
}

/// Where only the audio is missing, the pictures go on in silence. Live input keeps its own time.
bool AVAudioLogicPlayer::WaitsOutGap(const AVFrame& next) const {
    const TCounted<AVSynchronizer> synchronizer = GetSynchronizer();
    if (!synchronizer || next.GetFlags() & AVFrame::kHasHostTime) return false;
    const FrameTimes last = GetLastFrame();
    // A frame at 1000 that lasts 200 is expected to be followed at 1200; a start later than that
    // by no more than the jitter is no gap. After a flush the expected time is 0, so the
    // synchronizer's answer practically decides.
    return next.GetPTS() > last.pts + last.duration + kMaxStampJitter &&
           synchronizer->WouldSkipPictures(next.GetPTS());
}

TCounted<AVFrameAudio> AVAudioLogicPlayer::PullFrame() {
    if (isSuspended_ || !IsClockRunning()) return nullptr;
    // The head is just looked at here. A frame that waits out a gap stays queued and is tested
    // again at the next pull.
    if (const TCounted<AVFrame> next = queue_.GetHead(); !next || WaitsOutGap(*next)) return nullptr;
    TCounted<AVFrameAudio> frame = FrameCast<AVFrameAudio>(PopFrame());
    // An early frame is already off the queue and is lost. It returns before the times are noted,
    // so they describe frames that really went to the output.
    if (!frame || DropsAsEarly(*frame)) return nullptr;
    const std::lock_guard lock(timesMutex_);
    lastFrame_ = {frame->GetCTS(), frame->GetPTS(), frame->GetDuration(), frame->HasTimes()};
    return frame;
}

bool AVAudioLogicPlayer::HasFrameBefore(int64_t pts) const {
    bool isFound = false;
    // Looks at the whole queue, so it doesn't depend on the time stamps being in order.
    queue_.ForEach([&](const TCounted<AVFrame>& frame) { isFound |= frame->GetPTS() < pts; });
    return isFound;
}

}  // namespace av
