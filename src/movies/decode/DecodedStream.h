// What becomes of the packets of one stream: pictures, gapless audio or subtitles, ready to be handed out.
#pragma once

#include "movies/decode/LossMeter.h"
#include "movies/packets/PacketSource.h"

#include <deque>

/// The part of the source that is being read.
struct ReadingWindow {
    ReaderTimeRange shown;   // in source times; frames outside only help decoding
    int64_t removed = 0;     // by cuts before it: what lies between source times and the reader's own
    int64_t pieceStart = 0;  // where the uncut piece around it begins; earlier than `shown` after a seek
    bool followsCut = false, endsInCut = false;  // the piece, where more of the film lies beyond
};

class DecodedStream {
public:
    /// Throws kErrNoVideoDecoder when nothing decodes the stream.
    static std::unique_ptr<DecodedStream> Create(const PacketSource::Stream& stream,
                                                 const ReaderOptions& options);
    virtual ~DecodedStream() = default;
    StreamKind GetKind() const { return kind_; }

    /// Goes on in another part of the source, whose packets follow.
    void Begin(const ReadingWindow& window);
    void Decode(const SourcePacket& packet);
    /// Behind this window the stream goes on at this time.
    void SetNext(int64_t time) { lossMeter_.SetNext(time); }
    void Finish() { Drain(), EndSegment(); }  // no packet follows in this window
    virtual void Close() {}                   // and no window
    /// Forgets all that was read: what comes next begins at the window after it.
    virtual void Reset() { items_.clear(), lossMeter_ = {}; }

    /// What is finished, in order of time. Only with HasItem.
    bool HasItem() const { return !items_.empty(); }
    bool HasOneItem() const { return items_.size() == 1; }
    int64_t GetItemTime() const { return items_.front().item.time; }
    int64_t GetItemEnd() const { return GetItemTime() + items_.front().item.duration; }
    ReaderItem TakeItem();
    /// It lasts only until this time, and comes again from then to the end.
    void SplitItem(int64_t time, int64_t end);

    const LossMeter& GetLossMeter() const { return lossMeter_; }
    bool EndsInDamage() const { return lossMeter_.EndsInDamage(); }
    bool HasFrames() const { return hasFrames_; }
    /// Audio that can't be read follows the last frame; more than one torn frame.
    virtual bool EndsInGarbage() const { return false; }
    virtual AudioEnd GetAudioEnd() const { return {}; }
    /// The first packet alone may only prepare the decoder.
    bool IsUndecodable() const { return packetCount_ > 1 && !hasFrames_; }

protected:
    explicit DecodedStream(StreamKind kind) : kind_(kind) {}
    virtual void BeginSegment(const SourceSegment& segment) = 0;
    virtual void Send(const platform::Packet& packet) = 0;
    /// What is still inside the decoder comes out; afterwards it knows nothing any more.
    virtual void Drain() {}
    /// The next one doesn't reach back to where the window's shown part begins.
    virtual void EndSegment() {}

    /// Several times: the same again, each after the one before (long silence).
    void Put(ReaderItem item, int64_t times = 1) { items_.push_back({std::move(item), times}); }
    /// What is shown of the segment in the window; all of the window while it has no packet.
    ReaderTimeRange GetShown() const;

    LossMeter lossMeter_;
    bool hasFrames_ = false;
    ReadingWindow window_;
    std::shared_ptr<const SourceSegment> segment_;

private:
    struct QueuedItem {
        ReaderItem item;
        int64_t times;
    };
    const StreamKind kind_;
    std::deque<QueuedItem> items_;
    size_t packetCount_ = 0;
};
