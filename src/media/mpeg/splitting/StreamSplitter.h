// Cuts one stream into access units, also where it goes on in another codec: joined recordings do, and now
// and then a broadcast.
#pragma once

#include "media/mpeg/AccessUnitSplitter.h"

#include <deque>
#include <memory>
#include <utility>
#include <vector>

class StreamSplitter {
public:
    explicit StreamSplitter(OSType codec);

    void Add(const MPSPacket& packet);
    void Finish();
    void Restart();

    bool HasUnit() const { return !lastUnits_.empty() || splitter_->HasUnit(); }
    AccessUnit TakeUnit();
    bool EndsTorn() const { return splitter_->EndsTorn(); }
    int64_t GetNextPosition() const {
        return isUnknown_ && !pieces_.empty() ? pieces_[0].packet.position : splitter_->GetNextPosition();
    }

    OSType GetCodec() const { return lastUnits_.empty() ? codec_ : lastCodec_; }  // of the next unit
    /// How much data so far was of no codec that is known here.
    int64_t GetUnknownBytes() const { return unknownBytes_; }

private:
    /// A packet that was kept.
    struct Piece {
        MPSPacket packet;
        size_t start, size;  // of its payload in `bytes_`
        bool beginsSource;
    };

    void Forget();
    void BeginSource(int64_t start);
    void FollowTables(const MPSPacket& packet);
    void FollowSequence(const MPSPacket& packet);
    void LookForCodec();
    size_t FindStartOfCodec() const;
    OSType FindCodec(size_t first) const;
    void ChangeCodec(OSType codec, size_t first);
    void EndCodec(size_t foreignBytes);
    MPSPacket GetPacket(size_t index) const;

    const OSType firstCodec_;
    int32_t newKey_ = av::kStreamNone;    // by the tables
    std::pair<int32_t, int32_t> source_;  // its PID, and the recordings before it
    uint32_t losses_ = 0;                 // of packets, before the last one
    OSType sequence_ = 0;                 // whose headers the last PES packet began with; 0 none
    int64_t lastSequence_ = -1;           // where the last ones of its own codec came
    bool isUnknown_ = false;              // they don't tell the codec: its data must, before they are cut
    OSType codec_;
    std::unique_ptr<AccessUnitSplitter> splitter_;
    int64_t unknownBytes_ = 0;
    std::deque<AccessUnit> lastUnits_;  // of the codec before
    OSType lastCodec_ = 0;
    bool isForeign_ = false;  // the stream went on in a codec that can't be cut
    bool isTorn_ = false;     // a source begins within a picture, up to the next one

    // What came since the last unit.
    std::vector<Piece> pieces_;
    std::vector<uint8_t> bytes_;
    size_t amount_ = 0, nextLook_ = 0;
};
