// The conversion run: rows become files, one after another, or all of them one file.
#pragma once

#include "conversion/DiskPatience.h"
#include "conversion/items/KavelAssetGroup.h"
#include "conversion/pictures/CoverArt.h"
#include "conversion/run/ConversionReports.h"
#include "conversion/run/DiskLook.h"
#include "conversion/run/EncodingSpeed.h"
#include "conversion/run/FollowUps.h"
#include "conversion/run/KavelEncoderThread.h"
#include "conversion/run/OutputLocation.h"
#include "conversion/run/RoomCheck.h"
#include "conversion/run/UnsentResult.h"
#include "core/text/TCFString.h"
#include "core/threads/MainThread.h"
#include "platform/base/FileCalls.h"
#include "platform/desktop/AwakeLock.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <set>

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

    // Before the first film. Nobody is asked anything later.
    /// A volume may have too little room; true converts all the same.
    virtual bool AskWhetherToGoOn(const TCFString& message, const TCFString& explanation) = 0;
    /// Passwords are needed for uploads. True when somebody is there who can unlock the keyring.
    virtual bool MayUnlockKeyring() { return false; }

    /// As soon as it is known; the run goes on with the next film.
    virtual void Report(const ConversionReport& report) = 0;
    /// Again and again while the disk with that file or folder doesn't answer.
    virtual void WaitingForDisk(const TCFString& /*name*/) {}
    virtual void JobStarted(size_t /*row*/, const TFSSpec& /*output*/) {}
    virtual void ProgressChanged(const ConversionProgress&) {}
    /// With 0 the output is there, perhaps under another name than at the start; also after a stop that keeps
    /// what there is (kErrEndOfFile).
    virtual void JobEnded(size_t /*row*/, const TFSSpec& /*output*/, OSStatus /*status*/) {}
    /// A result's preset may send it on. The next job waits for the upload's end.
    virtual void UploadChanged(size_t /*row*/, const UploadProgress&) {}

    /// 0 when all is done; kErrCancelled after a stop or a refusal; else why the first of the films wasn't
    /// converted, or when all were, why the first of them wasn't uploaded. A row that isn't done stays.
    virtual void RunEnded(OSStatus status, const std::vector<bool>& areRowsDone) = 0;
};

/// The outside world, for tests to replace.
struct ConversionWorld {
    std::function<double()> now = GetCurrentAbsoluteTime;
    /// Asked before each job: the chosen folder may have been renamed during the one before.
    std::function<OutputPreferences()> getOutputPreferences = OutputPreferences::Load;
    std::function<int64_t(const TFSSpec&)> getFreeBytes = GetVolumeFreeBytes;
    std::function<bool(const TFSSpec&)> hasFileSizeLimit = VolumeHasFileSizeLimit;
    std::function<void(KavelEncoderJob)> startJob;  // by default a thread of its own
    DiskPatience diskPatience = {};
};

/// Main thread. While it runs rows may be added behind the others, and none goes. The client may run a loop
/// inside any call.
class ConversionRun : private LPeriodical {
public:
    using Rows = std::vector<std::unique_ptr<KavelAssetGroup>>;

    ConversionRun(Rows& rows, ConversionRunClient& client, ConversionWorld world = {});
    ~ConversionRun() override;

    bool joinMode = false;     // all rows into one file
    bool showPreviews = true;  // during the conversion
    KeptFiles keptFiles;       // the run adds the sources of all rows, and its results
    /// Their rows are only sent on. The run takes off what it has sent, and adds what it couldn't send.
    std::vector<UnsentResult> unsentResults;

    void StartEncoding();
    bool IsConverting() const { return state_ != State::kIdle; }
    /// Ends the run soon. What was written so far is thrown away, or becomes a complete file.
    void StopEncoding(bool keepPartialOutput);
    bool IsStopping() const { return IsConverting() && cancelRequested_; }
    /// Converted, and uploaded if it was to be.
    bool IsRowDone(size_t row) const { return row < areRowsDone_.size() && areRowsDone_[row]; }
    /// It has had its turn, and isn't done.
    bool HasRowFailed(size_t row) const;
    /// Those that haven't had their turn, and those that a silent disk has held.
    size_t CountWaitingRows() const { return rows_.size() - nextRow_ + silentRows_.size(); }
    /// The folder that the person chose, when results went elsewhere because it takes none; else invalid.
    const TFSSpec& GetMissedFolder() const { return missedFolder_; }

private:
    enum class State {
        kIdle,
        kBeginning,
        kFetchingPasswords,
        kBetweenJobs,
        kWaitingForDisks,
        kExporting,
        kFollowingUp
    };
    struct JobItem {
        size_t row;
        KavelAsset* item;
    };
    using JobItems = std::vector<JobItem>;
    static std::vector<const KavelAsset*> GetAssets(const JobItems& items);

