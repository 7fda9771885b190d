// Packets of tracks whose packets only the platform's demuxer finds.
#pragma once

#include "media/mp4/FragmentedFile.h"
#include "movies/packets/OggChain.h"
#include "movies/packets/OnePassSource.h"
#include "movies/packets/RawStreamWatch.h"
#include "movies/packets/TableSource.h"
#include "platform/codecs/Demuxer.h"

#include <map>
#include <optional>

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
    /// A stream of pictures without a container.
    bool IsRawStream() const { return demuxer_->GetStartMicroseconds() == platform::kNoTime; }
    bool IsOgg() const { return demuxer_->GetFormatName() == "ogg"; }
    bool LacksContainer() const { return IsRawStream() || demuxer_->GetFormatName() == "m4v"; }
    const std::vector<platform::DemuxerStream>& GetStreams() const;
    bool IsCutByZeros(const platform::Packet& packet) const;
    bool WasNeverWritten(const platform::Packet& packet) const;
    void WatchForHole(int64_t place, int64_t time);
    void WatchClock(int64_t keyTime);
    void NoteMissingFragments(int64_t place, const ReaderTimeRange& range);
    OSStatus ReadPacket(platform::Packet& packet);
    void WatchStream(size_t stream, bool followsGap, int64_t time);
    void NoteMissingEnds();
    void NoteEarlyEndOfAudio();
    bool HasMoreBlocks() const;
    bool IsFollowedByFile() const;
    void NoteEndOfFile();

    struct PlacedBytes {
        int64_t place, size;
    };
    /// What was read since the last jump.
    struct Progress {
        int64_t start = 0;
        int64_t time = 0;            // the end of the latest packet
        int64_t otherAudioEnd = 0;   // up to where audio that isn't chosen was met
        int64_t packetEnd = 0;       // stated by the packets; some pass the end of a file that was cut
        int64_t position = -1;       // the end of the packet that lies last in the file
        int64_t place = -1;          // of the leading stream's last packet in the file
        int64_t frameSize = 1;       // of that packet
        int64_t placeTimes[2] = {};  // when its frames begin, and those of the place before
        int64_t packetPlace = -1;    // of the last packet that has one
        int64_t keyTimes[2] = {INT64_MIN, INT64_MIN};  // of the leading stream's last key frames
        std::vector<PlacedBytes> packets = {};         // from `place` on
        bool isLastPacketCut = false, isFromStart = false;
        bool isCutByZeros = false;  // the last packet
        RawStreamWatch rawStream = {};
        size_t link = 0;                            // of a chain
        ReaderTimeRange lastSilence = {};           // when no stream had anything
        std::map<size_t, int64_t> streamEnds = {};  // when the last packet of each begins
    } progress_;
    struct ChosenStream {
        int32_t index, timeFactor;
        TrackSegment place;  // only one: the demuxer can't jump for a track alone
        std::shared_ptr<const SourceSegment> segment = nullptr;
        size_t link = SIZE_MAX;  // of a chain: the one for which the segment was made
        int64_t header = 0;      // of an MP4 stream: that one
    };
    void Open();
    void FollowLink(ChosenStream& chosen);
    void FollowSampleRate(ChosenStream& chosen);
    void FollowHeader(ChosenStream& chosen, int64_t position);

    std::shared_ptr<CFragmentedFile> file_;
    std::unique_ptr<platform::Demuxer> demuxer_;
    std::map<int64_t, std::vector<platform::DemuxerStream>> otherStreams_;  // by the place of their header
    std::unique_ptr<OggChain> chain_;  // where there is one, it gives the packets
    std::optional<OggLink> oggLink_;   // those of other Ogg films
    std::vector<ChosenStream> chosen_;
    int64_t duration_ = 0;
    int64_t statedSize_ = 0;    // of the file; 0 unknown
    bool lacksMiddle_ = false;  // the file is shorter than that, though its end is there
    bool lacksFooter_ = false;  // the end of an MXF file with one stream was never written
    bool isFresh_ = true;       // stands at the very start
};
