// Where the reader's packets come from: the chosen streams of one source in one pass.
#pragma once

#include "movies/decode/FrameReader.h"
#include "movies/decode/SampleAdapter.h"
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
    bool isEnd = false;  // no packet: the stream has no more for this range
};

/// What a source has seen of its file's damage. Whether frames were lost there, the decoders' output tells.
struct SourceDamage {
    /// Packets of one stream are missing.
    struct Gap {
        StreamKind kind;
        ReaderTimeRange range;
        bool isLoss;  // else only if another stream goes on meanwhile: where all pause, a recorder did
    };
    std::vector<Gap> gaps;
    std::vector<ReaderTimeRange>
        holes;                     // from the packet before missing or unreadable bytes to the one behind
    int64_t closedTime = 0;        // of holes that were taken out of the source's times
    int64_t gapTime = 0;           // where the first piece of unknown length is missing
    int64_t audioBeforeStart = 0;  // when that is more than usual
    int64_t statedEnd = 0;         // of a file whose end is damaged; 0 unknown
    bool breaksOff = false;        // the end is damaged
    bool hasTail = false;  // other bytes follow the last frame; if that is damaged, they took its place
    bool lacksSubtitles = false;  // that a table names and the file doesn't hold
    bool lacksLengths = false;    // nothing says how long each stream is

    void Add(const SourceDamage& other) {
        holes.insert(holes.end(), other.holes.begin(), other.holes.end());
        gaps.insert(gaps.end(), other.gaps.begin(), other.gaps.end());
        closedTime += other.closedTime;
        if (gapTime == 0) gapTime = other.gapTime;
        audioBeforeStart += other.audioBeforeStart;
        statedEnd = std::max(statedEnd, other.statedEnd);
        breaksOff |= other.breaksOff;
        hasTail |= other.hasTail;
        lacksSubtitles |= other.lacksSubtitles;
        lacksLengths |= other.lacksLengths;
    }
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

    /// Goes where everything that is shown in this range can be decoded from. Comes before the first Read.
    virtual void Start(const ReaderTimeRange& range) = 0;
    /// The next packet, roughly in order of time; false when the range is over. Throws read errors.
    virtual bool Read(SourcePacket& packet) = 0;

    /// In the ranges read so far, at least.
    virtual SourceDamage GetDamage() const { return damage_; }

protected:
    std::vector<Stream> streams_;
    SourceDamage damage_;
};

/// Throw as FrameReader::Open does.
std::unique_ptr<PacketSource> MakeMovieSource(const Movie& movie, const ReaderOptions& options);
std::unique_ptr<PacketSource> MakeMPEGSource(const MPEGSource& source, const ReaderOptions& options);
