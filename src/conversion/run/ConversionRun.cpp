#include "conversion/run/ConversionRun.h"

#include "core/Errors.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "media/mp4/MP4MetadataAtom.h"

#include <algorithm>
#include <filesystem>
#include <utility>

namespace {

/// Bytes. A film that didn't fit leaves its room free again, and shorter ones may still fit. A volume with
/// less than this is full.
constexpr int64_t kLeastRoom = 100'000;
constexpr double kTickInterval = 0.02, kPreviewInterval = 0.6, kStatisticsInterval = 1.0;
constexpr auto kUsualLook = std::chrono::milliseconds(50);  // most disks answer sooner

/// An index ends with the film that was previewed. Other sound may go on behind it, and a cut up to there
/// takes that, too.
std::vector<GorimMarker> MakeCutRanges(KavelAsset& item) {
    const MPEGStreamInfo& index = item.GetStreamInfo();
    std::vector<GorimMarker> ranges = item.GetCutRanges().GetRanges();
    for (GorimMarker& range : ranges)
        if (index.GetEntryCount() > 0 && range.end == index.GetDuration())
            range.end = GorimMarkers::kBehindAnyEnd;
    return ranges;
}

KavelEncoderSource MakeEncoderSource(KavelAsset& item, std::span<const uint8_t> metadata) {
    // The movie leads to places in the file as it was. Without one the job opens the file as it is.
    return {item.GetSourceSpec(),
            item.HasSourceChanged() ? nullptr : item.GetMovie(),
            item.GetDisplayName(),
            item.GetProgramNumber(),
            item.GetSelectedAudioID(),
            item.GetSelectedSubtitleID(),
            MakeCutRanges(item),
            item.GetMarkers().GetRanges(),
            metadata};
}

/// The preset with the row's own shape. Subtitles are each source's own choice.
KavelSettings MakeJobSettings(const KavelAsset& item) {
    KavelSettings settings = item.GetSettings();
    if (item.HasCustomAspect() && item.GetCustomAspect() > 0) {
        settings.params.presetKind = kCustomPreset;
        settings.params.aspectRatio = item.GetCustomAspect();
    }
    return settings;
}

void AddCoverArt(KavelAsset& item, const std::vector<uint8_t>& cover) {
    if (cover.empty()) return;
    MP4MetadataAtom atom(item.GetMetadataAtom());
    atom.SetCoverArt(cover);
    item.SetMetadataAtom(atom.GetAtom());
}

/// For what may end soon, unless a dead disk holds it.
constexpr double kPatienceAfterStop = 3;
constexpr double kBusy = 3;  // seconds; a disk at work may take one to answer

void StartOnThread(KavelEncoderJob job) {
    LXThreadRunner::Start(std::make_unique<KavelEncoderThread>(std::move(job)));
}

}  // namespace

ConversionRun::ConversionRun(Rows& rows, ConversionRunClient& client, ConversionWorld world)
    : rows_(rows), client_(client), world_(std::move(world)) {
    if (!world_.startJob) world_.startJob = StartOnThread;
}

ConversionRun::~ConversionRun() {
    StopEncoding(false);
    followUps_.Cancel();
    if (cover_) cover_->Cancel();
    while (job_ && (job_->isRunning.load(std::memory_order_acquire) || (cover_ && !cover_->IsDone())) &&
           job_->calls->GetLongest().seconds < kPatienceAfterStop)
        LXThread::SleepMilliseconds(10);
}

double ConversionRun::SumDurations(size_t from, size_t to) const {
    double total = 0;
    for (size_t row = from; row < std::min(to, rows_.size()); ++row) total += rows_[row]->GetTotalDuration();
    return total;
}

void ConversionRun::StartEncoding() {
    if (IsConverting()) return;
    nextRow_ = 0;
    silentRows_.clear();
    areRowsDone_.assign(rows_.size(), false);
    missedFolder_ = {};
    fullVolumes_.clear();
    firstFailure_ = firstUploadFailure_ = noErr;
    cancelRequested_ = keepPartialOutput_ = false;
    earlierJobsTime_ = earlierJobsDone_ = lastStatisticsTime_ = lastPreviewTime_ = 0;
    speed_.Reset();
    progress_ = {};
    outputLook_.reset();
    state_ = State::kBeginning;  // whoever called waits for no answer of the person's
    const TCFString program = GetApplicationName();
    awakeLock_.emplace(program.GetUTF8CString(), kApplicationID,
                       TCFString::Format(GetText(texts::kIsConverting), program).GetUTF8CString());
    StartTimerWithInterval(kTickInterval);
}

