// Packets of tracks whose packets only the platform's demuxer finds.
#pragma once

#include "movies/packets/OggChain.h"
#include "movies/packets/OnePassSource.h"
#include "movies/packets/TableSource.h"
#include "platform/codecs/Demuxer.h"

class DemuxedSource : public OnePassSource {
public:
    /// The tracks belong to one file and live as long as the source.
    explicit DemuxedSource(const std::vector<ChosenTrack>& tracks);

    int64_t GetDuration() const override { return duration_; }

protected:
    void JumpTo(int64_t time) override;
    bool Fetch(SourcePacket& packet) override;

private:
    void CountBytes(const platform::Packet& packet);
    void WatchForHole(const platform::Packet& leading, int64_t time);
    bool IsBeyondFraming(int64_t position, int64_t accounted) const;
    void NoteEndOfFile();

    /// What was read since the last jump.
    struct Progress {
        int64_t time = 0;              // the end of the latest packet
        int64_t leadingTimes[2] = {};  // of the leading stream's last packet, and of the one before
        int64_t position = -1;         // up to which the packets account for the file's bytes
        int64_t leadingPosition = -1;  // the same, when only the leading stream's positions are believed
        int suspicion = 0;             // for how many more of its packets a step in `position` counts
        bool isLastPacketCut = false;
        size_t link = 0;  // of a chain
    } progress_;
    struct ChosenStream {
        int32_t index, timeFactor;
        TrackSegment place;  // only one: the demuxer can't jump for a track alone
        std::shared_ptr<const SourceSegment> segment;
        size_t link = SIZE_MAX;  // of a chain: the one for which the segment was made
    };
    void Open();
    void FollowLink(ChosenStream& chosen);

    std::string path_;
    std::unique_ptr<platform::Demuxer> demuxer_;
    std::unique_ptr<OggChain> chain_;  // where there is one, it gives the packets
    std::vector<ChosenStream> chosen_;
    int64_t duration_ = 0;
    bool isFresh_ = true;  // stands at the very start
};
