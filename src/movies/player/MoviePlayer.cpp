#include "movies/player/MoviePlayer.h"

#include "core/Errors.h"
#include "movies/TimeScale.h"
#include "platform/base/FileCalls.h"
#include "platform/base/FileWatch.h"
#include "platform/base/Threads.h"

#include <utility>

namespace {

constexpr int64_t kMillisecond = kReaderTimeScale / 1000;
constexpr int64_t kTimePerSample = kReaderTimeScale / PlaybackReader::kSampleRate;
constexpr size_t kChannels = PlaybackReader::kChannels;

/// More than the audio output asks for ahead of what is heard.
constexpr int64_t kReadAhead = 300 * kMillisecond;
/// Reading on for that long is faster than beginning again at a key frame.
constexpr int64_t kMaxReadThrough = 500 * kMillisecond;
/// A frame that begins this soon counts as the one at a time: times are rounded on their way through ticks,
/// and cuts are as tolerant.
constexpr int64_t kRounding = 3 * kMillisecond / 2;
/// Frames that are less late are still shown, so that a short hold-up drops none.
constexpr int64_t kMaxLateness = 50 * kMillisecond;
/// A pause goes back to the start of the frame on show, unless that has stood for longer than this.
constexpr int64_t kMaxStepBack = 500 * kMillisecond;

int64_t ToMicroseconds(int64_t time) {
    return ConvertTime(time, kReaderTimeScale, 1'000'000);
}

bool HasAudio(const Movie& movie) {
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        if (track.IsEnabled() && track.HasMedia() && track.GetMedia().GetType() == FourCC("soun"))
            return true;
    }
    return false;
}

}  // namespace

MoviePlayer::MoviePlayer(const Movie& movie, Display display)
    : display_(std::move(display)),
      movie_(std::make_shared<const Movie>(movie)),
      audio_([this](std::span<float> samples, int64_t heardAt) { return Render(samples, heardAt); },
             platform::kDefaultAudioDevice, HasAudio(movie)),
      readingThread_([this, calls = platform::FileCalls::Get()] {
          const platform::FileCalls::Scope scope(calls);
          Read();
      }),
      displayingThread_([this] { Present(); }) {}

MoviePlayer::~MoviePlayer() {
    audio_.Stop();
    {
        const Lock lock(mutex_);
        isClosing_ = true;
        if (reader_) reader_->Cancel();
    }
    changed_.notify_all();
    readingThread_.join();
    displayingThread_.join();
}

void MoviePlayer::SetMovie(const Movie& movie) {
    auto copy = std::make_shared<const Movie>(movie);
    audio_.SetAudible(HasAudio(movie));
    const Lock lock(mutex_);
    movie_ = std::move(copy);
    reopens_ = true;
    if (!seek_) seek_ = GetPosition();
    changed_.notify_all();
    audio_.MarkDiscontinuity();
}

void MoviePlayer::SetPaused(bool paused) {
    {
        const Lock lock(mutex_);
        if (paused && !isPaused_ && !isSeeking_) StandAt(GetPauseTime(GetPosition()));
        isPaused_ = paused;
        hasBegun_ |= !paused;
    }
    changed_.notify_all();
    if (paused)
        audio_.Stop();
    else
        audio_.Start();
}

bool MoviePlayer::IsPaused() const {
    const Lock lock(mutex_);
    return isPaused_;
}

void MoviePlayer::SetTime(int64_t time) {
    {
        const Lock lock(mutex_);
        seek_ = std::max<int64_t>(time, 0);
        hasBegun_ = true;
    }
    changed_.notify_all();
    audio_.MarkDiscontinuity();
}

int64_t MoviePlayer::GetTime() const {
    const Lock lock(mutex_);
    return seek_ ? *seek_ : GetPosition();
}

std::optional<MoviePlayer::Span> MoviePlayer::WaitForFrame(std::chrono::milliseconds patience) const {
    Lock lock(mutex_);
    return changed_.wait_for(lock, patience, [this] { return !seek_ && !isSeeking_; }) ? shown_
                                                                                       : std::nullopt;
}

OSStatus MoviePlayer::GetStatus() const {
    const Lock lock(mutex_);
    return status_;
}

// ---- The clock ----

