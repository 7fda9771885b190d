// Packets of tracks whose samples stand in tables.
#pragma once

#include "movies/packets/PacketSource.h"

/// A stretch of a track's media on the source's time line.
struct TrackSegment {
    ReaderTimeRange shown;
    int64_t mediaStart, mediaEnd;
    int64_t factor, divisor;  // reader time = media time * factor / divisor

    int64_t ToReaderTime(int64_t mediaTime) const;
    int64_t ToMediaTime(int64_t readerTime) const;
};
/// The track's edits; what goes on without a break is one segment.
std::vector<TrackSegment> MakeTrackSegments(const Track& track);

struct ChosenTrack {
    const Track* track;
    StreamKind kind;
    ReaderStream info;
    std::vector<const Track*> others = {};  // take turns with it, and begin later
};
/// Throws kErrNoVideoDecoder for a kind that can't be drawn.
std::shared_ptr<SubtitleDecoder> OpenTrackSubtitles(const Track& track, const Handle& description);

class TableSource : public PacketSource {
public:
    /// The tracks live as long as the source.
    explicit TableSource(const std::vector<ChosenTrack>& tracks);
    ~TableSource() override;

    int64_t GetDuration() const override;
    void Start(const ReaderTimeRange& range) override;
    bool Read(SourcePacket& packet) override;
    std::vector<SourcePacket> ReadNear(double part, StreamKind kind) override;

private:
    class Cursor;
    /// The tracks of one stream, which take turns.
    struct CursorGroup {
        std::vector<std::unique_ptr<Cursor>> cursors;
        Cursor* FindNext() const;  // null at the end
    };
    std::vector<CursorGroup> groups_;
    std::vector<bool> ended_;  // told the reader
};
