// The tables of a track's 'stbl' atom become a sample table.
#pragma once

#include "core/files/TFSSpec.h"
#include "movies/SampleTable.h"

#include <memory>

/// Where the chunks of all tracks lie in the movie's own file. They lie side by side, so bytes that no table
/// accounts for tell samples whose sizes were lost from those that never had any bytes.
class ChunkPlaces {
public:
    /// The body of the 'moov' atom lives as long as this.
    ChunkPlaces(std::span<const uint8_t> moov, TFSSpec file) : moov_(moov), file_(std::move(file)) {}
    /// Where the next chunk begins behind one that lies there; behind the last one the end of the atom around
    /// it.
    int64_t FindNext(int64_t start, int64_t end);

private:
    void ReadStarts();

    std::span<const uint8_t> moov_;
    TFSSpec file_;
    std::vector<int64_t> starts_;  // in order; read when somebody asks for the first time
};

/// Throws kErrCannotGrow when the tables claim more entries than that. Ends at the first chunk that can't be
/// true. A `sampleDuration` replaces those of the tables; then audio samples follow each other at their own
/// length.
std::shared_ptr<const SampleTable> ReadSampleTables(std::span<const uint8_t> stbl, uint32_t handlerType,
                                                    ChunkPlaces& places, size_t maxEntries,
                                                    int32_t sampleDuration = 0);

/// Sizes, durations and chunks each count a track's samples. One of them may be damaged, and is outvoted.
int64_t CountStatedSamples(std::span<const uint8_t> stbl);

/// How many samples of constant size make a packet of audio that a decoder can start with, and how long it
/// is.
struct AudioPacketLayout {
    int32_t samples = 1, bytes = 1;
};
AudioPacketLayout GetAudioPacketLayout(const Handle& soundDescription, int32_t statedSampleSize = 0);
