// The conversion run: rows become files, one after another, or all of them one file.
#pragma once

#include "conversion/items/KavelAssetGroup.h"
#include "conversion/pictures/CoverArt.h"
#include "conversion/run/EncodingSpeed.h"
#include "conversion/run/FollowUps.h"
#include "conversion/run/KavelEncoderThread.h"
#include "conversion/run/OutputLocation.h"
#include "core/text/TCFString.h"
#include "core/threads/MainThread.h"

#include <mutex>

struct ConversionProgress {
    size_t row = 0;                                    // being converted, from 0
    double done = 0;                                   // of the row, 0 to 1
    double secondsDone = 0;                            // of its material
    double runDone = 0;                                // of all rows, 0 to 1
    int framesPerSecond = 0;                           // 0 while nothing can be said
    double speedFactor = 0;                            // seconds of material in a second; 0 likewise
    std::optional<double> secondsLeft = std::nullopt;  // of all rows
    TCGImage preview = {};                             // a new picture now and then
};

/// What the run tells and asks: a window's part, or a terminal's. Called on the main thread.
class ConversionRunClient {
public:
    virtual ~ConversionRunClient() = default;
    /// The run is about to end because of this item, or to ask about it; what is wrong follows.
    virtual void RowFailed(size_t /*row*/, const KavelAsset& /*item*/) {}
    /// An error has ended the run.
    virtual void ShowMessage(const TCFString& message, const TCFString& explanation) = 0;
    /// The row isn't begun, because there is no folder for it or nothing to convert.
    virtual void ShowRefusal(const TCFString& message, const TCFString& explanation) {
        ShowMessage(message, explanation);
    }
    /// The result may be too large for the volume; true converts all the same.
    virtual bool AskWhetherToGoOn(const TCFString& message, const TCFString& explanation) = 0;
    virtual void JobStarted(size_t /*row*/, const TFSSpec& /*output*/) {}
    virtual void ProgressChanged(const ConversionProgress&) {}
    /// With 0 the output is there, perhaps under another name than at the start; also after a stop that keeps
    /// what there is (kErrEndOfFile).
    virtual void JobEnded(size_t /*row*/, const TFSSpec& /*output*/, OSStatus /*status*/) {}
    /// After a job: its result lacks something of a source. The run goes on.
    virtual void ShowLoss(const TCFString& message, const TCFString& explanation) {
        ShowMessage(message, explanation);
    }

    // A result's preset may send it on. The next job waits for the upload's end, and follows a failure too.
    virtual void UploadChanged(size_t /*row*/, const UploadProgress&) {}
    virtual void UploadFailed(const TCFString& message, const TCFString& explanation) {
        ShowMessage(message, explanation);
    }

    /// The first rows are done; a failed or stopped one stays. 0, or what ended the run.
    virtual void RunEnded(OSStatus status, size_t rowsDone) = 0;
};

/// The outside world, for tests to replace.
struct ConversionWorld {
    std::function<double()> now = GetCurrentAbsoluteTime;
    /// Asked before each job: the chosen folder may have been renamed during the one before.
    std::function<OutputPreferences()> getOutputPreferences = OutputPreferences::Load;
    std::function<int64_t(const TFSSpec&)> getFreeBytes = GetVolumeFreeBytes;
    std::function<bool(const TFSSpec&)> hasFileSizeLimit = VolumeHasFileSizeLimit;
    std::function<void(KavelEncoderJob)> startJob;  // by default a thread of its own
};

/// Main thread. The rows stay as they are while it runs. The client may run a loop inside any call.
class ConversionRun : private LPeriodical {
public:
    using Rows = std::vector<std::unique_ptr<KavelAssetGroup>>;

    ConversionRun(Rows& rows, ConversionRunClient& client, ConversionWorld world = {});
    ~ConversionRun() override;

    bool joinMode = false;     // all rows into one file
    bool showPreviews = true;  // during the conversion
    KeptFiles keptFiles;       // the run adds the sources of all rows, and its results

    void StartEncoding();
    bool IsConverting() const { return state_ != State::kIdle; }
    /// Ends the run soon. What was written so far is thrown away, or becomes a complete file.
    void StopEncoding(bool keepPartialOutput);

private:
    enum class State { kIdle, kBetweenJobs, kExporting, kFollowingUp };
    struct JobItem {
        size_t row;
        KavelAsset* item;
    };

    void Tick() override;
    void EncodeNext();
    void PrepareJob();
    void KeepSources();
    bool CheckSources();
    bool CheckRoom();
    void Refuse(const TCFString& message);
    void StartJob(bool replacesOutput);
    void ShowProgress();
    void JobHasEnded();
    const JobItem& FindFailedItem(OSStatus status) const;
    void ShowLosses();
    void WatchFollowUp();
    void EndRun();
    void ShowConversionErrorAlert(OSStatus code);
    double SumDurations(size_t from, size_t to) const;  // of the rows, seconds

    static OSErr ExportProgressProc(Movie*, int16_t message, int16_t, int32_t percentDone, void* run);
    static void PreviewCallback(const void* picture, OSType format, int32_t width, int32_t height,
                                int32_t rowBytes, double pixelRatio, void* run, int32_t, int32_t frames);

    Rows& rows_;
    ConversionRunClient& client_;
    ConversionWorld world_;
    State state_ = State::kIdle;
    size_t nextRow_ = 0;      // behind those of the current job
    size_t firstJobRow_ = 0;  // of the current job
    std::vector<JobItem> jobItems_;
    TFSSpec jobOutput_;
    std::unique_ptr<CoverArtTask> cover_;
    FollowUps followUps_;
    bool refused_ = false;  // the person was told why and the run ends
    double earlierJobsTime_ = 0, jobBeginTime_ = 0, lastStatisticsTime_ = 0, lastPreviewTime_ = 0;
    EncodingSpeed speed_;
    ConversionProgress progress_;

    // What the job's thread writes, and reads.
    KavelExportReport report_;
    std::atomic<bool> jobRunning_ = false;
    std::atomic<OSStatus> lastError_ = noErr;
    std::atomic<float> fraction_ = 0;
    std::atomic<int32_t> frames_ = 0;
    std::atomic<double> firstFrameTime_ = 0;
    std::atomic<bool> cancelRequested_ = false, keepPartialOutput_ = false, wantsPreview_ = false;
    std::mutex previewMutex_;
    TCGImage preview_;  // one picture; the job never waits for it to be taken
};

ConversionErrorText DescribeConversionError(OSStatus code, const TCFString& film);
