// The tables of a transport stream that tell what is in it: programs, their streams, their names.
#pragma once

#include "Lib/AV/ts/StreamEntry.h"
#include "core/files/CBigFile.h"
#include "core/text/TCFString.h"

#include <map>
#include <vector>

struct TransportTables {
    struct Program {
        int32_t number = 0;
        int32_t pmtPID = -1;
        std::vector<uint8_t> pmt;  // the section; empty when it never came
        std::vector<av::AVStreamPIDEntry> streams;
    };
    std::vector<Program> programs;
    std::map<int32_t, TCFString> names;  // by program number; empty ones left out
    /// The streams that the TV recorder listed; empty in other streams.
    std::vector<av::AVStreamPIDEntry> recordedStreams;
};

/// Reads from the start until all is known, at most some megabytes.
TransportTables ReadTransportTables(CBigFile& stream);
/// Reads less, since it doesn't wait for names.
std::vector<TransportTables::Program> ReadPrograms(CBigFile& stream);
