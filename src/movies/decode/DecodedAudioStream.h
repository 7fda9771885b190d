// Packets of audio become one piece of audio without gaps and overlaps.
#pragma once

#include "movies/decode/FrameStream.h"
#include "platform/codecs/Resampler.h"

class DecodedAudioStream : public FrameStream<platform::AudioDecoder, platform::AudioFrame> {
public:
    DecodedAudioStream(const PacketSource::Stream& stream, const ReaderOptions& options);

    void Reset() override;
    AudioEnd GetAudioEnd() const override;

protected:
    void BeginSegment(const SourceSegment& segment) override;
    void Send(const platform::Packet& packet) override;
    void SendToDecoder(const platform::Packet& packet) override;
    void Take(platform::AudioFrame frame) override;
    void Drain() override;
    void Flush() override;
    bool EndsInGarbage() const override { return unreadBytes_ > 16 << 10; }

private:
    void GoOnFrom(const AudioEnd& before);
    ReaderTimeRange GetRange(const platform::Packet& packet) const;
    ReaderTimeRange AddUnread(const platform::Packet& packet);
    void TakePacket(int64_t time, int64_t duration);
    bool Drifts(int64_t gap) const;
    platform::AudioFrame TakePart(const platform::AudioFrame& frame, int64_t time, int64_t first,
                                  int64_t last);
    platform::AudioFrame Stretch(const platform::AudioFrame& frame);
    void EndDrift();
    void AddSilence(const platform::AudioFrame& like, int64_t samples);
    void Add(platform::AudioFrame frame, int64_t times = 1);

    const bool keepsPackets_;
    const int64_t tolerance_;
    AudioEnd before_;                                 // until the first packet comes
    platform::Packet lastPacket_;                     // that the decoder was given
    bool continues_ = false, hasSourceTime_ = false;  // the last packet; this segment
    size_t unreadBytes_ = 0;                          // since the last frame that could be read
    bool takesMainFrames_ = false;                    // the decoder refuses those with further channels
    int64_t unreadStart_ = 0;
    std::deque<platform::Packet> packets_;  // whose frames haven't come out yet

    static constexpr int64_t kFarFromCut = int64_t(1) << 62;
    static constexpr int64_t kFromWindow = INT64_MIN;  // what comes next begins where the window does
    bool isExact_ = true;                              // the next frame begins a segment: every sample counts
    int64_t nextSourceTime_ = 0;                       // for frames without a time
    int64_t end_ = 0;                                  // of the audio handed out so far
    int64_t packetEnd_ = 0;                            // the same of the packets
    int64_t sinceCut_ = kFarFromCut;                   // samples handed out
    int64_t gap_ = 0;                                  // between `end_` and the last frame
    std::optional<platform::Resampler> stretcher_;     // once the times drifted away from the samples
    double drift_ = 0;                                 // how much longer the samples should last
};
