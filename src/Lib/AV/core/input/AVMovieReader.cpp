#include "Lib/AV/core/input/AVMovieReader.h"

#include "Lib/AV/core/frames/AVStreamFormatTable.h"
#include "Lib/AV/ts/TSPacket.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "platform/base/FileWatch.h"

namespace av {

using namespace std::chrono_literals;

AVMovieReader::AVMovieReader(const AVStreamOpenParams& params, size_t packetsPerRead,
                             AVContainerKind container, int32_t streamKinds, MakeSource makeSource)
    : params_(params),
      readLength_(packetsPerRead * kTSPacketSize),
      streamKinds_(streamKinds),
      makeSource_(std::move(makeSource)),
      container_(container),
      requestedContainer_(container),
      thread_("movie reader", params.threadGroup, [this] { Run(); }) {
    slot_.Replace(makeSource_(container));
    if (params.exportClient) {
        thread_.SetPriority(AVPThreadPriority(AVPThreadPriority::kLowest, AVPThreadPriority::kTimeSharing));
    } else {
        thread_.SetPriority(AVRealTimePriority());
    }
    thread_.Start();
    params.feedClient->SetCallback(this);
}

AVMovieReader::~AVMovieReader() {
    Suspend();
    {
        Lock lock(mutex_);
        isStopped_ = true;
        changed_.notify_all();
    }
    thread_.Join();
    params_.feedClient->SetCallback(nullptr);
}

// For other threads

void AVMovieReader::SetContainer(AVContainerKind container) {
    Lock lock(mutex_);
    requestedContainer_ = container;
}

void AVMovieReader::SetPaused(bool paused) {
    Lock lock(mutex_);
    isPaused_ = paused;
    changed_.notify_all();
}

void AVMovieReader::SetReadLimit(std::optional<int64_t> time) {
    Lock lock(mutex_);
    readLimit_ = time;
}

bool AVMovieReader::Suspend(std::chrono::milliseconds patience) {
    if (thread_.IsCurrent()) return true;
    const auto end = std::chrono::steady_clock::now() + patience;
    std::lock_guard suspender(suspendMutex_);
    Lock lock(mutex_);
    if (suspendCount_ > 0) {
        ++suspendCount_;
        return true;
    }
    isRestWanted_ = true;
    changed_.notify_all();
    // Blocking the input frees a reader that waits in a pipeline; one that was just about to is freed next
    // time.
    do {
        if (std::chrono::steady_clock::now() > end) return false;
        lock.unlock();
        params_.feedClient->SetInputBlocked(true);
        lock.lock();
    } while (!changed_.wait_for(lock, 5ms, [&] { return !isWorking_; }));
    isRestWanted_ = false;
    suspendCount_ = 1;
    lock.unlock();
    params_.feedClient->SetInputBlocked(false);
    params_.player->GetPublicInterface().GetSectionInterface().ResetSections();
    if (const auto source = GetSource()) source->Reset();
    return true;
}

void AVMovieReader::Resume() {
    if (thread_.IsCurrent()) return;
    Lock lock(mutex_);
    if (--suspendCount_ == 0) changed_.notify_all();
}

void AVMovieReader::Seek(int64_t position) {
    position = std::max(position, params_.dataSource->GetStart());
    if (params_.constraints) position = std::max(position, params_.constraints->GetStart(kIndexPosition));
    const bool showsCaptions = params_.player->GetPublicInterface().GetVBIInterface().ShowsCaptions();
    StartAt(FindSubtitlesStart(position, showsCaptions));
    seekPosition_ = isReverse_ ? 0 : position;
    if (showsCaptions && position_ < seekPosition_) captions_.emplace();
    waiting_.clear();
    splicer_ = {};
    kindsBeforeSegment_.reset();
    isAtStart_ = hasSentEnd_ = isAtEnd_ = false;
}

int64_t AVMovieReader::FindSubtitlesStart(int64_t position, bool showsCaptions) const {
    constexpr int64_t kLongestSubtitle = 8 * kTicksPerSecond;
    const auto source = GetSource();
    if (isReverse_ || params_.exportClient || !params_.constraints || !source) return position;
    if (!showsCaptions && source->GetPIDInterface().GetStream(kSlotSubtitles).pid <= 0) return position;
    const int64_t time = params_.constraints->Lookup(position, kIndexPosition).entry.time;
    const int64_t earlier = params_.constraints->Lookup(time - kLongestSubtitle, kIndexTime).entry.position;
    return std::min(std::max(earlier, params_.dataSource->GetStart()), position);
}

void AVMovieReader::SetReverse(bool reverse) {
    isReverse_ = reverse;
    waiting_.clear();
    splicer_ = {};
    StartAt(position_);
}

void AVMovieReader::StartAt(int64_t position) {
    position_ = position;
    seekPosition_ = 0;
    captions_.reset();
    segmentStart_ =
        params_.constraints ? params_.constraints->Lookup(position, kIndexPosition).entry.position : 0;
    hasMetKeyPicture_ = false;
    recordings_ = {};
    lastStamp_.reset();
}

// The thread

void AVMovieReader::Run() {
    const platform::FileWatch watch;  // passes over bad places
    while (AwaitWork()) {
        if (CatchStatus("movie reader", [this] { ReadStep(); }) != noErr) Rest(5ms);
    }
}

bool AVMovieReader::AwaitWork() {
    Lock lock(mutex_);
    isWorking_ = false;
    if (IsToRest()) changed_.notify_all();
    changed_.wait(lock, [&] { return isStopped_ || (!IsToRest() && !isPaused_); });
    isWorking_ = !isStopped_;
    return isWorking_;
}

void AVMovieReader::Rest(std::chrono::milliseconds time) {
    Lock lock(mutex_);
    changed_.wait_for(lock, time, [&] { return IsToRest(); });
}

void AVMovieReader::FollowContainer() {
    Lock lock(mutex_);
    const AVContainerKind requested = requestedContainer_;
    lock.unlock();
    if (requested == container_) return;
    slot_.Replace(makeSource_(requested));
    container_ = requested;
    if (const auto source = GetSource()) source->Reset();
    params_.player->OnContainerChanged(requested);
}

void AVMovieReader::ReadStep() {
    FollowContainer();
    const std::shared_ptr<AVMoviePacketSource> source = GetSource();
    if (!source) return Rest(10ms);
    if (isAtStart_) return EndInput();

    AVReadRequest request{position_, readLength_, 0, params_.constraints};
    std::optional<int64_t> boundary;
    if (params_.constraints) {
        const AVIndexLookup place = params_.constraints->Lookup(position_, kIndexPosition);
        request.indexTime = place.entry.time;
        boundary = FindBoundary(place);
        if (position_ == place.entry.position) PrefetchBeyond(*source, place.number);
    }
    // A read ends at the next entry, so that all of its packets have one index time.
    if (boundary) request.length = std::min(request.length, size_t(*boundary - position_));
    const bool isSubtitlesOnly = position_ < seekPosition_;
    if (isSubtitlesOnly) request.length = std::min(request.length, size_t(seekPosition_ - position_));
    const size_t consumed = source->ReadPackets(request, buffer_);
    if (consumed == 0) return OnNothingRead(*source);

    isAtEnd_ = hasSentEnd_ = false;
    position_ += int64_t(consumed);
    params_.player->ResetStallClock();
    MarkSegments();
    MarkRecordings();
    MarkJumps();
    if (!isReverse_)
        for (const AVFeedPacket& packet : buffer_.packets) splicer_.Add(packet);
    waiting_.push_back({std::move(buffer_), consumed, isSubtitlesOnly, request.indexTime});
    buffer_ = {};
    FeedWaiting();
    if (isReverse_ && boundary && position_ >= *boundary) StepBack();
}

std::optional<int64_t> AVMovieReader::FindBoundary(const AVIndexLookup& place) const {
    if (!HasExactIndex()) return std::nullopt;
    const std::optional<AVMovieIndexEntry> next = params_.constraints->GetEntry(place.number + 1);
    return next && next->position > position_ ? std::optional(next->position) : std::nullopt;
}

void AVMovieReader::PrefetchBeyond(AVMoviePacketSource& source, int32_t entryNumber) const {
    if (entryNumber < 0) return;
    const int32_t next = isReverse_ ? entryNumber - 1 : entryNumber + 1;
    const auto from = params_.constraints->GetEntry(next), to = params_.constraints->GetEntry(next + 1);
    if (from && to) source.Prefetch(from->position, to->position - from->position);
}

/// What was read, as far as the time line is known there.
void AVMovieReader::FeedWaiting() {
    while (!waiting_.empty()) {
        WaitingRead& read = waiting_.front();
        std::vector<AVFeedPacket>& packets = read.buffer.packets;
        while (!isReverse_ && read.spliced < packets.size() && splicer_.SpliceNext(packets[read.spliced]))
            ++read.spliced;
        if (!isReverse_ && read.spliced < packets.size()) {
            constexpr int64_t kFarthest = 128 << 20;  // some seconds at the highest data rates
            if (position_ - packets[read.spliced].position < kFarthest) return;
            splicer_.Finish();  // no other timestamp may ever come
            continue;
        }
        Lock lock(mutex_);
        const bool isPastLimit =
            readLimit_ && (isReverse_ ? read.indexTime < *readLimit_ : read.indexTime > *readLimit_);
        lock.unlock();
        if (isPastLimit) params_.player->ReleaseSetTime();
        buffer_ = std::move(read.buffer);
        const auto [consumed, isSubtitlesOnly] = std::pair(read.consumed, read.isSubtitlesOnly);
        waiting_.pop_front();
        Feed(consumed, isSubtitlesOnly);
    }
}

void AVMovieReader::MarkSegments() {
    // A pack of a program stream holds the end of one segment and the start of the next.
    const uint32_t segmentFlags = AVFeedPacket::kSegmentStart |
                                  (container_ == kContainerProgramStream ? AVFeedPacket::kDiscontinuity : 0u);
    const bool holdsToIndex = isReverse_ && HasExactIndex();
    for (AVFeedPacket& packet : buffer_.packets) {
        if (size_t(packet.kind) < kFeedEnd && kindsBeforeSegment_[size_t(packet.kind)]) {
            kindsBeforeSegment_.reset(size_t(packet.kind));
            packet.flags |= segmentFlags;
        }
        if (holdsToIndex) splicer_.SpliceReverse(packet);
    }
}

/// A recording may end within a picture or frame, and nothing of the next refers to it. In program streams
/// nothing tells whether the last picture is whole. Where the next begins with its headers, it may be a film
/// that was split.
void AVMovieReader::MarkRecordings() {
    if (!params_.constraints) return;
    for (AVFeedPacket& packet : buffer_.packets) {
        const AVStreamFormatRow* row = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind);
        if (!row) continue;
        const bool isVideo = row->videoIndex != kVideoNone;
        const int64_t begin = params_.constraints->FindRecording(packet.position);
        if (std::exchange(recordings_[isVideo], begin).value_or(begin) == begin) continue;
        if (container_ != kContainerProgramStream || !isVideo || GetSequenceCodec(packet.payload) == 0)
            packet.flags |= AVFeedPacket::kDiscontinuity;
    }
}

