/*
 * Collects the payloads of one elementary stream in a buffer and lets a derived parser cut frames
 * from it. Time stamps, index times, gaps and jumps are noted by byte offset, which keeps counting
 * over resets, so they can be looked up when the frame at that place is cut. Parse appends a
 * packet and calls ParseBuffer; the derived class then uses CutPayload and Deliver. Where the
 * stream breaks or ends, Finish saves what it can before Reset drops the rest.
 */
#include "Lib/AV/core/parsers/AVParser.h"

#include "Lib/AV/core/parsers/AVAudioParsers.h"
#include "Lib/AV/core/parsers/AVVideoParsers.h"

#include <algorithm>

namespace av {

std::unique_ptr<AVParser> AVParser::Create(const AVStreamFormatRow& format, const AVParserParams& params) {
    switch (format.frameType) {
        case kFrameMPEG12:
            return std::make_unique<AVParserVideoMPEG12>(params);
        case kFrameMPEG4:
            return std::make_unique<AVParserVideoMPEG4>(params);
        case kFrameH263:
            return std::make_unique<AVParserVideoH263>(params);
        case kFrameH264:
            return std::make_unique<AVParserVideoH264>(params);
        case kFrameWMV:
            return std::make_unique<AVParserVideoWMV>(params);
        case kFrameMPEGAudio:
            return std::make_unique<AVParserAudioMPEG>(format, params);
        case kFrameAC3:
            return std::make_unique<AVParserAudioAC3>(format, params);
        case kFramePCM:
            return std::make_unique<AVParserAudioPCM>(format, params);
        case kFrameDTS:
            return std::make_unique<AVParserAudioDTS>(format, params);
        case kFrameMLP:
            return std::make_unique<AVParserAudioMLP>(format, params);
        case kFrameDRA:
            return std::make_unique<AVParserAudioDRA>(format, params);
        case kFrameAAC:
            return std::make_unique<AVParserAudioAAC>(format, params);
        default:
            return nullptr;
    }
}

AVParser::AVParser(const AVParserParams& params, size_t capacity)
    : tracker_(*params.tracker), client_(params.client), capacity_(capacity) {}

void AVParser::Parse(std::span<const AVFeedPacket> packets) {
    for (const AVFeedPacket& packet : packets) {
        BeginElsewhere(packet);
        const int64_t end = GetOffset() + int64_t(GetBuffered().size());
        // The offset is the one that the packet's first byte will get. It is noted before the
        // packet can be skipped, so that a loss told by an empty packet counts for the bytes that
        // follow.
        if (packet.flags & AVFeedPacket::kFollowsLoss) gaps_.Add(end);
        if (packet.flags & AVFeedPacket::kFollowsJump) jumps_.Add(end);
        if (packet.payload.empty() || !AcceptPacket(packet)) continue;
        // What didn't become a frame within the capacity is given up, and the packet starts an
        // empty buffer.
        if (GetBuffered().size() + packet.payload.size() > capacity_) Restart(Ending::kBrokenOff);
        AppendData(packet);
        ParseBuffer();
        // NoteRandomAccessPoint has raised this within ParseBuffer. The remaining packets are
        // dropped, and the reset takes the request back.
        if (isRestartRequested_) return Restart(Ending::kBrokenOff);
    }
}

void AVParser::BeginElsewhere(const AVFeedPacket& packet) {
    const bool isBroken = packet.flags & AVFeedPacket::kDiscontinuity;
    if (packet.flags & AVFeedPacket::kSegmentStart) {
        // Every segment begins with a key picture: the decoder needn't start anew.
        Finish(isBroken ? Ending::kBrokenOff : Ending::kComplete);
        // Reset marks a discontinuity by itself. The former value is restored, read after Finish
        // because a delivery there may have used the mark up.
        const bool wasPending = isDiscontinuityPending_;
        Reset();
        isDiscontinuityPending_ = wasPending;
    } else if (isBroken) {
        BreakOff();
    }
}

void AVParser::Places::Add(int64_t offset) {
    constexpr size_t kMost = 64;
    // The oldest place is forgotten; the rest stay in rising order, as the binary search in
    // FindLast needs.
    if (offsets_.size() == kMost) offsets_.pop_front();
    offsets_.push_back(offset);
}

// Both bounds are exclusive. With places 100, 200 and 300, a search from 100 to 300 finds 200, and
// one from 200 to 300 finds nothing.
std::optional<int64_t> AVParser::Places::FindLast(int64_t from, int64_t to) const {
    const auto behind = std::ranges::lower_bound(offsets_, to);
    return behind != offsets_.begin() && *std::prev(behind) > from ? std::optional(*std::prev(behind))
                                                                   : std::nullopt;
}

void AVParser::AppendData(const AVFeedPacket& packet) {
    // Waiting until more than half is consumed keeps the moves cheap: with 501 of 1000 bytes
    // consumed, 499 are moved. The offset grows by what is erased, so GetOffset stays the same.
    if (consumed_ > buffer_.size() / 2) {
        buffer_.erase(buffer_.begin(), buffer_.begin() + ptrdiff_t(consumed_));
        bufferOffset_ += int64_t(std::exchange(consumed_, 0));
    }
    const int64_t offset = bufferOffset_ + int64_t(buffer_.size());
    // A PTS of 0 or less means that there is none, whereas an index time of 0 counts.
    if (packet.pts > 0) timeStamps_.Add(packet.pts, offset);
    beginsUntimed_ |= packet.pts <= 0 && packet.flags & AVFeedPacket::kPESStart;
    if (packet.indexTime >= 0) indexTimes_.Add(packet.indexTime, offset);
    lastPacketFlags_ = packet.flags;
    lastPacketPosition_ = packet.position;
    buffer_.insert(buffer_.end(), packet.payload.begin(), packet.payload.end());
}

void AVParser::Restart(Ending ending) {
    Finish(ending);
    Reset();
}

void AVParser::Reset() {
    // Consumed rather than cleared, so that the offsets go on. ResetState comes last, since a
    // derived parser may read the new offset there.
    Consume(GetBuffered().size());
    timeStamps_ = {};
    indexTimes_ = {};
    gaps_ = jumps_ = {};
    positionMark_ = -1;
    isDiscontinuityPending_ = true;
    isRestartRequested_ = beginsUntimed_ = false;
    ResetState();
}

void AVParser::Flush() {
    Restart(Ending::kComplete);
    Deliver(AVFrameFactory::CreateFrame(kFrameMarker));
    // The marker has taken the mark that the reset left, so it is set again for the first frame
    // behind it.
    isDiscontinuityPending_ = true;
}

void AVParser::BreakOff() {
    // If the last packet closed its PES packet, what is buffered counts as whole.
    Restart(lastPacketFlags_ & AVFeedPacket::kPESEnd ? Ending::kComplete : Ending::kBrokenOff);
    beginsUntimed_ = true;  // all of the next one's belongs to it
}

void AVParser::SetPositionMark(int64_t mark) {
    // With a reference of 500, a step from 400 to 520 releases, but one from 400 to 450 or from -1
    // to 520 doesn't. The mark changes afterwards, so frames cut during the release are still
    // judged by the old one.
    if (positionMark_ >= 0 && positionMark_ < referenceTime_ && mark >= referenceTime_) ReleaseHeldFrames();
    positionMark_ = mark;
}

void AVParser::CutPayload(AVFrame& frame, size_t count) {
    // Leaves room for the zeros that Deliver appends.
    frame.ReservePayload(count + AVFrame::kPadding);
    frame.SetPayload(GetBuffered().first(count));
    frame.SetEndPosition(lastPacketPosition_);
    // Without a mark and a reference both are -1, and the frame is deliverable.
    frame.SetDeliverable(positionMark_ >= referenceTime_);
    frame.SetPacketFlag(lastPacketFlags_ & AVFeedPacket::kStreamFlag);
    Consume(count);
}

void AVParser::Deliver(TCounted<AVFrame> frame) {
    if (!client_) return;
    if (std::exchange(isDiscontinuityPending_, false)) frame->OrFlags(AVFrame::kDiscontinuity);
    // The zeros must be written before the frame is protected.
    frame->AppendZeros(AVFrame::kPadding);
    frame->RaiseWriteProtect();
    client_->ReceiveFrame(std::move(frame));
}

void AVParser::NoteRandomAccessPoint() {
    // Once the callback has had enough it isn't asked again until a reset.
    if (feedCallback_ && !isRestartRequested_ && !feedCallback_->OnFrameParsed()) isRestartRequested_ = true;
}

}  // namespace av
