#include "movies/decode/DecodedStream.h"

#include "core/Status.h"
#include "core/Zeros.h"
#include "movies/decode/DecodedAudioStream.h"
#include "movies/decode/DecodedVideoStream.h"

#include <algorithm>

namespace {

class SubtitleStream : public DecodedStream {
public:
    SubtitleStream() : DecodedStream(StreamKind::Subtitle) {}

protected:
    void BeginSegment(const SourceSegment& segment) override { segment.subtitles->Flush(); }

    void Send(const platform::Packet& packet) override {
        const ReaderTimeRange shown = GetShown();
        for (const SubtitleEvent& event : segment_->subtitles->Decode(packet)) {
            // After a seek it keeps the time at which it really began, as frames do.
            const int64_t start = std::max({event.start, segment_->shown.start, window_.pieceStart});
            const int64_t end = std::min(event.end, shown.end);
            if (start >= shown.end || (event.content && end <= std::max(start, shown.start))) continue;
            ReaderItem item;
            item.kind = ReaderItem::Kind::kSubtitle;
            item.time = start - window_.removed;
            item.duration = std::max<int64_t>(end - start, 0);
            item.subtitle = event.content;
            Put(std::move(item));
        }
    }
};

}  // namespace

std::unique_ptr<DecodedStream> DecodedStream::Create(const PacketSource::Stream& stream,
                                                     const ReaderOptions& options) {
    switch (stream.kind) {
        case StreamKind::Video:
            return std::make_unique<DecodedVideoStream>(stream, options);
        case StreamKind::Audio:
            return std::make_unique<DecodedAudioStream>(stream, options);
        default:
            return std::make_unique<SubtitleStream>();
    }
}

void DecodedStream::Begin(const ReadingWindow& window) {
    window_ = window;
    lossMeter_.Begin(window.shown);
    segment_ = nullptr;
}

void DecodedStream::Decode(const SourcePacket& packet) {
    if (packet.segment != segment_) {
        Drain();
        if (packet.segment->shown.start > window_.shown.start) EndSegment();
        segment_ = packet.segment;
        BeginSegment(*segment_);
    }
    const bool isWritten = packet.packet.Size() > 0 && !IsAllZero(packet.packet.Data());
    packetCount_ += isWritten;
    Send(packet.packet);
}

ReaderTimeRange DecodedStream::GetShown() const {
    if (!segment_) return window_.shown;
    return {std::max(segment_->shown.start, window_.shown.start),
            std::min(segment_->shown.end, window_.shown.end)};
}

ReaderItem DecodedStream::TakeItem() {
    QueuedItem& front = items_.front();
    if (--front.times > 0) {
        ReaderItem item = front.item;
        front.item.time += item.duration;
        return item;
    }
    ReaderItem item = std::move(front.item);
    items_.pop_front();
    return item;
}

void DecodedStream::SplitItem(int64_t time, int64_t end) {
    items_.push_front(items_.front());
    items_[0].item.duration = time - GetItemTime();
    items_[1].item.time = time;
    items_[1].item.duration = end - time;
}
