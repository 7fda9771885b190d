// The thread that reads a movie, has its packet source cut it, and feeds the player. It parses too, inside
// that feed, and waits there while a pipeline is full.
#pragma once

#include "Lib/AV/core/input/AVMovieMetaData.h"
#include "Lib/AV/core/input/AVMoviePacketSource.h"
#include "Lib/AV/core/input/AVTimeStampSplicer.h"
#include "Lib/AV/core/parsers/AVUserDataScanner.h"
#include "Lib/AV/core/threads/AVThread.h"

#include <array>
#include <bitset>
#include <condition_variable>

namespace av {

/// Holds the packet source for the current container kind. A replaced one lives on while somebody uses it.
class AVPacketSourceSlot {
public:
    std::shared_ptr<AVMoviePacketSource> Acquire() const {
        std::lock_guard lock(mutex_);
        return source_;
    }
    void Replace(std::shared_ptr<AVMoviePacketSource> source) {
        std::lock_guard lock(mutex_);
        source_.swap(source);
    }

private:
    mutable std::mutex mutex_;
    std::shared_ptr<AVMoviePacketSource> source_;
};

/// Made paused. Its operations are for other threads.
class AVMovieReader : private AVFeedPacketCallback {
public:
    using MakeSource = std::function<std::shared_ptr<AVMoviePacketSource>(AVContainerKind)>;

    AVMovieReader(const AVStreamOpenParams& params, size_t packetsPerRead, AVContainerKind container,
                  int32_t streamKinds, MakeSource makeSource);
    ~AVMovieReader() override;

    /// None for a container kind that nobody reads.
    std::shared_ptr<AVMoviePacketSource> GetSource() const { return slot_.Acquire(); }
    bool Serves(int32_t streamKinds) const { return streamKinds & streamKinds_; }
    /// Taken over before the next read.
    void SetContainer(AVContainerKind container);
    void SetPaused(bool paused);

    static constexpr std::chrono::milliseconds kEndlessPatience = std::chrono::hours(1'000'000);
    /// Counted. True when the reader rests; what it was feeding is lost. One that waits for a disk may still
    /// work when the patience is over. It rests after that, until a later call has suspended it.
    bool Suspend(std::chrono::milliseconds patience = kEndlessPatience);
    void Resume();
    // While suspended
    /// A subtitle or caption that is still due may have come long before: while any are shown, reading begins
    /// earlier.
    void Seek(int64_t position);
    void SetReverse(bool reverse);

    /// The player hears ReleaseSetTime when reading passes this index time.
    void SetReadLimit(std::optional<int64_t> time);
    /// All that there is now has been read.
    bool IsAtEnd() const { return isAtEnd_; }

private:
    using Lock = std::unique_lock<std::mutex>;

    bool IsToRest() const { return suspendCount_ > 0 || isRestWanted_; }
    void Run();
    bool AwaitWork();
    void Rest(std::chrono::milliseconds time);
    void ReadStep();
    void FollowContainer();
    std::optional<int64_t> FindBoundary(const AVIndexLookup& place) const;
    void PrefetchBeyond(AVMoviePacketSource& source, int32_t entryNumber) const;
    void MarkSegments();
    void MarkRecordings();
    void MarkJumps();
    void FeedWaiting();
    void Feed(size_t consumed, bool isSubtitlesOnly);
    void FeedSubtitles();
    void OnNothingRead(AVMoviePacketSource& source);
    void EndInput();
    void StartAt(int64_t position);
    int64_t FindSubtitlesStart(int64_t position, bool showsCaptions) const;
    void StepBack();
    bool HasExactIndex() const { return params_.constraints && !params_.constraints->IsEstimated(); }
    bool OnFrameParsed() override;

    const AVStreamOpenParams params_;
    const size_t readLength_;
    const int32_t streamKinds_;
    const MakeSource makeSource_;
    AVPacketSourceSlot slot_;

    // The reader's own, and the suspender's while it rests
    AVContainerKind container_;
    AVMoviePacketBuffer buffer_;
    struct WaitingRead {
        AVMoviePacketBuffer buffer;
        size_t consumed;
        bool isSubtitlesOnly;
        int64_t indexTime;
        size_t spliced = 0;  // packets
    };
    std::deque<WaitingRead> waiting_;  // until the clock tells its time
    AVTimeStampSplicer splicer_;
    int64_t position_ = 0, segmentStart_ = 0;
    int64_t seekPosition_ = 0;                   // before it only subtitles are fed
    std::optional<AVUserDataScanner> captions_;  // until the first picture that the player gets
    std::bitset<kFeedEnd> kindsBeforeSegment_;   // those that haven't had a packet since a step back
    std::optional<int64_t> lastStamp_;           // of the pictures
    /// Where the recording began that the last sound and the last picture are from.
    std::array<std::optional<int64_t>, 2> recordings_;
    bool isReverse_ = false, isAtStart_ = false, hasMetKeyPicture_ = false, hasSentEnd_ = false;
    std::atomic<bool> isAtEnd_ = false;

    std::mutex suspendMutex_;  // one suspender at a time
    std::mutex mutex_;
    std::condition_variable changed_;
    AVContainerKind requestedContainer_;
    std::optional<int64_t> readLimit_;
    int32_t suspendCount_ = 0;
    bool isRestWanted_ = false;  // until it is suspended
    bool isPaused_ = true, isStopped_ = false, isWorking_ = false;

    AVThread thread_;
};

}  // namespace av
