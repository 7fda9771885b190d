// Routes a player's feed packets to the parsers, and their frames on to the pipelines.
#pragma once

#include "Lib/AV/core/parsers/AVParser.h"
#include "core/FourCC.h"
#include "core/LBroadcaster.h"

#include <mutex>

namespace av {

/// The pipelines. Called without the hub's lock: they may wait, and may feed the hub themselves.
class AVHubOutput {
public:
    virtual ~AVHubOutput() = default;
    /// A marker comes once, behind the last frames of both streams.
    virtual void PushFrame(const TCounted<AVFrame>& frame) = 0;
    virtual void PushVBIFrame(const AVFeedPacket& packet) = 0;
};

/// Any thread.
class AVPacketHub : public LBroadcaster, private AVFrameClient, private AVFeedPacketCallback {
public:
    /// Once after each reset, when enough packets have passed to tell. The parameter points to AVStreamKinds.
    static constexpr int32_t kStreamsAnnounced = int32_t(FourCC("StMs"));

    AVPacketHub(AVHubOutput& output, int32_t playerFlags) : output_(output), playerFlags_(playerFlags) {}

    /// With kPlayerSinglePicture the batch ends at its first VBI or subtitle packet.
    void Push(std::span<const AVFeedPacket> packets);
    /// While nobody pushes.
    void Reset();
    /// Packets and frames are dropped meanwhile.
    void SetDiscarding(bool discarding) { isDiscarding_ = discarding; }

    void SetVideoForward(bool forward);
    void SetAudioEnabled(bool enabled) { isAudioEnabled_ = enabled; }
    void SetAudioMode(int32_t streamKinds);
    /// Subtitles are left out of play that is too fast to read them.
    void SetSlowEnough(bool slowEnough) { isSlowEnough_ = slowEnough; }
    /// See AVParser.
    void SetReferenceTime(int64_t time);
    void SetFeedCallback(AVFeedPacketCallback* callback) { feedCallback_ = callback; }

private:
    struct ParsedStream {
        std::unique_ptr<AVParser> parser;
        int32_t kind = 0;
        int64_t packetCount = 0;
    };

    void ParseRun(const AVStreamFormatRow& format, std::span<const AVFeedPacket> run);
    void PushVBIRun(std::span<const AVFeedPacket> run);
    void EndStreams(int32_t streamKinds);
    void FlushParser(ParsedStream& stream);
    void SelectParser(ParsedStream& stream, const AVStreamFormatRow& format, const AVFeedPacket& first);
    std::optional<int32_t> TakeAnnouncement();
    void PassOn(std::unique_lock<std::mutex>& lock);
    void ReceiveFrame(TCounted<AVFrame> frame) override;
    bool OnFrameParsed() override;

    AVHubOutput& output_;
    const int32_t playerFlags_;
    std::atomic<bool> isDiscarding_ = false, isAudioEnabled_ = true, isSlowEnough_ = true;
    std::atomic<AVFeedPacketCallback*> feedCallback_ = nullptr;

    std::mutex mutex_;
    AVTimeStampTracker tracker_;
    ParsedStream video_, audio_;
    std::vector<TCounted<AVFrame>> parsed_;
    int32_t audioMode_ = 0;
    int64_t referenceTime_ = -1;
    bool isForward_ = true, hasAnnounced_ = false, isBatchCutShort_ = false;
};

}  // namespace av
