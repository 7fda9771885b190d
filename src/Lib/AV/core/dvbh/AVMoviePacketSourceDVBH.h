// The packet source of DVB-H recordings: RTP in UDP in IP in the MPE sections of a transport stream, whose
// PIDs the recording information names.
#pragma once

#include "Lib/AV/core/dvbh/AVRTPDepacketizer.h"
#include "Lib/AV/core/input/AVMoviePacketSourceTS.h"
#include "Lib/AV/core/input/AVParserERT.h"
#include "Lib/AV/ts/SectionCollector.h"

#include <atomic>

namespace av {

class AVDemuxDVBH {
public:
    /// Another list ends the choice.
    void SetCandidatePIDs(const std::vector<int32_t>& pids);
    /// Until a PID is chosen, the first candidate whose packets give anything becomes it.
    std::vector<AVRTPOutput> Demux(std::span<const TSPacketRef> packets);
    int32_t GetRate() const { return service_.depacketizer.GetRate(); }

private:
    struct Service {
        int32_t pid = kNoPID;
        SectionCollector sections = {};  // a section that lost a packet fails its CRC
        AVDatagramReader datagrams = {};
        AVRTPDepacketizer depacketizer = {};

        std::vector<AVRTPOutput> Read(std::span<const TSPacketRef> packets);
    };

    std::vector<int32_t> candidates_;
    Service service_;
};

/// Knows the streams that were seen; there is nothing to choose.
class AVPIDInterfaceForDVBH : public AVPIDDummy {
public:
    AVStreamPIDEntry GetStream(AVStreamSlot slot) override;
    AVStreamPIDEntry GetPreference(AVStreamSlot slot) override { return GetStream(slot); }
    /// True for the first feed packet of a video or an audio stream.
    bool NoteFeedKind(int32_t kind);
    void Forget() { videoKey_ = audioKey_ = kStreamNone; }

private:
    std::atomic<int32_t> videoKey_ = kStreamNone, audioKey_ = kStreamNone;
};

class AVMoviePacketSourceDVBH : public AVMoviePacketSource {
public:
    explicit AVMoviePacketSourceDVBH(const AVStreamOpenParams& params)
        : AVMoviePacketSource(*params.dataSource), player_(*params.player) {}

    AVPIDInterface& GetPIDInterface() override { return streams_; }
    size_t ReadPackets(const AVReadRequest& request, AVMoviePacketBuffer& buffer) override;
    void GetStatus(AVPlayerStatus& status) override;
    void Reset() override;

private:
    void OnERT(const RecordingInformation& information);

    AVInputOwner& player_;
    AVTransportPacketFinder finder_;
    std::vector<uint8_t> raw_;
    AVParserERT recordingInformation_;
    AVDemuxDVBH demux_;
    AVPIDInterfaceForDVBH streams_;
    std::atomic<int32_t> videoBitRate_ = 0;
};

}  // namespace av
