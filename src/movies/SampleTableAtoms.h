// The tables of a track's 'stbl' atom become a sample table.
#pragma once

#include "movies/SampleTable.h"

#include <memory>

/// Throws kErrCannotGrow when the tables claim more entries than that, kErrNoUsableStream when they are
/// wrong. A `sampleDuration` replaces those of the tables; then audio samples follow each other at their own
/// length.
std::shared_ptr<const SampleTable> ReadSampleTables(std::span<const uint8_t> stbl, uint32_t handlerType,
                                                    size_t maxEntries, int32_t sampleDuration = 0);

/// How many samples of constant size make a packet of audio that a decoder can start with, and how long it
/// is.
struct AudioPacketLayout {
    int32_t samples = 1, bytes = 1;
};
AudioPacketLayout GetAudioPacketLayout(const Handle& soundDescription, int32_t statedSampleSize = 0);
