// Indexes the source of an item on a thread of its own, so that a slow disc doesn't hold the window.
#pragma once

#include "core/threads/BackgroundTask.h"
#include "preview/index/GorimMPEGParserBase.h"

#include <atomic>

class KavelAsset;

class KavelMPEGParserTask {
public:
    /// Begins at once. Throws kErrNoUsableStream for an item that is no program or transport stream.
    explicit KavelMPEGParserTask(const KavelAsset& item);
    ~KavelMPEGParserTask() { work_->stop.request_stop(); }

    double GetProgress() const { return work_->progress; }
    bool IsDone() const { return task_->IsDone(); }
    /// When it is done. Throws what kept it from reading the source.
    std::unique_ptr<MPEGStreamInfo> GetIndex();

private:
    /// Shared with the thread, for which nobody waits.
    struct Work {
        std::stop_source stop;
        std::atomic<double> progress = 0;
        std::unique_ptr<MPEGStreamInfo> index;
    };
    const std::shared_ptr<Work> work_ = std::make_shared<Work>();
    std::optional<BackgroundTask<OSStatus>> task_;
};
