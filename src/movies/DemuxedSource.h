// Packets of tracks whose packets only the platform's demuxer finds.
#pragma once

#include "movies/PacketSource.h"
#include "movies/TableSource.h"
#include "platform/codecs/Demuxer.h"

#include <deque>

/// One pass over the file for all its chosen tracks.
class DemuxedSource : public PacketSource {
public:
    /// The tracks belong to one file and live as long as the source.
    explicit DemuxedSource(const std::vector<ChosenTrack>& tracks);

    int64_t GetDuration() const override;
    void Start(const ReaderTimeRange& range) override;
    bool Read(SourcePacket& packet) override;

private:
    struct ChosenStream {
        int32_t index, timeFactor;
        TrackSegment place;  // only one: the demuxer can't jump for a track alone
        std::shared_ptr<const SourceSegment> segment;
        bool isOver = false;
    };
    void Open();
    size_t GetLeadingStream() const;
    void JumpTo(size_t leading, int64_t time);
    bool Fetch(SourcePacket& packet);

    std::string path_;
    std::unique_ptr<platform::Demuxer> demuxer_;
    std::vector<ChosenStream> chosen_;
    ReaderTimeRange range_;
    std::deque<SourcePacket> fetched_;
    bool isFresh_ = true;  // stands at the very start
    bool isOver_ = false;
};
