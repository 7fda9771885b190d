// Where the reader's packets come from: the chosen streams of one source in one pass.
#pragma once

#include "movies/decode/SampleAdapter.h"
#include "movies/packets/SourceDamage.h"
#include "movies/subtitles/Subtitles.h"

using platform::StreamKind;

/// For streams whose packets are what the decoder wants.
class PlainAdapter : public SampleAdapter {
public:
    explicit PlainAdapter(platform::CodecParameters parameters) : SampleAdapter(std::move(parameters)) {
        SetTimeBase({1, int32_t(kReaderTimeScale)});
    }
};

/// A run of packets that one decoder takes without a break, and what is shown of them.
struct SourceSegment {
    ReaderTimeRange shown;                       // frames outside only help decoding
    std::shared_ptr<SampleAdapter> adapter;      // of pictures and audio: says what decodes them
    std::shared_ptr<SubtitleDecoder> subtitles;  // of subtitles
    OSType format = 0;                           // the codec's code, when it isn't the stream's
};

/// Times are the reader's, from the start of the source. A packet without a pts only knows when it is
/// decoded.
struct SourcePacket {
    size_t stream = 0;
    platform::Packet packet;
    std::shared_ptr<const SourceSegment> segment;
    /// No packet: the stream has no more for this range. The pts is that of its next one, if there is one.
    bool isEnd = false;
};

class PacketSource {
public:
    virtual ~PacketSource() = default;

    struct Stream {
        StreamKind kind;
        ReaderStream info;
        std::shared_ptr<SampleAdapter> adapter;  // of the first segment; null when there is none
    };
    const std::vector<Stream>& GetStreams() const { return streams_; }
    virtual int64_t GetDuration() const = 0;
    /// Whether the video goes on at this time, for cuts that lie behind a duration that may be a guess.
    virtual bool GoesOnAt(int64_t) { return false; }

    /// How much is missing before the first packet, when the times count it.
    virtual int64_t GetMissingStart() const { return 0; }

    /// Goes where everything that is shown in this range can be decoded from. Comes before the first Read.
    virtual void Start(const ReaderTimeRange& range) = 0;
    /// The next packet, roughly in order of time; false when the range is over. Throws read errors.
    virtual bool Read(SourcePacket& packet) = 0;
    /// A key picture, or some frames of audio, from this part of the film (0 to 1) on, without reading up
    /// to there; empty when none is found close by. Times may be wrong. Start has to follow.
    virtual std::vector<SourcePacket> ReadNear(double part, StreamKind kind) {
        const SourceDamage damage = damage_;
        std::vector<SourcePacket> found;
        int64_t first = -1;
        size_t size = 0;
        const auto start = int64_t(double(GetDuration()) * part);
        Start({start, start + kReaderTimeScale});
        for (SourcePacket packet; size < (kind == StreamKind::Audio ? kEnoughAudio : 1) && Read(packet);) {
            if (packet.isEnd) continue;
            if (first < 0) first = packet.packet.position;
            if (packet.packet.position > first + kFarthest) break;
            if (streams_[packet.stream].kind != kind || !(kind == StreamKind::Audio || packet.packet.key))
                continue;
            size += packet.packet.Size();
            found.push_back(packet);
        }
        damage_ = damage;
        return found;
    }

    /// How the pictures at these ascending times are coded, as far as that can be told at once. Start has to
    /// follow.
    virtual std::vector<platform::CodedShape> ReadShapes(const std::vector<int64_t>& times);

    /// In the ranges read so far, at least.
    virtual SourceDamage GetDamage() const { return damage_; }

protected:
    static constexpr size_t kEnoughAudio = 2 << 10;  // bytes that tell the channels
    static constexpr int64_t kFarthest = 8 << 20;    // where the next key picture or audio may lie

    std::vector<Stream> streams_;
    SourceDamage damage_;
};

/// Several sources of one film, in order of time.
std::unique_ptr<PacketSource> JoinSources(std::vector<std::unique_ptr<PacketSource>> sources);

/// Throw as FrameReader::Open does.
std::unique_ptr<PacketSource> MakeMovieSource(const Movie& movie, const ReaderOptions& options);
std::unique_ptr<PacketSource> MakeMPEGSource(const MPEGSource& source, const ReaderOptions& options);
