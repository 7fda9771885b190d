// Packets of audio become one piece of audio without gaps and overlaps.
#pragma once

#include "movies/decode/DecodedStream.h"

class DecodedAudioStream : public DecodedStream {
public:
    DecodedAudioStream(const PacketSource::Stream& stream, const ReaderOptions& options);

    void Reset() override;

protected:
    void BeginSegment(const SourceSegment& segment) override;
    void Send(const platform::Packet& packet) override;
    void Drain() override;
    bool EndsInGarbage() const override { return refusedBytes_ + held_.bytes > 16 << 10; }

private:
    void OpenDecoder(const std::shared_ptr<SampleAdapter>& adapter, OSType format);
    void SendToDecoder(const platform::Packet& packet);
    ReaderTimeRange GetRange(const platform::Packet& packet) const;
    bool ReceiveAll();
    void Take(const platform::AudioFrame& frame);
    void TakePacket(int64_t time, int64_t duration);
    void AddSilence(const platform::AudioFrame& like, int64_t samples);
    void Add(platform::AudioFrame frame, int64_t times = 1);

    const OSType format_;
    const bool keepsPackets_;
    const int64_t tolerance_;
    bool continues_ = false, hasSourceTime_ = false;  // the last packet; this segment
    std::shared_ptr<SampleAdapter> adapter_;
    std::unique_ptr<platform::AudioDecoder> decoder_;
    bool hasPackets_ = false;  // the decoder may hold some
    struct {
        size_t bytes = 0;
        int64_t start = 0;
    } held_;                                // packets since the adapter last gave a frame
    size_t refusedBytes_ = 0;               // since the last frame that could be read
    std::deque<platform::Packet> packets_;  // whose frames haven't come out yet

    static constexpr int64_t kFromWindow = INT64_MIN;  // what comes next begins where the window does
    bool isExact_ = true;                              // the next frame begins a segment: every sample counts
    int64_t nextSourceTime_ = 0;                       // for frames without a time
    int64_t end_ = 0;                                  // of the audio handed out so far
    int64_t packetEnd_ = 0;                            // the same of the packets
};
