// Recordings that were split into several files, wherever that fell: between key pictures, inside of packets.
#pragma once

#include "core/files/TFSSpec.h"

#include <cstdint>
#include <span>
#include <vector>

/// The next file goes on where this one ends: the pictures' timestamps do, and no packet is missing between.
/// False for raw streams, which have neither. Whoever makes a stream of each piece numbers its packets anew.
bool IsContinuedBy(const TFSSpec& piece, const TFSSpec& next);

/// The last of these files does that in a raw stream: the others end within a picture that is whole only
/// together with it.
bool GoesOnInPicture(std::span<const TFSSpec> pieces);

/// Where a piece lies in the film of all, in 90 kHz ticks.
struct PieceTime {
    int64_t begin = 0;  // the pieces share the film without gaps
    int64_t zero = 0;   // the piece's own time 0: the first picture that it can show without the one before
};
/// One more than there are pieces: the last is the film's end.
std::vector<PieceTime> FindPieceTimes(std::span<const TFSSpec> pieces, int32_t program);
