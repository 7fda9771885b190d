// Indexes the source of an item on a thread of its own, so that a slow disc doesn't hold the window.
#pragma once

#include "preview/index/GorimMPEGParserBase.h"

#include <atomic>
#include <thread>

class KavelAsset;

class KavelMPEGParserTask {
public:
    /// Begins at once. Throws kErrNoUsableStream for an item that is no program or transport stream.
    explicit KavelMPEGParserTask(const KavelAsset& item);

    double GetProgress() const { return progress_; }
    bool IsDone() const { return isDone_; }
    /// When it is done. Throws what kept it from reading the source.
    std::unique_ptr<MPEGStreamInfo> GetIndex();

private:
    std::atomic<double> progress_ = 0;
    std::atomic<bool> isDone_ = false;
    OSStatus status_ = noErr;
    std::unique_ptr<MPEGStreamInfo> index_;
    std::jthread thread_;  // is stopped when the task ends
};
