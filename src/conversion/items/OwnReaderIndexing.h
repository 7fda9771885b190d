// Builds a source's movie on a thread of its own. One of our own readers indexes the source to its end for
// that.
#pragma once

#include "core/threads/BackgroundTask.h"
#include "import/readers/COwnReader.h"
#include "movies/Movie.h"

#include <atomic>

/// Begins at once; destroying it ends the reading and waits for nothing.
class OwnReaderIndexing {
public:
    struct Result {
        ImporterMovieInfo info;
        std::unique_ptr<Movie> movie;
    };

    explicit OwnReaderIndexing(const TFSSpec& source);
    ~OwnReaderIndexing() { work_->isCancelled = true; }

    double GetProgress() const { return work_->progress; }
    bool IsDone() const { return task_.IsDone(); }
    /// When it is done; throws what kept it from reading the source.
    Result TakeResult();

private:
    struct Work {
        std::atomic<bool> isCancelled = false;
        std::atomic<double> progress = 0;
        Result result;
    };
    const std::shared_ptr<Work> work_ = std::make_shared<Work>();
    BackgroundTask<OSStatus> task_;
};
