// What the streams of a program are, by the stream types and descriptors of its program map table.
#pragma once

#include "Lib/AV/ts/StreamEntry.h"

#include <vector>

/// One entry for each stream of the PMT section, in its order. The section is given from the table id on,
/// with or without its CRC; what is cut off is left out. With the fallback a program without video takes its
/// last unknown stream of type 0x80 for MPEG video.
std::vector<AVStreamPIDEntry> BuildPMTStreamList(std::span<const uint8_t> section,
                                                 bool privateVideoFallback = true);
