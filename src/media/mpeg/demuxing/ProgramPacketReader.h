// Takes the PES packets of a program stream apart, also the sub-streams that share private stream 1.
#pragma once

#include "media/mpeg/demuxing/PESReader.h"

class ProgramPacketReader {
public:
    struct Piece : PESPiece {
        int32_t streamID = 0;  // the PES stream id, or 0x100 + sub-stream id
    };
    /// Takes a packet from its start code on. None when it is scrambled, broken or empty.
    std::optional<Piece> Read(std::span<const uint8_t> packet);

    bool IsScrambled() const { return isScrambled_; }  // the last packet

private:
    bool TakeSubstream(Piece& piece);

    bool isScrambled_ = false;
    size_t mlpHeaderLength_ = 6;
    bool hasPlainAC3_ = false;  // the private stream has no sub-streams
};