/// It never passes what the output has got, so it waits for a reader that is too slow.
int64_t MoviePlayer::GetPosition() const {
    if (!clockOffset_) return position_;
    const int64_t heard =
        ConvertTime(platform::GetAudioHostTime() - *clockOffset_, 1'000'000, kReaderTimeScale);
    return std::max(position_, std::min(heard, nextSample_ * kTimePerSample));
}

int64_t MoviePlayer::GetPauseTime(int64_t position) const {
    return shown_ && position - shown_->start <= kMaxStepBack ? shown_->start : position;
}

void MoviePlayer::StandAt(int64_t time) {
    position_ = time;
    nextSample_ = time / kTimePerSample;
    clockOffset_.reset();
}

size_t MoviePlayer::Render(std::span<float> samples, int64_t heardAt) {
    const Lock lock(mutex_);
    const int64_t count = int64_t(samples.size() / kChannels);
    const int64_t endOfSamples = firstSample_ + int64_t(samples_.size() / kChannels);
    const bool isRead =
        isAllRead_ || std::max(endOfSamples, readTime_ / kTimePerSample) >= nextSample_ + count;
    if (isPaused_ || seek_ || isSeeking_ || !isRead) return 0;

    // The output's estimates jitter by some milliseconds, which the frames mustn't.
    constexpr int64_t kMaxJitter = 30'000, kSmoothing = 16;
    const int64_t offset = heardAt - ToMicroseconds(nextSample_ * kTimePerSample);
    position_ = GetPosition();
    const bool goesOn = clockOffset_ && std::abs(offset - *clockOffset_) < kMaxJitter;
    if (!audio_.IsWaking())  // else the pictures wait with the first samples
        clockOffset_ = goesOn ? *clockOffset_ + (offset - *clockOffset_) / kSmoothing : offset;

    const int64_t first = std::clamp(firstSample_, nextSample_, nextSample_ + count);
    const int64_t end = std::clamp(endOfSamples, first, nextSample_ + count);
    std::ranges::fill(samples, 0.f);
    if (end > first) {
        std::copy_n(samples_.begin() + (first - firstSample_) * int64_t(kChannels),
                    size_t(end - first) * kChannels,
                    samples.begin() + (first - nextSample_) * int64_t(kChannels));
    }
    nextSample_ += count;
    changed_.notify_all();
    return samples.size();
}

// ---- Reading ----

void MoviePlayer::Read() {
    platform::SetThreadName("movie reader");
    const platform::FileWatch watch;  // passes over bad places
    Lock lock(mutex_);
    for (;;) {
        changed_.wait(lock,
                      [this] { return isClosing_ || (seek_ && !isSeeking_ && hasBegun_) || NeedsMore(); });
        if (isClosing_) return;
        const OSStatus status = CatchStatus("movie reader", [&] {
            // A seek is finished before the next begins: else a dragged playhead would show nothing.
            if (seek_ && !isSeeking_) return StartSeek(lock);
            const std::shared_ptr<PlaybackReader> reader = reader_;
            lock.unlock();
            PlaybackReader::Batch batch = reader->Read();
            lock.lock();
            Take(std::move(batch));
        });
        if (!lock) lock.lock();
        if (status != noErr) {
            status_ = status;
            isVideoRead_ = isAllRead_ = reopens_ = true;
        }
        changed_.notify_all();
    }
}

bool MoviePlayer::NeedsMore() const {
    if (isAllRead_ || (seek_ && !isSeeking_)) return false;
    if (isSeeking_) return !IsSoughtFrameRead();
    return readTime_ < GetPosition() + kReadAhead;
}

bool MoviePlayer::IsSoughtFrameRead() const {
    return isVideoRead_ || (!frames_.empty() && frames_.back().GetEnd() > position_ + kRounding);
}

