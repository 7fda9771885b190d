// Takes program, transport and elementary streams apart into the packets of their streams.
#pragma once

#include "core/files/CBigFile.h"
#include "media/discs/CFileRangeList.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "media/mpeg/demuxing/ProgramFollower.h"
#include "media/mpeg/demuxing/ProgramPacketReader.h"
#include "media/mpeg/demuxing/SoundFollower.h"
#include "media/mpeg/demuxing/StreamChanges.h"
#include "media/mpeg/timestamps/SourceClock.h"
#include "media/mpeg/timestamps/TimestampRepair.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <stop_token>
#include <vector>

/// A piece of one stream's data; the payload is valid until the next call. In program streams sub-streams
/// have no headers either.
struct MPSPacket : PESPiece {
    int32_t streamID = 0;        // PID; program streams: PES stream id, or 0x100 + sub-stream id
    int32_t pid = 0;             // of a transport stream: under which the stream goes on here
    int32_t joints = 0;          // of recordings, up to here
    int64_t recordingStart = 0;  // the place where the last joint showed first
    int64_t position = 0;        // of the pack or packet in the presented stream
    ClockReading clock{};
    /// What the stream is by a transport stream's tables or a program stream's ids, where it has begun as
    /// something else.
    int32_t newKey = av::kStreamNone;
    bool isKeyOfPacket = false;  // tables may come behind the first packets
};

/// Positions count in the stream as the file presents it: 188-byte packets, joined set parts, ranges put
/// together.
class CMPSDemuxer {
public:
    using Layout = ContainerKind;
    static constexpr int32_t kElementaryStreamID = 0xE0;

    CMPSDemuxer();
    explicit CMPSDemuxer(std::shared_ptr<CBigFile> openFile);  // throws the file's error
    virtual ~CMPSDemuxer();
    CMPSDemuxer(const CMPSDemuxer&) = delete;

    /// Opens the source, or uses the open file.
    OSStatus Open(const TFSSpec& source, const CFileRangeList& ranges = {},
                  std::shared_ptr<CBigFile> openFile = nullptr);
    Layout GetLayout() const { return layout_; }
    const std::shared_ptr<CBigFile>& GetFile() const { return file_; }

    int64_t GetFileSize() const { return fileSize_; }
    /// Moves the read position: in transport streams to a whole packet, in program streams to the next pack.
    virtual void Seek(int64_t position);

    /// After a jump: looks for the packets that came last before it, so that what is missing in between
    /// shows.
    void RecallPackets(std::span<const int32_t> streamIDs);

    /// Only packets of these streams are delivered; all when none was ever chosen.
    void SelectStreams(std::span<const int32_t> streamIDs);
    /// The next packet of the chosen streams, in the order of the file; false at the end. Scrambled and
    /// broken packets are passed over; a read error is thrown.
    bool ReadNextPacket(MPSPacket& packet);
    /// Of all packets that it delivers.
    void RepairTimestamps(const TimestampRepair& repair) { repair_ = repair; }
    const TimestampRepair& GetTimestampRepair() const { return repair_; }
    /// Reading ends here, also where no packet comes; seeking looks for a pack no farther. For probes, which
    /// must not walk through a whole file.
    void SetEnd(int64_t position) { end_ = position; }
    /// Once it is asked to stop, reading fails with kErrCancelled, also in a long stretch without packets.
    void SetStopToken(std::stop_token stop) { stop_ = std::move(stop); }
    /// Is called before each read of the file, so also in such a stretch.
    void SetReadObserver(std::function<void()> observer) { readObserver_ = std::move(observer); }
    /// Where reading goes on.
    int64_t GetPosition() const { return windowPosition_; }

    /// Where the ranges begin that the source is put together from; one 0 without ranges.
    const std::vector<int64_t>& GetRangeStarts() const { return rangeStarts_; }
    /// Of the chosen streams, as far as it was read.
    const StreamChanges& GetStreamChanges() const { return streamChanges_; }
    /// How many packets were passed over so far because they are scrambled. Damage makes some look so.
    int64_t GetScrambledPackets() const { return scrambledPackets_; }
    /// How many bytes were passed over so far because they belong to no packet, or are scrambled packets of
    /// the chosen streams in a transport stream.
    int64_t GetUnreadableBytes() const { return unreadableBytes_; }
    int64_t GetUnreadableEnd() const { return unreadableEnd_; }  // of the last of them
    /// Where a transport stream's table of programs lies in front of which others are missing: the last one.
    int64_t GetTableBehindLoss() const { return tableBehindLoss_; }
    /// In program streams, which have no tables to follow: how much audio, of streams that didn't accompany
    /// the chosen one, came where long stretches had none of it.
    int64_t GetOtherAudioBytes() const { return otherAudioBytes_; }
    /// How many bytes of the program's other audio came at most between two packets of the chosen one.
    int64_t GetMostPassedAudio() const { return mostPassedAudio_; }
    /// The program stream's tracks that went on in place of the only chosen one, where recordings were
    /// joined.
    bool WasStandIn(int32_t streamID) const {
        return sound_.follower.GetStandIns().contains(streamID) ||
               pictures_.follower.GetStandIns().contains(streamID);
    }
    /// Where the last packet ended, read so far, that is neither padding nor a table, nor of a recording of
    /// another program.
    int64_t GetContentEnd() const {
        return areOthersBeside_ ? std::max(contentEnd_, othersEnd_) : contentEnd_;
    }
    /// The file has ended in the middle of a packet, or holds only zeros from there on.
    bool IsLastPacketCut() const { return isLastPacketCut_; }
    /// What came last in place of this transport stream's PES packets is none.
    bool EndsInGarbage(int32_t streamID) const;
    /// The data rate of the last pack header is that of an HD DVD: LPCM then has another form.
    bool IsHighRate() const { return isHighRate_; }

private:
    struct PIDState {
        bool selected = true;
        int32_t streamID = -1;  // as which it was selected, when that isn't its PID
        int32_t newKey = av::kStreamNone;
        PESReader reader;
    };

