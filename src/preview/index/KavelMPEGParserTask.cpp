#include "preview/index/KavelMPEGParserTask.h"

#include "conversion/items/KavelAsset.h"
#include "core/Errors.h"
#include "platform/base/FileWatch.h"

KavelMPEGParserTask::KavelMPEGParserTask(const KavelAsset& item) {
    const KavelAsset::SourceKind kind = item.GetSourceKind();
    if (kind != KavelAsset::kProgramStream && kind != KavelAsset::kTransportStream)
        ThrowLException(kErrNoUsableStream);
    task_.emplace("indexing", [work = work_, source = item.GetSourceSpec(), info = item.GetMPSFileInfo(),
                               ranges = item.GetFileRanges(), file = item.GetOpenFile(),
                               audioID = item.GetSelectedAudioID()](const IsCancelled&) {
        const platform::FileWatch watch;  // passes over bad places
        return CatchStatus("indexing", [&] {
            GorimMPEGParserBase parser;
            parser.SetStopToken(work->stop.get_token());
            parser.Begin(source, info, ranges, file, audioID);
            parser.SetProgressObserver([&] { work->progress = parser.GetProgress(); });
            while (parser.ParseNextBlock()) continue;
            work->index = parser.Finish();
        });
    });
}

std::unique_ptr<MPEGStreamInfo> KavelMPEGParserTask::GetIndex() {
    if (const OSStatus status = task_->GetResult().get()) ThrowLException(status);
    return std::move(work_->index);
}