    void Tick() override;
    void Begin();
    std::vector<PlannedResult> PlanResults();
    void StartNextJob();
    bool LookForFolders();
    void LookForDisks();
    void WaitForDisks();
    bool DoOthersWait() const { return nextRow_ < rows_.size(); }
    bool TellOfDisk(const platform::FileCalls::Held& held, double usualSeconds = 0.5);
    void ReportSilence(const KavelAsset& item, const std::string& folder);
    void PrepareJob();
    void LookForEarlierResult(const WantedOutput& wanted);
    JobItems ListItems(size_t firstRow, size_t endRow) const;
    void KeepSources();
    bool CheckSources();
    std::vector<UnsentResult>::iterator FindUnsentResult(const JobItems& items);
    bool SendEarlierResult();
    void StartJob(const ChosenOutput& chosen);
    void WatchJob();
    void ShowProgress();
    void LeaveJob(const std::string& heldPath);
    void JobHasEnded();
    void EndJob(OSStatus status);
    const KavelAsset& FindFailedItem(OSStatus status) const;
    void ReportFailure(OSStatus status);
    void ReportFailure(const KavelAsset& item, OSStatus status, const ConversionErrorText& text);
    void StartFollowUp();
    void WatchFollowUp();
    void StopUpload();
    void EndRun();
    double SumDurations(size_t from, size_t to) const;  // of the rows, seconds

    static OSErr ExportProgressProc(Movie*, int16_t message, int16_t, int32_t percentDone, void* job);
    static void PreviewCallback(const void* picture, OSType format, int32_t width, int32_t height,
                                int32_t rowBytes, double pixelRatio, void* job, int32_t, int32_t frames);

    Rows& rows_;
    ConversionRunClient& client_;
    ConversionWorld world_;
    State state_ = State::kIdle;
    size_t nextRow_ = 0;                      // behind those that have had their turn
    std::vector<size_t> silentRows_;          // whose disk was away then, or had errors
    size_t firstJobRow_ = 0, endJobRow_ = 0;  // of the current job
    bool isLastTurn_ = false;                 // likewise, unless others come
    JobItems jobItems_;
    /// Whether the disks of the job's sources and results have answered.
    std::optional<DiskLook> sourceLook_, outputLook_;
    TFSSpec awaitedFolder_;                 // for the result; invalid when that may go elsewhere
    std::shared_ptr<ChosenOutput> chosen_;  // by the look for an earlier result, when there is one
    TFSSpec jobOutput_, missedFolder_;
    std::set<uint64_t> fullVolumes_;  // films that go to others are still converted
    std::vector<bool> areRowsDone_;
    std::unique_ptr<CoverArtTask> cover_;
    FollowUps followUps_;
    std::shared_ptr<platform::FileCalls> uploadCalls_;
    std::optional<UnsentResult> unsent_;  // what is being sent, as its disk knew it before
    OSStatus firstFailure_ = noErr, firstUploadFailure_ = noErr;
    double earlierJobsTime_ = 0, earlierJobsDone_ = 0;  // both in seconds, the latter of films
    double jobBeginTime_ = 0, lastStatisticsTime_ = 0, lastPreviewTime_ = 0;
    EncodingSpeed speed_;
    ConversionProgress progress_;

    bool cancelRequested_ = false, keepPartialOutput_ = false;
    std::optional<platform::AwakeLock> awakeLock_;  // from the run's start to its end

    /// What the job's thread writes, and reads. Both own it, for a dead disk may hold the thread for ever.
    struct Job {
        KavelExportReport report = {};
        std::vector<std::vector<uint8_t>> metadata = {};  // of the sources
        std::function<double()> now;
        std::shared_ptr<platform::FileCalls> calls = std::make_shared<platform::FileCalls>();
        std::atomic<bool> isRunning = false;
        std::atomic<OSStatus> result = noErr;
        std::atomic<OSErr> stop = noErr;  // what it answers to the question whether to go on
        std::atomic<float> fraction = 0;
        std::atomic<int32_t> frames = 0;
        std::atomic<double> firstFrameTime = 0;
        double awaited = 0;  // seconds, by the main thread: the disk that holds the job now
        std::atomic<bool> wantsPreview = false;
        std::mutex previewMutex = {};
        TCGImage preview = {};  // one picture; the job never waits for it to be taken
    };
    std::shared_ptr<Job> job_;  // the present or the last one
    KavelExportReport report_;  // of the last one
};
