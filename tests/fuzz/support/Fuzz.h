// What fuzz targets share. A target is one file, tests/fuzz/NAME.cpp, run by ./test --fuzz NAME SECONDS. Its
// comment lines that begin with "$ " are shell commands that make its first inputs in an empty folder; they
// know `ff` (ffmpeg) and its tiny inputs: video $V, audio $A and a Blu-ray subtitle $S.
#pragma once

#include "core/Errors.h"
#include "core/files/TFSSpec.h"
#include "support/Tools.h"

#include <span>

/// The target's own.
void Fuzz(std::span<const uint8_t> bytes);

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    try {
        Fuzz({data, size});
    } catch (const LException&) {
        // That is how bad input is refused.
    }
    return 0;
}

/// The bytes as a file of that name, in a folder of this process.
inline TFSSpec MakeInputFile(const std::string& name, std::span<const uint8_t> bytes) {
    static const ScratchFolder folder;
    std::filesystem::create_directories(std::filesystem::path(folder / name).parent_path());
    WriteWholeFile(folder / name, {bytes.begin(), bytes.end()});
    return TFSSpec(folder / name);
}