void ConversionRun::StopEncoding(bool keepPartialOutput) {
    keepPartialOutput_ = keepPartialOutput;
    cancelRequested_ = true;
    if (job_) job_->stop = keepPartialOutput ? kErrEndOfFile : kErrCancelled;
}

std::vector<const KavelAsset*> ConversionRun::GetAssets(const JobItems& items) {
    std::vector<const KavelAsset*> assets;
    for (const JobItem& each : items) assets.push_back(each.item);
    return assets;
}

ConversionRun::JobItems ConversionRun::ListItems(size_t firstRow, size_t endRow) const {
    JobItems items;
    for (size_t row = firstRow; row < endRow; ++row)
        for (const auto& item : rows_[row]->GetAssets()) items.push_back({row, item.get()});
    return items;
}

/// Whatever needs the person is asked now: later the run goes on alone.
void ConversionRun::Begin() {
    CatchAndReport("beginning a run", [&] {
        for (const ConversionErrorText& lack : FindLackOfRoom(PlanResults(), world_)) {
            if (!cancelRequested_ && !client_.AskWhetherToGoOn(lack.message, lack.explanation))
                cancelRequested_ = true;
        }
        if (!cancelRequested_)
            followUps_.FetchPasswords({rows_.data(), joinMode ? 1 : rows_.size()},
                                      [this] { return client_.MayUnlockKeyring(); });
    });
    state_ = followUps_.IsFetchingPasswords() ? State::kFetchingPasswords : State::kBetweenJobs;
}

bool ConversionRun::LookForFolders() {
    std::vector<TFSSpec> folders;
    for (const JobItem& each : ListItems(0, rows_.size())) folders.push_back(each.item->GetOutputSpec());
    const OSStatus status = CatchStatus("looking for folders", [&] {
        outputLook_.emplace(world_.diskPatience.whileOthersWait, std::move(folders),
                            world_.getOutputPreferences);
        outputLook_->WaitUntil(std::chrono::steady_clock::now() + kUsualLook);
    });
    return status == noErr;
}

std::vector<PlannedResult> ConversionRun::PlanResults() {
    std::vector<PlannedResult> results;
    for (size_t row = 0; row < rows_.size() && (row == 0 || !joinMode); ++row) {
        const JobItems items = ListItems(row, joinMode ? rows_.size() : row + 1);
        if (items.empty() || FindUnsentResult(items) != unsentResults.end()) continue;
        const KavelParams params = MakeJobSettings(*items[0].item).params;
        PlannedResult& result = results.emplace_back(items[0].item, 0);
        for (const JobItem& each : items) result.size += each.item->GetEstimatedSize(params);
    }
    return results;
}

bool ConversionRun::HasRowFailed(size_t row) const {
    const bool isAtWork = row >= firstJobRow_ && row < endJobRow_;
    return row < nextRow_ && !isAtWork && !IsRowDone(row) && !std::ranges::count(silentRows_, row);
}

void ConversionRun::StartNextJob() {
    if (CountWaitingRows() == 0 || cancelRequested_) return EndRun();
    isLastTurn_ = !DoOthersWait();
    if (isLastTurn_) {
        firstJobRow_ = silentRows_.front();
        endJobRow_ = firstJobRow_ + 1;
        while (joinMode && std::ranges::count(silentRows_, endJobRow_) > 0) ++endJobRow_;
        std::erase_if(silentRows_, [this](size_t row) { return row >= firstJobRow_ && row < endJobRow_; });
    } else {
        firstJobRow_ = nextRow_;
        endJobRow_ = nextRow_ = joinMode ? rows_.size() : nextRow_ + 1;
    }
    jobOutput_ = {};
    report_ = {};
    areRowsDone_.resize(rows_.size());  // more may have come
    jobItems_ = ListItems(firstJobRow_, endJobRow_);
    if (jobItems_.empty()) return;
    if (const OSStatus status = CatchStatus("starting a job", [&] { LookForDisks(); }))
        return ReportFailure(status);
    WaitForDisks();
}

