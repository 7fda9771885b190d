/*
 * Splits a batch of feed packets into runs of one kind and hands them to the video or audio
 * parser, to the VBI output or to the handling of a stream's end. The parsers call back into the
 * hub while its mutex is held, so their frames first gather in parsed_; PassOn takes them out,
 * gives up the lock and pushes them to the output. When a stream's format changes, its parser is
 * flushed and replaced. Settings for the parsers are kept in the hub too, so that a parser made
 * later starts with them.
 */
#include "Lib/AV/core/parsers/AVPacketHub.h"

#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/host/AVHostInterfaces.h"
#include "core/Errors.h"
#include "media/mpeg/analysis/ContainerDetection.h"

#include <algorithm>

namespace av {

void AVPacketHub::Push(std::span<const AVFeedPacket> packets) {
    while (!packets.empty() && !isDiscarding_) {
        const int32_t kind = packets.front().kind;
        // Kinds A A B A give three runs, so the streams keep the order in which they were fed.
        const auto end =
            std::ranges::find_if(packets, [&](const AVFeedPacket& packet) { return packet.kind != kind; });
        const std::span<const AVFeedPacket> run(packets.begin(), end);
        packets = packets.subspan(run.size());

        if (const AVStreamFormatRow* format = AVStreamFormatTable::GetRowOfFormatIndex(kind)) {
            ParseRun(*format, run);
            std::lock_guard lock(mutex_);
            // OnFrameParsed has set the flag during ParseRun when the feed callback had enough.
            // Reading it also clears it, so that the next batch starts afresh.
            if (std::exchange(isBatchCutShort_, false)) return;
        } else if (kind == kFeedEnd) {
            EndStreams(run.front().streamID);
        } else if (kind >= kFeedVBI && kind < (isSlowEnough_ ? kFeedEnd : kFeedDVBSubtitles)) {
            if (playerFlags_ & kPlayerSinglePicture) return;
            PushVBIRun(run);
        }
    }
}

void AVPacketHub::ParseRun(const AVStreamFormatRow& format, std::span<const AVFeedPacket> run) {
    const bool isVideo = format.videoIndex != kVideoNone;
    std::unique_lock lock(mutex_);
    ParsedStream& stream = isVideo ? video_ : audio_;
    // Disabled audio is counted as well, because the announcement tells which streams there are,
    // not which are parsed.
    stream.packetCount += int64_t(run.size());
    if (isVideo || isAudioEnabled_) {
        SelectParser(stream, format, run.front());
        stream.parser->Parse(run);
    }
    std::optional<int32_t> kinds = TakeAnnouncement();
    PassOn(lock);
    // Sent after PassOn has released the mutex, so that a listener may call the hub.
    if (kinds) Broadcast(kStreamsAnnounced, &*kinds);
}

void AVPacketHub::PushVBIRun(std::span<const AVFeedPacket> run) {
    for (AVFeedPacket packet : run) {
        if (!isSlowEnough_) packet.flags |= AVFeedPacket::kFastPlay;
        output_.PushVBIFrame(packet);
    }
}

void AVPacketHub::EndStreams(int32_t streamKinds) {
    std::unique_lock lock(mutex_);
    // Audio first: it asks the tracker, which the video parser's end clears.
    if (streamKinds & kKindAudio) FlushParser(audio_);
    if (streamKinds & kKindVideo) FlushParser(video_);
    // The pictures go first: a full audio queue mustn't keep them from a paused player.
    std::ranges::stable_partition(parsed_, [](const TCounted<AVFrame>& frame) { return frame->IsVideo(); });
    // FlushParser has removed the parsers' own markers. This one follows the end of video alone,
    // so audio that ends by itself brings none.
    if (streamKinds & kKindVideo) parsed_.push_back(AVFrameFactory::CreateFrame(kFrameMarker));
    PassOn(lock);
}

/// What it holds comes out, without the marker behind it.
void AVPacketHub::FlushParser(ParsedStream& stream) {
    if (!stream.parser) return;
    stream.parser->Flush();
    // Flush closes with a marker through ReceiveFrame. A parser is also flushed at a mere change
    // of format, where the output must not see an end.
    std::erase_if(parsed_, [](const TCounted<AVFrame>& frame) { return frame->IsMarker(); });
}

/// Where recordings were joined, the last one may end within a picture. What goes on with headers may be a
/// film that was split.
void AVPacketHub::SelectParser(ParsedStream& stream, const AVStreamFormatRow& format,
                               const AVFeedPacket& first) {
    if (stream.parser && stream.kind == format.formatIndex) return;
    const bool isBroken = first.flags & AVFeedPacket::kDiscontinuity && DetectVideoCodec(first.payload) == 0;
    if (stream.parser && isBroken) stream.parser->BreakOff();
    FlushParser(stream);
    // Asked before the old parser is destroyed. A new audio parser goes on from there if no time
    // stamp comes.
    const std::optional<double> audioEnd = stream.parser ? stream.parser->GetAudioEnd() : std::nullopt;
    // A muted parser still runs, so the tracker and the feed callback are served; without a client
    // it just delivers nothing.
    const bool isMuted = playerFlags_ & (&stream == &video_ ? kPlayerNoVideo : kPlayerNoAudioFrames);
    stream.parser = AVParser::Create(format, {.client = isMuted ? nullptr : static_cast<AVFrameClient*>(this),
                                              .tracker = &tracker_,
                                              .clampsTimeJumps = !(playerFlags_ & kPlayerNoTimeClamp),
                                              .audioEnd = audioEnd});
    stream.kind = format.formatIndex;
    stream.parser->SetFeedCallback(this);
    // The setters reach the parser that exists at the time, so a new one is given the stored
    // values here.
    stream.parser->SetForward(isForward_);
    stream.parser->SetReferenceTime(referenceTime_);
    stream.parser->SetPresentationMode(audioMode_);
}

std::optional<int32_t> AVPacketHub::TakeAnnouncement() {
    constexpr int64_t kEnoughPackets = 71;
    // One stream must reach 71 by itself: 70 video and 70 audio packets still wait, while 71 and 3
    // announce both kinds, and 71 and 0 the first alone.
    if (hasAnnounced_ || std::max(video_.packetCount, audio_.packetCount) < kEnoughPackets)
        return std::nullopt;
    hasAnnounced_ = true;
    return (video_.packetCount > 0 ? kKindVideo : 0) | (audio_.packetCount > 0 ? kKindAudio : 0);
}

/// No parser is at work while a pipeline waits, so that other threads are free to change the hub.
void AVPacketHub::PassOn(std::unique_lock<std::mutex>& lock) {
    std::vector<TCounted<AVFrame>> frames = std::exchange(parsed_, {});
    lock.unlock();
    for (TCounted<AVFrame>& frame : frames) {
        // Asked again before each frame, since another thread may start discarding while the
        // output waits.
        if (isDiscarding_) return;
        CatchAndReport("packet hub", [&] { output_.PushFrame(std::exchange(frame, nullptr)); });
    }
}

void AVPacketHub::ReceiveFrame(TCounted<AVFrame> frame) {
    // Frames that were cut before the reference time end here.
    if (frame->IsDeliverable()) parsed_.push_back(std::move(frame));
}

bool AVPacketHub::OnFrameParsed() {
    // Read once: another thread may change the pointer between the test and the call. The mutex is
    // held meanwhile, so the callback must not use hub methods that lock it.
    AVFeedPacketCallback* callback = feedCallback_;
    isBatchCutShort_ = callback && !callback->OnFrameParsed();
    return !isBatchCutShort_;
}

void AVPacketHub::Reset() {
    std::lock_guard lock(mutex_);
    for (ParsedStream* stream : {&video_, &audio_}) {
        if (stream->parser) stream->parser->Reset();
        // The parsers stay and go on with the next packets. With the counts at zero the streams
        // are announced once more.
        stream->packetCount = 0;
    }
    tracker_.Reset();
    hasAnnounced_ = false;
}

void AVPacketHub::SetVideoForward(bool forward) {
    std::lock_guard lock(mutex_);
    isForward_ = forward;
    if (video_.parser) video_.parser->SetForward(forward);
}

void AVPacketHub::SetAudioMode(int32_t streamKinds) {
    std::lock_guard lock(mutex_);
    audioMode_ = streamKinds;
    if (audio_.parser) audio_.parser->SetPresentationMode(streamKinds);
}

void AVPacketHub::SetReferenceTime(int64_t time) {
    std::lock_guard lock(mutex_);
    referenceTime_ = time;
    for (ParsedStream* stream : {&video_, &audio_}) {
        if (stream->parser) stream->parser->SetReferenceTime(time);
    }
}

}  // namespace av
