// The video and the audio of a DVB-H service out of their RTP packets: H.264 (RFC 3984) behind start codes,
// H.263 (RFC 4629), AAC (RFC 3640 and 3016) as ADTS, and AMR-WB (RFC 4867) behind a tag.
#pragma once

#include "Lib/AV/core/dvbh/AVDatagramReader.h"

namespace av {

/// Bytes of one stream that belong to one time.
struct AVRTPOutput {
    enum Kind : int32_t { kH264 = 3, kH263 = 4, kADTS = 16, kAMR = 18 };  // as feed packets have them

    Kind kind;
    int64_t time;
    bool isDiscontinuity;
    std::vector<uint8_t> bytes = {};
};

/// Follows the first video and the first audio port that it understands.
class AVRTPDepacketizer {
public:
    void Read(const AVUDPPacket& packet);
    /// What was read since the last call.
    std::vector<AVRTPOutput> TakeOutput();
    /// Of the video, in bits per second; 0 while it isn't known.
    int32_t GetRate() const;

private:
    using Bytes = std::span<const uint8_t>;
    struct Stream {
        std::optional<uint16_t> port, lastSequenceNumber;
        bool isBroken = false;  // and no output has said so yet
    };

    bool ReadVideo(Bytes payload, uint32_t timestamp);
    bool ReadH263(Bytes payload);
    bool ReadH264(Bytes payload);
    bool BeginNALUnit(uint8_t header, Bytes rest);
    void EmitVideo(AVRTPOutput::Kind kind, Bytes bytes);
    bool ReadAAC(Bytes payload);
    bool ReadAMR(Bytes payload);
    void EmitAudio(AVRTPOutput::Kind kind, Bytes header, Bytes frame, double duration);
    void Emit(Stream& stream, AVRTPOutput::Kind kind, int64_t time, Bytes bytes);

    Stream video_, audio_;
    std::vector<AVRTPOutput> output_;

    std::optional<uint32_t> firstVideoTime_;
    uint32_t videoTime_ = 0;
    int64_t videoBytes_ = 0;
    bool isInFragments_ = false, hasSeenSPS_ = false;
    int64_t pictureCount_ = 0;

    std::optional<double>
        audioTime_;  // counted on from the video's; the streams' clocks have nothing in common
    int32_t sampleRate_ = 0;
};

}  // namespace av
