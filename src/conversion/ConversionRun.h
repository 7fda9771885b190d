// The conversion run: rows become files, one after another, or all of them one file.
#pragma once

#include "conversion/EncodingSpeed.h"
#include "conversion/KavelAssetGroup.h"
#include "conversion/KavelEncoderThread.h"
#include "conversion/OutputLocation.h"
#include "core/MainThread.h"

#include <mutex>

struct ConversionProgress {
    size_t row = 0;                                    // being converted, from 0
    double done = 0;                                   // of the row, 0 to 1
    double secondsDone = 0;                            // of its material
    double runDone = 0;                                // of all rows, 0 to 1
    int framesPerSecond = 0;                           // 0 while nothing can be said
    std::optional<double> secondsLeft = std::nullopt;  // of all rows
    TCGImage preview = {};                             // a new picture now and then
};

/// What the run tells and asks: a window's part, or a terminal's. Called on the main thread.
class ConversionRunClient {
public:
    virtual ~ConversionRunClient() = default;
    virtual void ShowMessage(const TCFString& message, const TCFString& explanation) = 0;
    /// The result may not fit the volume's rules; true converts all the same.
    virtual bool AskWhetherToGoOn(const TCFString& message, const TCFString& explanation) = 0;
    virtual void JobStarted(size_t /*row*/, const TFSSpec& /*output*/) {}
    virtual void ProgressChanged(const ConversionProgress&) {}
    /// With 0 the output is there; also after a stop that keeps what there is (-39).
    virtual void JobEnded(size_t /*row*/, const TFSSpec& /*output*/, OSStatus /*status*/) {}

    // What follows a conversion, such as an upload: the next job waits for its end.
    virtual bool StartFollowUp(KavelAsset& /*item*/, const TFSSpec& /*output*/, bool /*last*/) {
        return false;
    }
    virtual bool IsFollowUpActive() { return false; }
    virtual void CancelFollowUp() {}

    /// The first rows are done; a failed or stopped one stays. 0, or what ended the run.
    virtual void RunEnded(OSStatus status, size_t rowsDone) = 0;
};

/// The outside world, for tests to replace.
struct ConversionWorld {
    std::function<double()> now = GetCurrentAbsoluteTime;
    std::function<int64_t(const TFSSpec&)> getFreeBytes = GetVolumeFreeBytes;
    std::function<bool(const TFSSpec&)> hasFileSizeLimit = VolumeHasFileSizeLimit;
    std::function<void(KavelEncoderJob)> startJob;  // by default a thread of its own
};

/// Main thread. The rows stay as they are while it runs.
class ConversionRun : private LPeriodical {
public:
    using Rows = std::vector<std::unique_ptr<KavelAssetGroup>>;

    ConversionRun(Rows& rows, ConversionRunClient& client, ConversionWorld world = {});
    ~ConversionRun() override;

    bool joinMode = false;     // all rows into one file
    bool showPreviews = true;  // during the conversion
    OutputPreferences output = OutputPreferences::Load();

    void StartEncoding();
    bool IsConverting() const { return state_ != State::kIdle; }
    /// Ends the run soon. What was written so far is thrown away, or becomes a complete file.
    void StopEncoding(bool keepPartialOutput);

private:
    enum class State { kIdle, kExporting, kFollowingUp };

    void Tick() override;
    void EncodeNext();
    void StartJob(size_t lastRow);
    bool FitsVolume(const KavelAsset& item, const TFSSpec& output);
    bool ReserveOutput();
    void ReleaseOutput();
    void ShowProgress();
    void JobHasEnded();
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
    TFSSpec jobOutput_;
    bool hasReserved_ = false;  // an empty file stands there
    bool refused_ = false;      // the person was told why and the run ends
    double earlierJobsTime_ = 0, jobBeginTime_ = 0, lastStatisticsTime_ = 0, lastPreviewTime_ = 0;
    EncodingSpeed speed_;
    ConversionProgress progress_;

    // What the job's thread writes, and reads.
    std::atomic<bool> jobRunning_ = false;
    std::atomic<OSStatus> lastError_ = noErr;
    std::atomic<float> fraction_ = 0;
    std::atomic<int32_t> frames_ = 0;
    std::atomic<double> firstFrameTime_ = 0;
    std::atomic<bool> cancelRequested_ = false, keepPartialOutput_ = false, wantsPreview_ = false;
    std::mutex previewMutex_;
    TCGImage preview_;  // one picture; the job never waits for it to be taken
};

/// What to tell the person of a conversion's failure.
struct ConversionErrorText {
    TCFString message, explanation;
};
ConversionErrorText DescribeConversionError(OSStatus code);