void ConversionRun::LookForDisks() {
    std::vector<TFSSpec> sources;
    for (const JobItem& each : jobItems_) sources.push_back(each.item->GetSourceSpec());
    const double patience = world_.diskPatience.Get(DoOthersWait());
    sourceLook_.emplace(patience, std::move(sources));
    chosen_ = nullptr;
    awaitedFolder_ = jobItems_[0].item->GetOutputSpec();
    if (awaitedFolder_.IsValid())
        outputLook_.emplace(patience, std::vector{awaitedFolder_});
    else
        outputLook_.emplace(world_.diskPatience.whileOthersWait, std::vector<TFSSpec>(),
                            world_.getOutputPreferences);
    state_ = State::kWaitingForDisks;
    const auto moment = std::chrono::steady_clock::now() + kUsualLook;
    for (const auto& look : {&sourceLook_, &outputLook_}) (*look)->WaitUntil(moment);
}

/// Without the folder for all results they go where they do when it is missing.
void ConversionRun::WaitForDisks() {
    if (cancelRequested_) return EndRun();
    const bool isSourceSilent = sourceLook_->HasMetSilence(), isOutputSilent = outputLook_->HasMetSilence();
    if (isSourceSilent || (isOutputSilent && awaitedFolder_.IsValid())) {
        state_ = State::kBetweenJobs;
        ReportSilence(*jobItems_[0].item, isSourceSilent ? std::string() : awaitedFolder_.GetPOSIXPath());
    } else if (sourceLook_->IsDone() && (outputLook_->IsDone() || isOutputSilent)) {
        state_ = State::kBetweenJobs;
        if (const OSStatus status =
                CatchStatus("starting a job", [&] { chosen_ ? StartJob(*chosen_) : PrepareJob(); }))
            ReportFailure(status);
    } else {
        TellOfDisk((sourceLook_->IsDone() ? outputLook_ : sourceLook_)->GetHeld());
    }
}

bool ConversionRun::TellOfDisk(const platform::FileCalls::Held& held, double usualSeconds) {
    if (held.seconds <= usualSeconds) return false;
    platform::AskWithoutWaiting(held.path);
    client_.WaitingForDisk(TCFString::FromDamagedUTF8(std::filesystem::path(held.path).filename().native()));
    return true;
}

/// Of the film's disk, or of that with the folder for its result.
void ConversionRun::ReportSilence(const KavelAsset& item, const std::string& folder) {
    ConversionErrorText text = DescribeConversionError(kErrNoSuchVolume, item.GetDisplayName());
    if (!folder.empty()) text.explanation = GetText(texts::kFolderSilent, TCFString::FromDamagedUTF8(folder));
    isLastTurn_ = true;  // it has been waited for
    ReportFailure(item, kErrNoSuchVolume, text);
}

std::vector<UnsentResult>::iterator ConversionRun::FindUnsentResult(const JobItems& items) {
    if (unsentResults.empty() || !FollowUps::AreWantedFor(*items[0].item)) return unsentResults.end();
    return std::ranges::find_if(
        unsentResults, [assets = GetAssets(items)](const UnsentResult& each) { return each.IsOf(assets); });
}

/// True when the film was converted by an earlier run, and only its upload failed.
bool ConversionRun::SendEarlierResult() {
    const auto earlier = FindUnsentResult(jobItems_);
    if (earlier == unsentResults.end()) return false;
    jobOutput_ = earlier->GetFile();
    unsentResults.erase(earlier);
    client_.JobStarted(firstJobRow_, jobOutput_);
    StartFollowUp();
    return true;
}

void ConversionRun::PrepareJob() {
    for (size_t row = firstJobRow_; row < endJobRow_; ++row) rows_[row]->RefreshSourceLocations();
    if (SendEarlierResult() || !CheckSources()) return;
    KeepSources();
    const KavelAsset& first = *jobItems_[0].item;
    const TCFString folder = first.GetOutputSpec().GetPath(),
                    message = GetText(texts::kNotConverted, first.GetDisplayName());
    const OSStatus folderStatus = first.GetOutputSpec().GetStatus();
    if (folderStatus == kErrNoSuchVolume || folderStatus == kErrRead)
        return ReportSilence(first, first.GetOutputSpec().GetPOSIXPath());
    if (first.IsOutputFolderGone())
        return ReportFailure(first, kErrNotFound, {message, GetText(texts::kNoSuchFolder, folder)});
    if (first.IsOutputFolderLocked())
        return ReportFailure(first, kErrAccessDenied, {message, GetText(texts::kOutputFolderLocked, folder)});
    const WantedOutput wanted = NameOutput(GetAssets(jobItems_), world_.getOutputPreferences());
    if (wanted.replaces && wanted.location.IsValid())
        LookForEarlierResult(wanted);
    else
        StartJob(ChooseOutput(wanted, keptFiles));
}

