// Cuts the data of one elementary stream into its access units.
#pragma once

#include "core/Status.h"
#include "media/mpeg/CMPSDemuxer.h"

#include <deque>
#include <memory>
#include <optional>
#include <vector>

/// What the headers show of missing pieces between two pictures.
struct StreamGap {
    bool isOutOfStep = false;           // the first picture is torn, or others are missing
    bool isDoubtful = false;            // a few are missing, but some encoders leave them out
    std::optional<double> missingTime;  // ticks since the last time code, when both count the frames
};

/// What the headers say of one picture.
struct CodedPictureInfo {
    int frameType = 0;           // 1 key, 2 predicted, 3 bidirectional; 0 no picture
    bool canStart = false;       // a decoder may begin here
    bool isGroupClosed = false;  // its group of pictures needs nothing from before
    int32_t width = 0, height = 0;
    double pixelRatio = 1;        // height of a pixel divided by its width
    double duration = 0;          // ticks, repeats included; 0 unknown
    double sequenceDuration = 0;  // ticks of a plain frame
    bool mayBeClock = false;      // frames may last any number of those
    StreamGap gap;                // before this picture
    bool isInterlaced = false;
    bool topFieldFirst = true;

    bool hasColorDescription = false;
    uint8_t colorPrimaries = 0, transferCharacteristics = 0, matrixCoefficients = 0;

    /// The place in the order of showing, two for each frame. H.264 counts from the last picture that starts
    /// the count, MPEG-2 from the start of the group.
    std::optional<int32_t> displayOrder;
    bool startsDisplayOrder = false;  // H.264 only
};

/// One access unit.
struct AccessUnit {
    std::vector<uint8_t> bytes;
    int64_t pts = 0, dts = 0;  // 0 when no timestamp belongs to it
    /// Their packet begins between the unit's headers and its picture: some multiplexers stamp it for the
    /// next unit.
    bool areTimestampsDoubtful = false;
    int64_t position = 0;
    ClockReading clock;       // when its packet came
    int64_t offset = 0;       // what makes times of its timestamps
    bool followsGap = false;  // pieces of the stream are missing before it
    /// With packets, pictures were lost that it refers to.
    bool lacksReference = false, lacksKey = false;
    bool mayBeTorn = false;  // another recording follows
    /// The first timestamp of the pictures that came before it and refer to earlier ones; 0 none.
    int64_t skippedFrom = 0;
    bool hasSkippedGap = false;  // before or between those
    double duration = 0;         // ticks; 0 unknown
    CodedPictureInfo picture;

    /// Of decoding, where both are stated.
    int64_t GetTimestamp() const { return dts != 0 ? dts : pts; }
    /// Whether it is a picture that others refer to.
    bool IsReference() const { return picture.frameType != 0 && picture.frameType != 3; }
};

class AccessUnitSplitter {
public:
    /// Null for a codec that can't be cut. Of 'lpcm' pass the kind.
    static std::unique_ptr<AccessUnitSplitter> Create(OSType codec);
    virtual ~AccessUnitSplitter() = default;

    void Add(const MPSPacket& packet);
    /// The stream ends here: what is left becomes the last unit.
    void Finish();
    /// Forgets what was read; the next unit is one that decoding can start with.
    virtual void Restart();

    bool HasUnit() const { return !units_.empty(); }
    /// Behind the last unit of audio there was the beginning of another one.
    bool EndsTorn() const { return endsTorn_; }
    AccessUnit TakeUnit();
    /// Where the next unit begins; -1 when nothing of it was read yet.
    int64_t GetNextPosition() const;

protected:
    /// What a unit may grow to before the stream counts as broken.
    static constexpr size_t kMaxUnitSize = 64 << 20;

    /// False for PES packets of another stream under the same id.
    virtual bool Accepts(const MPSPacket&) const { return true; }
    /// Cuts what is complete off the data. At the end there is no more to wait for.
    virtual void Cut(bool atEnd) = 0;

    std::span<const uint8_t> GetData() const { return std::span(buffer_).subspan(start_); }
    /// Cuts the first `length` bytes off as a unit. The timestamps are those of the packet in which the byte
    /// at `timestampPlace` came, unless an earlier unit has taken them.
    AccessUnit& Emit(size_t length, size_t timestampPlace = 0);
    void Drop(size_t length);
    bool endsTorn_ = false;
    /// Packets are missing within the next `length` bytes.
    bool HoldsGap(size_t length) const;
    /// Drops a unit: its timestamps don't go on to the next one.
    AccessUnit Discard(size_t length, size_t timestampPlace);
    /// The payload length of the PES packet that begins with the data; 0 unknown.
    size_t GetPacketLength() const;
    /// The first one that no unit has taken; 0 none.
    int64_t GetNextTimestamp() const;
    /// The start of the next PES packet in the data, behind its first byte; its size when there is none.
    size_t FindNextPacket() const;

private:
    struct Mark {  // a packet's first byte in the buffer
        size_t place;
        int64_t pts, dts, position;
        ClockReading clock;
        uint32_t losses;
        size_t packetLength;  // 0 unknown or not the first piece
        bool startsPacket;
        bool exactPosition;  // an elementary stream: bytes count from there
    };

    std::vector<uint8_t> buffer_;
    size_t start_ = 0;  // what lies before is cut
    std::deque<Mark> marks_;
    ClockReading packetClock_;  // when the last PES packet began
    std::deque<AccessUnit> units_;
    uint32_t losses_ = 0;      // before the last unit
    bool isSkipping_ = false;  // up to the next PES packet
};

/// The codec of the video that the demuxer delivers from its place on; 0 for none of ours.
OSType DetectVideoCodec(CMPSDemuxer& demuxer);

std::unique_ptr<AccessUnitSplitter> MakeVideoSplitter(OSType codec);
std::unique_ptr<AccessUnitSplitter> MakeAudioSplitter(OSType codec);
std::unique_ptr<AccessUnitSplitter> MakeSubtitleSplitter(OSType codec);
