#include "preview/index/KavelMPEGParserTask.h"

#include "conversion/items/KavelAsset.h"

KavelMPEGParserTask::KavelMPEGParserTask(const KavelAsset& item) {
    const KavelAsset::SourceKind kind = item.GetSourceKind();
    if (kind != KavelAsset::kProgramStream && kind != KavelAsset::kTransportStream)
        ThrowLException(kErrNoUsableStream);
    thread_ =
        std::jthread([this, source = item.GetSourceSpec(), info = item.GetMPSFileInfo(),
                      ranges = item.GetFileRanges(), file = item.GetOpenFile()](const std::stop_token& stop) {
            status_ = CatchStatus("indexing", [&] {
                GorimMPEGParserBase parser;
                parser.SetStopToken(stop);
                parser.Begin(source, info, ranges, file);
                parser.SetProgressObserver([&] { progress_ = parser.GetProgress(); });
                while (parser.ParseNextBlock()) continue;
                index_ = parser.Finish();
            });
            isDone_ = true;
        });
}

std::unique_ptr<MPEGStreamInfo> KavelMPEGParserTask::GetIndex() {
    if (status_ != noErr) ThrowLException(status_);
    return std::move(index_);
}
