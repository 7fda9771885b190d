// The pieces of elementary streams that packet sources cut out of a container.
#pragma once

#include "media/mpeg/timestamps/SourceClock.h"

#include <cstdint>
#include <span>

namespace av {

/// Kinds 1 to 17 are the format indexes of the stream-format table.
enum AVFeedKind : int32_t {
    kFeedVBI = 20,
    kFeedUserData = 21,  // of the video stream, in display order
    kFeedDVBSubtitles = 22,
    kFeedDVDSubpicture = 23,
    kFeedPresentationGraphics = 24,
    kFeedTextSubtitles = 25,
    kFeedARIBCaptions = 26,
    kFeedEnd = 27,  // its stream id holds the AVStreamKinds that end
};

struct AVFeedPacket {
    enum Flags : uint32_t {
        kPESStart = 1,
        kFollowsLoss = 2,  // others of its stream are missing before it
        kExactPTS = 4,     // audio takes the PTS as it is, however near its running time is
        kStreamFlag = 8,
        kDiscontinuity = 0x10,
        kSegmentStart = 0x20,  // the first of its kind after a step back in reverse play
        kFastPlay = 0x40,      // VBI data at more than four times the speed
        kPESEnd = 0x80,        // where that can be told
        kFollowsJump = 0x100,  // its time stamp leaps from that of the stream's last picture
    };

    int32_t kind = 0;
    std::span<const uint8_t> payload{};  // valid until the reader's next read
    int32_t remainingPESLength = 0;      // payload bytes of the PES packet that starts here; 0 unknown
    int64_t position = 0;                // of the container's packet in the input
    int64_t pts = 0, dts = 0;            // 0: none
    ClockReading clock{};                // when it came
    int64_t indexTime = 0;               // the time of the movie's index at this place; -1 none
    uint32_t flags = 0;
    int32_t streamID = -1, extensionStreamID = -1;
};

/// Asked by the video parsers at every point where decoding can start.
class AVFeedPacketCallback {
public:
    virtual ~AVFeedPacketCallback() = default;
    /// False: forget what follows in this batch.
    virtual bool OnFrameParsed() = 0;
};

/// Where readers deliver.
class AVFeedPacketClient {
public:
    virtual ~AVFeedPacketClient() = default;
    /// Blocks while a pipeline is full.
    virtual void FeedPacket(std::span<const AVFeedPacket> packets) = 0;
    /// While blocked, packets are dropped and no FeedPacket waits.
    virtual void SetInputBlocked(bool blocked) = 0;
    virtual void SetCallback(AVFeedPacketCallback* callback) = 0;
};

}  // namespace av