/// As where an editor has left out pictures, or goes back.
void AVMovieReader::MarkJumps() {
    constexpr int64_t kMoment = kTicksPerSecond * 2 / 3;
    for (AVFeedPacket& packet : buffer_.packets) {
        const AVStreamFormatRow* row = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind);
        if (!row || row->videoIndex == kVideoNone || packet.pts <= 0) continue;
        const int64_t stamp = packet.dts > 0 ? packet.dts : packet.pts,
                      step = GetTimestampStep(std::exchange(lastStamp_, stamp).value_or(stamp), stamp);
        if (step < 0 || step > kMoment) packet.flags |= AVFeedPacket::kFollowsJump;
    }
}

void AVMovieReader::Feed(size_t consumed, bool isSubtitlesOnly) {
    if (isSubtitlesOnly) return FeedSubtitles();
    if (captions_ && captions_->ScanToKeyPicture(buffer_.packets)) {
        params_.feedClient->FeedPacket(captions_->GetPackets());
        captions_.reset();
    }
    params_.feedClient->FeedPacket(buffer_.packets);

    const size_t wholePackets = std::min(consumed, buffer_.bytes.size()) / kTSPacketSize * kTSPacketSize;
    if (container_ == kContainerProgramStream || wholePackets == 0 || buffer_.bytes[0] != kTSSyncByte) return;
    params_.player->GetPublicInterface().GetSectionInterface().FeedPackets(
        std::span(buffer_.bytes).first(wholePackets), isReverse_);
}

