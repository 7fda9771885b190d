// A conversion job: one row, or several joined ones, into one output file, on a thread of its own.
#pragma once

#include "conversion/EncoderComponent.h"
#include "core/text/TCFString.h"
#include "core/threads/LXThread.h"

/// What a job is told, and where it tells how it went. The items' movies and metadata stay as they are until
/// it ended.
struct KavelEncoderJob {
    std::vector<KavelEncoderSource> sources;
    TCFString name;
    TFSSpec output;
    bool replacesOutput = false;
    std::shared_future<std::vector<uint8_t>> coverArt;
    KavelFrameProc frameProc;
    KavelSettings settings;
    std::atomic<bool>* running = nullptr;     // cleared last
    std::atomic<OSStatus>* result = nullptr;  // stored before
    KavelExportReport* report = nullptr;      // likewise
    MovieProgressProc progressProc = nullptr;
    void* progressRefCon = nullptr;
    KavelPreviewProc previewProc;
    std::shared_ptr<const void> owner;  // of all that these lead to
};

class KavelEncoderThread : public LXThreadRunner {
public:
    explicit KavelEncoderThread(KavelEncoderJob job) : LXThreadRunner("encoder"), job_(std::move(job)) {}
    ~KavelEncoderThread() override;
    void Run() override;

private:
    OSStatus Encode();
    OSStatus ExportSources(KavelExportComponent& component);

    KavelEncoderJob job_;
};