/// A disk may answer what is there and sleep all the same, until somebody reads.
void ConversionRun::LookForEarlierResult(const WantedOutput& wanted) {
    wanted.location.TryGetParentFSRef(awaitedFolder_);
    chosen_ = std::make_shared<ChosenOutput>();
    const auto choose = [wanted, kept = keptFiles, chosen = chosen_] {
        *chosen = ChooseOutput(wanted, kept);
    };
    outputLook_.emplace(world_.diskPatience.Get(DoOthersWait()), std::vector{wanted.location}, nullptr,
                        choose);
    outputLook_->WaitUntil(std::chrono::steady_clock::now() + kUsualLook);
    state_ = State::kWaitingForDisks;
}

/// Rows may be added while the run goes on. Those that wait are in danger only when something is replaced.
void ConversionRun::KeepSources() {
    const bool keepsAll = jobItems_[0].item->ShouldReplaceOutput();
    for (size_t row = keepsAll ? 0 : firstJobRow_; row < (keepsAll ? rows_.size() : endJobRow_); ++row)
        for (const auto& item : rows_[row]->GetAssets()) keptFiles.AddSources(*item);
}

bool ConversionRun::CheckSources() {
    constexpr double kOneFrame = 0.1;  // what raw streams are said to last; nobody knows their length
    for (const auto& [row, item] : jobItems_) {
        if (const OSStatus status = item->GetSourceSpec().GetStatus()) {
            ReportFailure(*item, status, DescribeFailure(*item, status, jobOutput_));
            return false;
        }
        // Before that the length is a guess, and the job finds out.
        const bool isLengthKnown = item->IsSourceIndexed() && item->GetDuration() > kOneFrame;
        if (isLengthKnown && item->GetEffectiveDuration() <= 0) {
            ReportFailure(*item, kErrNoUsableStream,
                          {GetText(texts::kCutsLeaveNothing, item->GetDisplayName()), {}});
            return false;
        }
    }
    return true;
}

void ConversionRun::StartJob(const ChosenOutput& chosen) {
    const KavelAsset& first = *jobItems_[0].item;
    if (!chosen.location.IsValid()) ThrowLException(kErrWrite);
    if (fullVolumes_.contains(chosen.location.GetVolumeRefNum()))
        return ReportFailure(first, kErrDiskFull, DescribeFailure(first, kErrDiskFull, jobOutput_));
    jobOutput_ = chosen.location;
    if (chosen.missedFolder.IsValid()) missedFolder_ = chosen.missedFolder;
    job_ = std::make_shared<Job>();
    job_->now = world_.now;
    job_->wantsPreview = showPreviews;

    KavelEncoderJob job;
    for (const JobItem& each : jobItems_) job_->metadata.push_back(each.item->GetMetadataAtom());
    job_->metadata.front() = MakeResultMetadata(GetAssets(jobItems_));
    for (size_t i = 0; i < jobItems_.size(); ++i)
        job.sources.push_back(MakeEncoderSource(*jobItems_[i].item, job_->metadata[i]));
    job.name = first.GetDisplayName();
    job.output = jobOutput_;
    job.replacesOutput = chosen.replaces;
    {
        const platform::FileCalls::Scope scope(job_->calls);
        const bool isCut = !job.sources[0].cutRanges.empty() || !job.sources[0].cutByteRanges.empty();
        cover_ = ComposeCoverArt(first, isCut ? nullptr : &job.frameProc);
    }
    job.coverArt = cover_->GetResult();
    job.report = &job_->report;
    job.settings = MakeJobSettings(first);
    job.running = &job_->isRunning;
    job.result = &job_->result;
    job.progressProc = ExportProgressProc;
    job.progressRefCon = job_.get();
    job.previewProc = {PreviewCallback, job_.get()};
    job.owner = job_;

    for (size_t row = firstJobRow_; row < endJobRow_; ++row) rows_[row]->SetConverting(true);
    progress_ = {.row = firstJobRow_, .secondsLeft = progress_.secondsLeft};
    speed_.Reset();
    jobBeginTime_ = world_.now();
    client_.JobStarted(firstJobRow_, jobOutput_);
    job_->isRunning = true;
    state_ = State::kExporting;
    const platform::FileCalls::Scope scope(job_->calls);
    if (const OSStatus status = CatchStatus("starting a job", [&] { world_.startJob(std::move(job)); })) {
        job_->result = status;
        job_->isRunning = false;
    }
}