    bool ReadAnyPacket(MPSPacket& packet);
    bool ReadTransportPacket(MPSPacket& packet);
    bool EndsInZeros() const;
    void FollowProgram();
    bool TakeTransportPacket(const uint8_t* bytes, int64_t position, MPSPacket& packet);
    void NoteContent(int pid);
    void WatchProgramTable(int counter, int64_t position);
    bool TellsClock(int pid) const;
    bool HasJustLeapt() const;
    bool BeginsRecording(int64_t position);
    void NoteJoint(int64_t position);
    int64_t GetLongestHole() const;
    bool ReadProgramPacket(MPSPacket& packet);
    void WatchRanges();
    void ReadPackHeader(std::span<const uint8_t> bytes);
    /// In program streams, what the chosen stream of a kind goes on as.
    struct Followed {
        SoundFollower follower;
        int32_t standIn = -1;
    };
    void Follow(Followed& followed, int32_t streamID);
    void SetStandIn(Followed& followed, int32_t streamID);
    void WatchAudio(int32_t streamID, size_t length);
    void PassAudio(size_t length);
    bool TakeProgramPacket(std::span<const uint8_t> bytes, MPSPacket& packet);
    bool ReadElementaryPacket(MPSPacket& packet);

    std::span<const uint8_t> FillWindow(size_t least);
    void Consume(size_t count);
    void PassOver(size_t count);
    bool IsSelected(int32_t streamID) const;
    int32_t GetStreamID(int pid) const;

    std::shared_ptr<CBigFile> file_;
    Layout layout_ = Layout::kNone;
    std::stop_token stop_;
    std::function<void()> readObserver_;
    int64_t fileSize_ = 0, end_ = INT64_MAX;

    std::vector<uint8_t> window_;
    size_t windowStart_ = 0, windowEnd_ = 0;  // its unread bytes
    int64_t windowPosition_ = 0;              // of the first of them in the stream

    std::vector<PIDState> states_;  // by stream id
    bool hasChosen_ = false;
    ProgramPacketReader packetReader_;
    ProgramFollower follower_;
    const ProgramFollower::FirstPrograms getFirstPrograms_ = [this] { return ReadPrograms(*file_); };
    StreamChanges streamChanges_;
    Followed sound_, pictures_{SoundFollower(SoundFollower::IsVideo)};
    TimestampRepair repair_;
    std::vector<int64_t> rangeStarts_;  // in the presented stream, ascending
    size_t nextRange_ = 0;
    uint32_t passedRanges_ = 0;  // since the last jump
    int64_t titleDuration_ = 0;  // by a disc's tables; 0 unknown
    SourceClock clock_;
    int64_t clockLeap_ = 0;  // to where a transport stream's clock has leapt; 0 nowhere since a joint
    int64_t leapPosition_ = 0;
    bool isClockNew_ = false;  // since it was told last another recording has begun
    int32_t joints_ = 0;       // of recordings
    int64_t recordingStart_ = 0;
    int64_t lostBeforeClock_ = 0;  // bytes that couldn't be read
    int64_t packPosition_ = 0;
    bool isHighRate_ = false;
    int64_t scrambledPackets_ = 0;
    std::optional<int> tableCounter_;  // of the last packet of the table of programs
    int64_t tableBehindLoss_ = -1;
    int64_t unreadableBytes_ = 0, unreadableEnd_ = 0, otherAudioBytes_ = 0, contentEnd_ = 0;
    int64_t othersStart_ = INT64_MAX, othersEnd_ = 0;  // content of other programs
    bool areOthersBeside_ = false;
    std::set<int32_t> accompanying_, otherAudio_;    // beside the chosen audio, and since its last packet
    size_t audioSinceChosen_ = 0;                    // of those that don't accompany it
    int64_t passedAudio_ = 0, mostPassedAudio_ = 0;  // since the chosen audio's last packet, of all others
    bool hasChosenAudio_ = false;
    bool isLastPacketCut_ = false;
};
