/*
 * Indexes a source in a background task and hands over its movie. The task shares ownership of the
 * Work object, so it can outlast the OwnReaderIndexing that started it, whose destructor just
 * raises isCancelled. Progress is atomic and can be read meanwhile; the result isn't, and
 * TakeResult moves it out after the task has ended.
 */
#include "conversion/items/OwnReaderIndexing.h"

#include "core/Errors.h"
#include "import/SourceOpening.h"
#include "platform/base/FileWatch.h"
#include "platform/base/ReadCancellation.h"

namespace {

OSStatus Index(const TFSSpec& source, std::atomic<double>& progress, OwnReaderIndexing::Result& result) {
    constexpr int32_t kMilliseconds = 50;  // between two looks at the progress
    const std::unique_ptr<COwnReader> reader = COwnReader::ForSource(source);
    // Without a reader of our own the movie is opened directly; info and progress then keep their
    // initial values.
    if (!reader) return OpenMovieFromSource(source, result.movie);
    if (const OSStatus status = reader->Open(1)) return status;
    while (reader->IsScanning()) {
        if (const OSStatus status = reader->ContinueScanning(kMilliseconds)) return status;
        progress = reader->GetScanProgress();
    }
    if (const OSStatus status = reader->BuildMovie(result.movie)) return status;
    return reader->GetStreamInfo(result.info);
}

}  // namespace

// The lambda copies work_ while task_ is built, so work_ must stay declared ahead of task_.
OwnReaderIndexing::OwnReaderIndexing(const TFSSpec& source)
    : task_("indexing", [work = work_, source](const IsCancelled&) {
          const platform::ReadCancellation cancellation(work->isCancelled);
          const platform::FileWatch watch;  // passes over bad places; the conversion tells of them
          const OSStatus status = Index(source, work->progress, work->result);
          // If places were unreadable, a missing stream is put down to them and reported as a read
          // error.
          return status == kErrNoUsableStream && !watch.GetUnreadableFiles().empty() ? kErrRead : status;
      }) {}

OwnReaderIndexing::Result OwnReaderIndexing::TakeResult() {
    // Waits if the task is still running, so ask IsDone first.
    if (const OSStatus status = task_.GetResult().get()) ThrowLException(status);
    return std::move(work_->result);
}
