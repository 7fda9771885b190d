// One export from its sources to the finished file.
//
// Five threads work side by side, each a step ahead of the next: one reads and decodes, one prepares the
// pictures, one encodes them, one does the audio, and the calling thread writes the file, reports and hears
// whether to stop.
#pragma once

#include "contract/KavelEncoder.h"
#include "movies/decode/FrameReader.h"

#include <functional>

struct ExportSource {
    std::function<std::unique_ptr<FrameReader>(const ReaderOptions&)> open;
    ReaderOptions options;
    size_t pieces = 1;  // of the job's sources that it stands for
};

struct ExportOrder {
    KavelParams params{};
    OSType encoderChoice = 0;
    std::function<std::vector<ExportSource>()> findSources;  // on the reading thread: it may look into files
    TFSSpec output;
    bool replaces = true;
    std::vector<uint8_t> metadata;  // a 'meta' atom, or nothing
    uint64_t creationTime = 0;      // seconds since 1904; 0: now
    std::shared_future<std::vector<uint8_t>> coverArt;
    KavelFrameProc frameProc;
    std::shared_ptr<Movie> movie;  // for the progress procedure
    MovieProgressProc progressProc = nullptr;
    void* progressRefCon = nullptr;
    KavelPreviewProc previewProc;
};

/// 0 and kErrEndOfFile (stopped, but complete) leave the output in its place; anything else leaves what was
/// there before.
OSStatus RunExport(const ExportOrder& order, KavelExportReport& report);
