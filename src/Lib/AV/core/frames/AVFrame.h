// The unit that moves between parsers, queues, decoders and outputs. Its producer fills a frame before
// handing it on; what it carries (a decoded picture, user data) is let go with the last reference.
#pragma once

#include "Lib/AV/core/frames/CMemoryBlock.h"
#include "Lib/AV/runtime/CCountedObject.h"

namespace av {

enum AVFrameType : int32_t {
    kFrameMPEG12 = 1,
    kFrameMPEG4,
    kFrameH263,
    kFrameH264,
    kFrameWMV,
    kFrameYUV,  // a picture that needs no decoding
    kFrameMPEGAudio,
    kFrameAC3,  // E-AC-3 too
    kFramePCM,
    kFrameDTS,
    kFrameMLP,
    kFrameDRA,
    kFrameAAC,
    kFrameVBI,
    kFrameUserData,
    kFrameMarker,  // no payload: the stream ends here
};

class AVFrame : public CCountedObject {
public:
    enum Flags : uint32_t {
        kSequenceStart = 1,  // carries a sequence header: decoding can start here
        kDiscontinuity = 8,  // something is missing before it
        kHasPCM = 0x20,
        kHasHostTime = 0x40,
    };
    /// Zeros that the parsers leave behind every payload.
    static constexpr size_t kPadding = 64;

    explicit AVFrame(AVFrameType type) : type_(type) {}

    AVFrameType GetType() const { return type_; }
    bool IsVideo() const { return type_ <= kFrameYUV; }
    bool IsAudio() const { return type_ >= kFrameMPEGAudio && type_ <= kFrameAAC; }
    bool IsMarker() const { return type_ == kFrameMarker; }
    virtual int32_t GetCodecId() const;
    virtual TCounted<AVFrame> Clone() const;
    virtual int64_t GetMemorySize() const { return int64_t(payload_.GetCapacity() + sizeof(AVFrame)); }

    uint32_t GetFlags() const { return flags_; }
    void SetFlags(uint32_t flags) { flags_ = flags; }
    void OrFlags(uint32_t flags) { flags_ |= flags; }
    void ClearFlags(uint32_t flags) { flags_ &= ~flags; }

    // Changes of a write-protected payload are ignored.
    void RaiseWriteProtect() { isWriteProtected_ = true; }
    void ReservePayload(size_t capacity);
    void SetPayload(std::span<const uint8_t> bytes);
    void PrependPayload(std::span<const uint8_t> bytes);
    void AppendZeros(size_t count);
    std::span<const uint8_t> GetPayload() const { return payload_.GetBytes(); }
    const uint8_t* GetData() const { return payload_.GetData(); }
    int32_t GetDataSize() const { return int32_t(payload_.GetSize()); }

    // Ticks of 90 kHz. The PTS is the time of the stream and of the clock. The CTS is the time of the movie's
    // index, which begins near 0: the one that people see, seek to and cut at.
    void SetTimes(int64_t pts, int64_t cts, int64_t duration);
    int64_t GetPTS() const { return place_.pts; }
    int64_t GetCTS() const { return place_.cts; }
    int64_t GetDuration() const { return place_.duration; }
    bool HasTimes() const { return place_.hasTimes; }
    void SetTimesValid(bool valid) { place_.hasTimes = valid; }
    int64_t GetIndexTime() const { return place_.indexTime; }
    void SetIndexTime(int64_t time) { place_.indexTime = time; }
    // Of the neighbours in display order.
    int64_t GetNextCTS() const { return place_.nextCTS; }
    void SetNextCTS(int64_t time) { place_.nextCTS = time; }
    int64_t GetPreviousCTS() const { return place_.previousCTS; }
    void SetPreviousCTS(int64_t time) { place_.previousCTS = time; }
    /// The packet that completed the frame had AVFeedPacket::kStreamFlag.
    bool GetPacketFlag() const { return place_.packetFlag; }
    void SetPacketFlag(bool flag) { place_.packetFlag = flag; }
    int64_t GetEndPosition() const { return place_.endPosition; }  // in the input; -1 unknown
    void SetEndPosition(int64_t position) { place_.endPosition = position; }
    bool IsDeliverable() const { return place_.isDeliverable; }
    void SetDeliverable(bool deliverable) { place_.isDeliverable = deliverable; }

protected:
    AVFrame(const AVFrame& other);

private:
    struct Place {
        int64_t pts = 0, cts = 0, duration = 0;
        int64_t indexTime = 0, nextCTS = 0, previousCTS = 0;
        int64_t endPosition = -1;
        bool hasTimes = false, packetFlag = false, isDeliverable = true;
    };

    const AVFrameType type_;
    std::atomic<uint32_t> flags_ = 0;
    bool isWriteProtected_ = false;
    CMemoryBlock payload_;
    Place place_;
};

struct AVFrameFactory {
    /// Of the class that belongs to the type; none for a type that doesn't exist.
    static TCounted<AVFrame> CreateFrame(AVFrameType type, size_t capacity = 0);
};

/// None unless the frame is of that class.
template <class Frame>
TCounted<Frame> FrameCast(const TCounted<AVFrame>& frame) {
    return boost::dynamic_pointer_cast<Frame>(frame);
}

/// Where frames end: a display, or a stage in front of one.
class AVFrameConsumer {
public:
    virtual ~AVFrameConsumer() = default;
    virtual void PushFrame(const TCounted<AVFrame>& frame) = 0;
    /// Abandons queued frames and wakes every waiter.
    virtual void Abort() = 0;
    /// A producer waits for room.
    virtual bool IsAtEnd() = 0;
    /// The next key picture starts presentation anew.
    virtual void ResetStart() {}
    virtual bool IsWeaving() { return false; }
};

}  // namespace av
