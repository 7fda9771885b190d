// Where the reader's packets come from: the chosen streams of one source in one pass.
#pragma once

#include "movies/MovieReader.h"
#include "movies/SampleAdapter.h"
#include "movies/Subtitles.h"

/// A chosen stream with all that is needed to decode it.
struct SourceStream {
    enum class Kind { kVideo, kAudio, kSubtitle };

    Kind kind;
    ReaderStream facts;
    std::unique_ptr<SampleAdapter> adapter;      // of pictures and sound
    std::unique_ptr<SubtitleDecoder> subtitles;  // of subtitles
};

/// A run of packets that one decoder can take without a break, and what is shown of them.
struct SourceSegment {
    int number = 0;
    ReaderTimeRange shown;  // frames outside only help decoding
};

struct SourcePacket {
    size_t stream = 0;
    platform::Packet packet;  // in the reader's times, from the start of the source
    SourceSegment segment;
    bool isEnd = false;  // no packet: the stream has no more for this range
};

class PacketSource {
public:
    virtual ~PacketSource() = default;

    /// The decoders belong to the reader once it has taken them out.
    std::vector<SourceStream>& GetStreams() { return streams_; }
    virtual int64_t GetDuration() const = 0;

    /// Goes where everything that is shown in this range can be decoded from. Must come before the first Read.
    virtual void Start(const ReaderTimeRange& range) = 0;
    /// The next packet, roughly in order of time; false when the range is over. Throws read errors.
    virtual bool Read(SourcePacket& packet) = 0;

protected:
    std::vector<SourceStream> streams_;
};

/// Throw as MovieReader::Open does.
std::unique_ptr<PacketSource> MakeMovieSource(const Movie& movie, const ReaderOptions& options);
std::unique_ptr<PacketSource> MakeMPEGSource(const MPEGSource& source, const ReaderOptions& options);