OSErr ConversionRun::ExportProgressProc(Movie*, int16_t message, int16_t, int32_t percentDone, void* refCon) {
    auto& job = *static_cast<Job*>(refCon);
    if (const OSErr stop = job.stop) return stop;
    if (message == movieProgressUpdatePercent) job.fraction = float(percentDone) / kMovieProgressDone;
    if (message == movieProgressClose) job.fraction = 1;
    return noErr;
}

void ConversionRun::PreviewCallback(const void* picture, OSType format, int32_t width, int32_t height,
                                    int32_t rowBytes, double pixelRatio, void* refCon, int32_t,
                                    int32_t frames) {
    auto& job = *static_cast<Job*>(refCon);
    if (frames != 0 && job.firstFrameTime == 0) job.firstFrameTime = job.now();
    job.frames = frames;
    if (!picture || format != 32 || !job.wantsPreview.exchange(false)) return;
    TCGImage image(platform::Image::Copy(static_cast<const uint8_t*>(picture), platform::PixelLayout::XRGB,
                                         width, height, rowBytes),
                   pixelRatio);
    std::lock_guard lock(job.previewMutex);
    job.preview = std::move(image);
}

void ConversionRun::Tick() {
    constexpr double kLongestTick = 0.05;
    switch (state_) {
        case State::kIdle:
        case State::kBetweenJobs:
            break;
        case State::kBeginning:
            if (cancelRequested_) {
                state_ = State::kBetweenJobs;
            } else if (!outputLook_ && !LookForFolders()) {
                Begin();  // each film's report will say why it fails
            } else if (outputLook_->IsDone() || outputLook_->HasMetSilence()) {
                Begin();
            } else {
                TellOfDisk(outputLook_->GetHeld());
            }
            break;
        case State::kFetchingPasswords:
            if (cancelRequested_) followUps_.Cancel();
            if (cancelRequested_ || !followUps_.IsFetchingPasswords()) state_ = State::kBetweenJobs;
            break;
        case State::kWaitingForDisks:
            WaitForDisks();
            break;
        case State::kExporting:
            WatchJob();
            break;
        case State::kFollowingUp:
            WatchFollowUp();
            break;
    }
    const double end = GetCurrentAbsoluteTime() + kLongestTick;  // hundreds may fail at once
    while (state_ == State::kBetweenJobs && GetCurrentAbsoluteTime() < end) StartNextJob();
}

/// A slow film never fails for it: what counts is whether its disks answer.
void ConversionRun::WatchJob() {
    if (!job_->isRunning.load(std::memory_order_acquire)) return JobHasEnded();
    const platform::FileCalls::Held held = job_->calls->GetLongest();
    const bool isWanted = !cancelRequested_ || keepPartialOutput_;
    const double work = world_.now() - jobBeginTime_ - held.seconds;
    if (held.seconds > (isWanted ? world_.diskPatience.Get(DoOthersWait(), work) : kPatienceAfterStop)) {
        LeaveJob(held.path);
    } else if (!TellOfDisk(held, kBusy)) {
        job_->awaited = 0;
        ShowProgress();
    } else {
        // The wait says nothing about the film's speed.
        const double passed = held.seconds - std::exchange(job_->awaited, held.seconds);
        if (job_->firstFrameTime > 0) job_->firstFrameTime += passed;
    }
}

