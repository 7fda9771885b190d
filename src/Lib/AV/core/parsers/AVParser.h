// The base of the parsers that cut elementary streams into timed frames.
#pragma once

#include "Lib/AV/core/frames/AVStreamFormatTable.h"
#include "Lib/AV/core/input/AVFeedPacket.h"
#include "Lib/AV/core/parsers/AVTimingStack.h"
#include "Lib/AV/runtime/AVTime.h"

#include <deque>
#include <memory>

namespace av {

class AVFrameClient {
public:
    virtual ~AVFrameClient() = default;
    /// Must not call the parser.
    virtual void ReceiveFrame(TCounted<AVFrame> frame) = 0;
};

struct AVParserParams {
    AVFrameClient* client = nullptr;  // without one no frames are delivered
    /// Shared by a movie's parsers: audio takes its CTS from the video's.
    AVTimeStampTracker* tracker = nullptr;
    bool clampsTimeJumps = true;
    /// Where audio of another coding has ended: it goes on there when no time stamp comes.
    std::optional<double> audioEnd = {};
};

/// For one thread at a time.
class AVParser {
public:
    static std::unique_ptr<AVParser> Create(const AVStreamFormatRow& format, const AVParserParams& params);
    virtual ~AVParser() = default;

    void Parse(std::span<const AVFeedPacket> packets);
    /// Forgets everything that isn't delivered; the next frame is marked as a discontinuity.
    void Reset();
    /// The stream has ended: delivers what is left, then a marker.
    void Flush();
    /// Another one follows. What this one has left may be torn.
    void BreakOff();

    void SetFeedCallback(AVFeedPacketCallback* callback) { feedCallback_ = callback; }
    virtual void SetForward(bool /*forward*/) {}
    /// Of the audio so far, also behind a flush.
    virtual std::optional<double> GetAudioEnd() const { return std::nullopt; }
    virtual void SetPresentationMode(int32_t /*streamKinds*/) {}
    /// Frames that are cut while the mark lies before the reference time aren't deliverable. -1 is none; a
    /// reset takes the mark back.
    void SetReferenceTime(int64_t time) { referenceTime_ = time; }
    void SetPositionMark(int64_t mark);

protected:
    enum class Ending { kComplete, kBrokenOff };

    AVParser(const AVParserParams& params, size_t capacity);

    /// Before the packet's bytes are added; false leaves them out.
    virtual bool AcceptPacket(const AVFeedPacket&) { return true; }
    /// Cuts what is complete.
    virtual void ParseBuffer() = 0;
    /// No bytes follow these: delivers what can be saved.
    virtual void Finish(Ending ending) = 0;
    virtual void ResetState() = 0;
    /// The mark is about to reach the reference time: frames that are held back belong before it.
    virtual void ReleaseHeldFrames() {}

    // The bytes that aren't cut yet. Offsets count all bytes that the parser ever got.
    std::span<const uint8_t> GetBuffered() const { return std::span(buffer_).subspan(consumed_); }
    int64_t GetOffset() const { return bufferOffset_ + int64_t(consumed_); }
    void Consume(size_t count) { consumed_ += count; }
    /// Consumes the bytes into the frame's payload.
    void CutPayload(AVFrame& frame, size_t count);
    void Deliver(TCounted<AVFrame> frame);

    /// The last place within these bytes where pieces are missing.
    std::optional<int64_t> FindGap(int64_t from, int64_t to) const { return gaps_.FindLast(from, to); }
    /// The time stamps leap within these bytes.
    bool HasJump(int64_t from, int64_t to) const { return jumps_.FindLast(from, to).has_value(); }
    int64_t GetIndexTime(int64_t offset) { return indexTimes_.Peek(offset).value_or(0); }
    uint32_t GetLastPacketFlags() const { return lastPacketFlags_; }
    /// Since the last reset another stream or a PES packet has begun without a time stamp.
    bool BeginsUntimed() const { return beginsUntimed_; }
    /// Asks the feed callback; when that has had enough, the rest of the batch is dropped.
    void NoteRandomAccessPoint();
    bool IsRestartRequested() const { return isRestartRequested_; }

    AVTimeStampTracker& tracker_;
    AVTimingStack timeStamps_;

private:
    void BeginElsewhere(const AVFeedPacket& packet);
    void Restart(Ending ending);
    void AppendData(const AVFeedPacket& packet);

    AVFrameClient* const client_;
    const size_t capacity_;
    AVFeedPacketCallback* feedCallback_ = nullptr;

    std::vector<uint8_t> buffer_;
    size_t consumed_ = 0;
    int64_t bufferOffset_ = 0;
    AVTimingStack indexTimes_;
    class Places {  // of late
    public:
        void Add(int64_t offset);
        std::optional<int64_t> FindLast(int64_t from, int64_t to) const;

    private:
        std::deque<int64_t> offsets_;
    };
    Places gaps_, jumps_;  // lie before these offsets
    uint32_t lastPacketFlags_ = 0;
    int64_t lastPacketPosition_ = -1, positionMark_ = -1, referenceTime_ = -1;
    bool isDiscontinuityPending_ = true, isRestartRequested_ = false, beginsUntimed_ = false;
};

}  // namespace av