void AVMovieReader::FeedSubtitles() {
    if (captions_) captions_->Scan(buffer_.packets);
    const int32_t firstKind = captions_ ? kFeedVBI : kFeedDVBSubtitles;
    std::erase_if(buffer_.packets, [&](const AVFeedPacket& packet) { return packet.kind < firstKind; });
    params_.feedClient->FeedPacket(buffer_.packets);
}

void AVMovieReader::OnNothingRead(AVMoviePacketSource& source) {
    // Further from the end a read has failed, and is tried again.
    const bool isAtEnd = source.GetEnd() - position_ < int64_t(readLength_);
    if (isAtEnd && isReverse_ && params_.constraints) return StepBack();
    isAtEnd_ = isAtEnd;
    if (isAtEnd && params_.constraints && !params_.constraints->IsGrowing()) return EndInput();
    params_.player->CheckStall();
    Rest(5ms);
}

void AVMovieReader::EndInput() {
    splicer_.Finish();
    FeedWaiting();
    if (!std::exchange(hasSentEnd_, true))
        params_.feedClient->FeedPacket(std::array{AVFeedPacket{.kind = kFeedEnd, .streamID = streamKinds_}});
    params_.player->CheckStall();
    params_.player->MarkEndOfInput();
    Rest(20ms);
}

void AVMovieReader::StepBack() {
    const int64_t previous = params_.constraints->Lookup(segmentStart_ - 1, kIndexPosition).entry.position;
    isAtStart_ = previous >= segmentStart_;
    StartAt(previous);
    kindsBeforeSegment_.set();
}

/// An estimated index has no real segments: in reverse one reaches from a key picture to the next.
bool AVMovieReader::OnFrameParsed() {
    if (!thread_.IsCurrent() || !isReverse_ || !params_.constraints || HasExactIndex()) return true;
    if (!std::exchange(hasMetKeyPicture_, true)) return true;
    StepBack();
    return false;
}

}  // namespace av