void MoviePlayer::StartSeek(Lock& lock) {
    const int64_t time = *std::exchange(seek_, std::nullopt);
    const bool isAhead = !reopens_ && shown_ && time >= shown_->start &&
                         time + kRounding >= firstSample_ * kTimePerSample &&
                         time < readTime_ + kMaxReadThrough;
    StandAt(time);
    if (isAhead) {
        isSeeking_ = time + kRounding >= shown_->end;
        return;
    }
    isSeeking_ = true;
    status_ = noErr;
    isVideoRead_ = isAllRead_ = false;
    shown_.reset();
    std::deque<PlaybackFrame> passed = std::exchange(frames_, {});
    samples_.clear();

    const std::shared_ptr<const Movie> movie = std::exchange(reopens_, false) ? movie_ : nullptr;
    std::shared_ptr<PlaybackReader> reader = reader_;
    lock.unlock();
    passed.clear();
    if (movie) reader = std::make_shared<PlaybackReader>(*movie);
    reader->Seek(time + kRounding);
    lock.lock();
    readTime_ = time + kRounding;
    firstSample_ = readTime_ / kTimePerSample;
    reader_.swap(reader);
    lock.unlock();  // closing a decoder takes its time
}

void MoviePlayer::Take(PlaybackReader::Batch batch) {
    readTime_ = std::max(readTime_, batch.time);
    isVideoRead_ = batch.isVideoOver;
    isAllRead_ = batch.isLast;
    breaksOff_ = batch.breaksOff;
    for (PlaybackFrame& frame : batch.frames) {
        // More would take gigabytes: of huge frames, or a thousand a second, only some are shown.
        constexpr int64_t kMaxWaitingPixels = int64_t(32) * 3840 * 2160;
        const int64_t size = std::max(int64_t(frame.picture.width) * frame.picture.height, int64_t(1));
        if (int64_t(frames_.size()) < std::max(kMaxWaitingPixels / size, int64_t(2)))
            frames_.push_back(std::move(frame));
        else
            frames_.back() = std::move(frame);
    }
    samples_.insert(samples_.end(), batch.samples.begin(), batch.samples.end());

    const int64_t kept = std::min(position_, GetPauseTime(position_)) / kTimePerSample;
    const int64_t heard = std::clamp<int64_t>(kept - firstSample_, 0, int64_t(samples_.size() / kChannels));
    samples_.erase(samples_.begin(), samples_.begin() + heard * int64_t(kChannels));
    firstSample_ += heard;
}

// ---- Displaying ----

void MoviePlayer::Present() {
    platform::SetThreadName("movie display");
    Lock lock(mutex_);
    while (!isClosing_) {
        const int64_t position = GetPosition();
        const int64_t passed = isSeeking_ ? position + kRounding : position - kMaxLateness;
        if (frames_.size() > 1 && frames_.front().GetEnd() <= passed) {
            DropFirstFrame(lock);
            continue;
        }

        const bool isPlaying = !isPaused_ && !seek_ && !isSeeking_;
        const bool isReached = isSeeking_ && IsSoughtFrameRead();
        const int64_t due =
            !frames_.empty() ? frames_.front().time : std::max(shown_ ? shown_->end : 0, readTime_);
        if (isReached || (isPlaying && !frames_.empty() && due <= position)) {
            ShowFirstFrame(lock);
        } else if (isPlaying && frames_.empty() && isAllRead_ && due <= position) {
            isPaused_ = true;
            StandAt(due);
            if (breaksOff_ && status_ == noErr) status_ = kErrNoUsableStream;
        } else if (isPlaying && clockOffset_ && due > position) {
            constexpr int64_t kShortestWait = 500;
            changed_.wait_for(
                lock, std::chrono::microseconds(std::max(ToMicroseconds(due - position), kShortestWait)));
        } else {
            changed_.wait(lock);
        }
    }
}

/// To free the memory of a large frame takes its time, too.
void MoviePlayer::DropFirstFrame(Lock& lock) {
    PlaybackFrame frame = std::move(frames_.front());
    frames_.pop_front();
    lock.unlock();
    frame = {};
    lock.lock();
}

void MoviePlayer::ShowFirstFrame(Lock& lock) {
    const bool endsSeek = isSeeking_;
    if (!frames_.empty()) {
        // The frame stays in the queue meanwhile, so that a seek doesn't read on for it.
        const PlaybackFrame frame = frames_.front();
        shown_ = {frame.time, frame.GetEnd()};
        if (!endsSeek) frames_.pop_front();
        lock.unlock();
        CatchAndReport("movie display", [&] { display_(frame); });
        lock.lock();
        if (endsSeek) frames_.pop_front();
    }
    if (endsSeek) isSeeking_ = false;
    changed_.notify_all();
}