void ConversionRun::ShowProgress() {
    const double now = world_.now();
    const double jobTotal = SumDurations(firstJobRow_, endJobRow_), total = SumDurations(0, rows_.size());
    const double done = std::clamp(double(job_->fraction.load()), 0.0, 1.0);
    double runDone = total - SumDurations(nextRow_, rows_.size()) - (1 - done) * jobTotal;
    for (const size_t row : silentRows_) runDone -= SumDurations(row, row + 1);
    progress_.done = done;
    progress_.secondsDone = done * jobTotal;
    progress_.runDone = total > 0 ? std::min(1.0, runDone / total) : 0;
    progress_.preview = {};
    if (now - lastPreviewTime_ >= kPreviewInterval) {
        std::lock_guard lock(job_->previewMutex);
        if (job_->preview) {
            progress_.preview = std::exchange(job_->preview, {});
            lastPreviewTime_ = now;
        }
        job_->wantsPreview = showPreviews;
    }
    if (now > lastStatisticsTime_ + kStatisticsInterval) {
        lastStatisticsTime_ = now;
        const double firstFrame = job_->firstFrameTime;
        if (firstFrame > 0) speed_.Note(now - firstFrame, job_->frames);
        progress_.framesPerSecond = speed_.GetFramesPerSecond();
        // The first moments of a run say nothing about its speed, nor does the wait for a film's first frame.
        const double elapsed = earlierJobsTime_ + (firstFrame > 0 ? now - firstFrame : 0);
        const double converted = earlierJobsDone_ + done * jobTotal;  // without films that failed at once
        progress_.speedFactor = elapsed > 2 ? converted / elapsed : 0;
        progress_.secondsLeft =
            elapsed > 2 ? EstimateTimeLeft(converted, converted + total - runDone, elapsed) : std::nullopt;
    }
    client_.ProgressChanged(progress_);
}

/// The thread stays behind, since nothing takes a call back that a dead disk holds.
void ConversionRun::LeaveJob(const std::string& heldPath) {
    job_->stop = kErrCancelled;  // should the disk ever answer
    const auto held = std::ranges::find(
        jobItems_, heldPath, [](const JobItem& each) { return each.item->GetSourceSpec().GetPOSIXPath(); });
    const std::string folder = std::filesystem::path(jobOutput_.GetPOSIXPath()).parent_path();
    const bool isInFolder = held == jobItems_.end() && heldPath.starts_with(folder);
    EndJob(kErrNoSuchVolume);
    if (!cancelRequested_ || keepPartialOutput_)
        ReportSilence(held == jobItems_.end() ? *jobItems_[0].item : *held->item,
                      isInFolder ? folder : std::string());
    if (cancelRequested_) EndRun();
}

void ConversionRun::JobHasEnded() {
    report_ = std::move(job_->report);
    KavelAsset& first = *jobItems_[0].item;
    if (cover_->IsDone()) AddCoverArt(first, cover_->GetResult().get());
    const TCFString wantedName = jobOutput_.GetName();
    if (report_.output.IsValid()) jobOutput_ = report_.output;
    const OSStatus status = job_->result;
    const bool isKept = status == noErr || status == kErrEndOfFile;
    if (isKept) keptFiles.Add(jobOutput_);
    EndJob(status);
    // Who stops a job and keeps what there is hears when that has failed.
    if (!isKept && (!cancelRequested_ || (keepPartialOutput_ && status != kErrCancelled)))
        ReportFailure(status);
    if (status == noErr) {
        for (const ConversionReport& loss : ListLosses(report_, GetAssets(jobItems_), jobOutput_, wantedName))
            client_.Report(loss);
        StartFollowUp();
    } else if (cancelRequested_) {
        EndRun();
    } else if (status == kErrDiskFull && world_.getFreeBytes(jobOutput_) < kLeastRoom) {
        fullVolumes_.insert(jobOutput_.GetVolumeRefNum());
    }
}

void ConversionRun::EndJob(OSStatus status) {
    constexpr double kUsualStart = 3;  // whoever waits longer has met a sleeping disk, and only once
    state_ = State::kBetweenJobs;
    if (const double firstFrame = job_->firstFrameTime; firstFrame > 0)
        earlierJobsTime_ += world_.now() - std::max(jobBeginTime_, firstFrame - kUsualStart);
    earlierJobsDone_ +=
        (status == noErr ? 1 : job_->fraction.load()) * SumDurations(firstJobRow_, endJobRow_);
    for (size_t row = firstJobRow_; row < endJobRow_; ++row) rows_[row]->SetConverting(false);
    cover_->Cancel();
    client_.JobEnded(firstJobRow_, jobOutput_, status);
}

