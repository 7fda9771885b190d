// Cuts the bytes of one container format into feed packets.
#pragma once

#include "Lib/AV/core/host/AVHostInterfaces.h"
#include "Lib/AV/core/input/AVFeedPacket.h"
#include "Lib/AV/core/input/AVMovieDataSource.h"
#include "Lib/AV/core/input/AVPIDInterface.h"

namespace av {

class AVThreadGroup;

/// The movie player, seen from its input. Called on the readers' threads and on those that choose streams,
/// with no lock of the input held; no call waits for a reader.
class AVInputOwner {
public:
    virtual ~AVInputOwner() = default;
    virtual AVPublicInterface& GetPublicInterface() = 0;
    virtual double GetRate() const { return 1; }
    /// The program whose map chooses the streams: -1 the first, 0 none.
    virtual int32_t GetStreamSelector() const { return -1; }

    /// Other streams are delivered from now on.
    virtual void OnStreamsChanged() {}
    /// The host chose them, while frames of the old ones were already on their way.
    virtual void OnStreamsChosen() {}
    /// The input turns out to be of another kind; the readers change over at their next step.
    virtual void SetContainerKind(AVContainerKind) {}
    virtual void OnContainerChanged(AVContainerKind) {}
    virtual void SetRecordingTime(int64_t) {}

    virtual void ResetStallClock() {}
    /// A read gave nothing.
    virtual void CheckStall() {}
    /// Again and again while nothing more can come in the direction of play.
    virtual void MarkEndOfInput() {}
    /// A reader has passed its read limit.
    virtual void ReleaseSetTime() {}
};

struct AVStreamOpenParams {
    AVInputOwner* player = nullptr;
    AVFeedPacketClient* feedClient = nullptr;
    AVMovieDataSource* dataSource = nullptr;
    AVMovieConstraints* constraints = nullptr;  // may be none
    AVExportClient* exportClient = nullptr;     // may be none
    AVThreadGroup* threadGroup = nullptr;       // may be none
};

/// What one read leaves behind; the packets point into the bytes.
struct AVMoviePacketBuffer {
    std::vector<uint8_t> bytes;
    std::vector<AVFeedPacket> packets;
};

struct AVReadRequest {
    int64_t position = 0;
    size_t length = 0;
    int64_t indexTime = 0;                      // at the position
    AVMovieConstraints* constraints = nullptr;  // may be none
};

/// ReadPackets and Reset never run at the same time; the rest is for any thread.
class AVMoviePacketSource {
public:
    explicit AVMoviePacketSource(AVMovieDataSource& dataSource) : dataSource_(dataSource) {}
    virtual ~AVMoviePacketSource() = default;

    virtual AVPIDInterface& GetPIDInterface() = 0;
    /// Replaces the buffer's contents with the container's packets that begin in the range. Answers how far
    /// the next read lies behind this one; 0 when no whole packet is there.
    virtual size_t ReadPackets(const AVReadRequest& request, AVMoviePacketBuffer& buffer) = 0;
    virtual void GetStatus(AVPlayerStatus&) {}
    /// Reading goes on elsewhere, or at another rate.
    virtual void Reset() {}

    bool Prefetch(int64_t position, int64_t length) { return dataSource_.Prefetch(position, length); }
    int64_t GetStart() { return dataSource_.GetStart(); }
    int64_t GetEnd() { return dataSource_.GetEnd(); }

protected:
    AVMovieDataSource& dataSource_;
};

/// Transport streams leave their audio out at these rates.
constexpr bool IsTrickPlayRate(double rate) {
    return rate < 0 || rate >= 1.5;
}

}  // namespace av