const KavelAsset& ConversionRun::FindFailedItem(OSStatus status) const {
    // All are opened before the first is read, and pieces of one recording are read together.
    for (const JobItem& each : jobItems_)
        if (each.item->GetSourceSpec().GetStatus() == status) return *each.item;
    size_t done = 0;
    for (const KavelSourceReport& source : report_.sources) done += source.pieces;
    return *jobItems_[done < jobItems_.size() ? done : 0].item;
}

void ConversionRun::ReportFailure(OSStatus status) {
    const KavelAsset& item = FindFailedItem(status);
    ReportFailure(item, status, DescribeFailure(item, status, jobOutput_));
}

/// A film whose disk has gone, or that a server has failed, is tried again when all others have had their
/// turn. What a worn disc or a card can't read would only take its time twice.
void ConversionRun::ReportFailure(const KavelAsset& item, OSStatus status, const ConversionErrorText& text) {
    const TFSSpec& place = status == kErrWrite ? jobOutput_ : item.GetSourceSpec();
    const bool mayPass = status == kErrNoSuchVolume || ((status == kErrRead || status == kErrWrite) &&
                                                        platform::IsOnServer(place.GetPOSIXPath()));
    if (mayPass && !cancelRequested_ && (!isLastTurn_ || DoOthersWait())) {
        for (size_t row = firstJobRow_; row < endJobRow_; ++row) silentRows_.push_back(row);
        return;
    }
    if (firstFailure_ == noErr) firstFailure_ = status;
    client_.Report({ConversionReport::kNotConverted, item.GetSourceSpec(), text});
}

void ConversionRun::StartFollowUp() {
    KavelAsset& first = *jobItems_[0].item;
    unsent_.reset();
    if (FollowUps::AreWantedFor(first)) unsent_.emplace(GetAssets(jobItems_), jobOutput_);
    if (cancelRequested_ && unsent_) return StopUpload();
    uploadCalls_ = std::make_shared<platform::FileCalls>();
    {
        const platform::FileCalls::Scope scope(uploadCalls_);
        followUps_.Start(first, jobOutput_, CountWaitingRows() == 0);
    }
    state_ = State::kFollowingUp;
    WatchFollowUp();
}

void ConversionRun::WatchFollowUp() {
    const platform::FileCalls::Held held = uploadCalls_->GetLongest();
    // No others go first: their results are mostly on the same disk.
    if (followUps_.IsActive() && held.seconds > world_.diskPatience.last) followUps_.GiveUp();
    const UploadProgress& progress = followUps_.GetProgress();
    const bool isHeld = progress.isActive && TellOfDisk(held, kBusy);
    if (progress.totalBytes > 0 && !isHeld) client_.UploadChanged(firstJobRow_, progress);
    if (progress.isActive && cancelRequested_) return StopUpload();
    if (progress.isActive) return;
    state_ = State::kBetweenJobs;
    if (!progress.note.IsEmpty())
        client_.Report({ConversionReport::kLoss, jobOutput_, {progress.note, {}, kIsHint}});
    const auto failure = followUps_.GetFailure();
    for (size_t row = firstJobRow_; row < endJobRow_ && !failure; ++row) areRowsDone_[row] = true;
    if (!failure) return;
    unsentResults.push_back(std::move(*unsent_));
    if (firstUploadFailure_ == noErr)
        firstUploadFailure_ = progress.result != noErr ? progress.result : kErrBadParameter;
    client_.Report({ConversionReport::kNotUploaded, jobOutput_, *failure});
}

void ConversionRun::StopUpload() {
    followUps_.Cancel();
    unsentResults.push_back(std::move(*unsent_));
    EndRun();
}

void ConversionRun::EndRun() {
    RemoveFromSecondList();  // also ends the timer
    state_ = State::kIdle;
    awakeLock_.reset();
    const OSStatus failure = firstFailure_ != noErr ? firstFailure_ : firstUploadFailure_;
    areRowsDone_.resize(rows_.size());
    client_.RunEnded(cancelRequested_ ? kErrCancelled : failure, areRowsDone_);
}
