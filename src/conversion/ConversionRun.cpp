#include "conversion/ConversionRun.h"

#include "conversion/CoverArt.h"
#include "core/ByteCount.h"
#include "core/Texts.h"
#include "media/mp4/MP4MetadataAtom.h"
#include "platform/base/Files.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <utility>

namespace {

constexpr double kTickInterval = 0.02, kPreviewInterval = 0.6, kStatisticsInterval = 1.0;

KavelEncoderSource MakeEncoderSource(const KavelAsset& item) {
    return {item.GetSourceSpec(),
            item.GetMovie(),
            item.GetDisplayName(),
            item.GetProgramNumber(),
            item.GetSelectedAudioID(),
            item.GetSelectedSubtitleID(),
            item.GetCutRanges().GetRanges(),
            item.GetMarkers().GetRanges(),
            item.GetMetadataAtom()};
}

/// The preset with what the row's own switches change.
KavelSettings MakeJobSettings(const KavelAsset& item) {
    KavelSettings settings = item.GetSettings();
    if (item.HasCustomAspect() && item.GetCustomAspect() > 0) {
        settings.params.presetKind = kCustomPreset;
        settings.params.aspectRatio = item.GetCustomAspect();
    }
    if (item.GetSelectedSubtitle() < 0) {
        settings.params.presetKind = kCustomPreset;
        settings.params.subtitleTrack = -1;
    }
    return settings;
}

void AddCoverArt(KavelAsset& item) {
    const std::vector<uint8_t> cover = ComposeCoverArt(item);
    if (cover.empty()) return;
    MP4MetadataAtom atom(item.GetMetadataAtom());
    atom.SetCoverArt(cover);
    item.SetMetadataAtom(atom.GetAtom());
}

void StartOnThread(KavelEncoderJob job) {
    LXThreadRunner::Start(std::make_unique<KavelEncoderThread>(std::move(job)));
}

}  // namespace

ConversionErrorText DescribeConversionError(OSStatus code) {
    const TCFString number = code >= INT16_MIN && code <= INT16_MAX
                                 ? TCFString::Format("%d", code)
                                 : TCFString::Format("0x%X", uint32_t(code));
    switch (uint32_t(code)) {
        case 0xE00002C0:
            return {GetText(texts::kDeviceGone),
                    GetText(texts::kDeviceGoneAdvice)};  // the encoder device is gone
        case 0xE00002E0:
            return {GetText(texts::kNoPictures), GetText(texts::kNoPicturesAdvice)};
        case 0xE00002ED:
            return {GetText(texts::kDeviceSilent), GetText(texts::kDeviceSilentAdvice)};
    }
    switch (code) {
        case -35:
        case kErrNotFound:
        case kErrNoSuchVolume:
        case -120:
        case -124:
            return {GetText(texts::kNotConverted), GetText(texts::kSourceGone)};
        case kErrVolumeLocked:
        case kErrNoWritePermission:
        case -61:
        case kErrAccessDenied:
            return {GetText(texts::kNotConverted), GetText(texts::kNoPermission)};
        case kErrNoUsableStream:
            return {GetText(texts::kNoPictures), GetText(texts::kNoPicturesAdvice)};
        case -33:
        case kErrDiskFull:
        case -5008:
            return {GetText(texts::kNotConverted), GetText(texts::kDiskFull)};
    }
    return {GetText(texts::kNotConverted), GetText(texts::kUnexpectedError, number)};
}

ConversionRun::ConversionRun(Rows& rows, ConversionRunClient& client, ConversionWorld world)
    : rows_(rows), client_(client), world_(std::move(world)) {
    if (!world_.startJob) world_.startJob = StartOnThread;
}

ConversionRun::~ConversionRun() {
    cancelRequested_ = true;
    while (jobRunning_.load(std::memory_order_acquire)) LXThread::SleepMilliseconds(10);
    ReleaseOutput();
}

double ConversionRun::SumDurations(size_t from, size_t to) const {
    double total = 0;
    for (size_t row = from; row < std::min(to, rows_.size()); ++row) total += rows_[row]->GetTotalDuration();
    return total;
}

void ConversionRun::StartEncoding() {
    if (IsConverting()) return;
    nextRow_ = firstJobRow_ = 0;
    refused_ = false;
    cancelRequested_ = keepPartialOutput_ = false;
    lastError_ = noErr;
    earlierJobsTime_ = lastStatisticsTime_ = lastPreviewTime_ = 0;
    speed_.Reset();
    state_ = State::kExporting;
    StartTimerWithInterval(kTickInterval);
    EncodeNext();
}

void ConversionRun::StopEncoding(bool keepPartialOutput) {
    keepPartialOutput_ = keepPartialOutput;
    cancelRequested_ = true;
}

void ConversionRun::EncodeNext() {
    if (nextRow_ >= rows_.size()) return EndRun();
    firstJobRow_ = nextRow_;
    nextRow_ = joinMode ? rows_.size() : nextRow_ + 1;
    if (const OSStatus status = CatchStatus("starting a job", [&] { StartJob(nextRow_); }))
        lastError_ = status;
    if (lastError_ != noErr || refused_) EndRun();
}

void ConversionRun::StartJob(size_t lastRow) {
    std::vector<TFSSpec> sources;
    std::vector<KavelAsset*> items;
    for (size_t row = firstJobRow_; row < lastRow; ++row) {
        rows_[row]->RefreshSourceLocations();
        for (const auto& item : rows_[row]->GetAssets()) {
            if (!item->GetSourceSpec().Exists()) ThrowLException(kErrNotFound);
            sources.push_back(item->GetSourceSpec());
            items.push_back(item.get());
        }
    }
    if (items.empty()) ThrowLException(kErrNotFound);
    KavelAsset& first = *items.front();
    do {
        jobOutput_ = ChooseOutput(first, sources, output);
        if (!FitsVolume(first, jobOutput_)) {
            refused_ = true;
            return;
        }
    } while (!ReserveOutput());
    AddCoverArt(first);

    KavelEncoderJob job;
    for (const KavelAsset* item : items) job.sources.push_back(MakeEncoderSource(*item));
    job.name = first.GetDisplayName();
    job.output = jobOutput_;
    job.settings = MakeJobSettings(first);
    job.running = &jobRunning_;
    job.result = &lastError_;
    job.progressProc = ExportProgressProc;
    job.progressRefCon = this;
    job.previewProc = {PreviewCallback, this};

    for (size_t row = firstJobRow_; row < lastRow; ++row) rows_[row]->SetConverting(true);
    state_ = State::kExporting;
    progress_ = {.row = firstJobRow_};
    fraction_ = 0;
    frames_ = 0;
    firstFrameTime_ = 0;
    speed_.Reset();
    wantsPreview_ = showPreviews;
    jobBeginTime_ = world_.now();
    jobRunning_ = true;
    client_.JobStarted(firstJobRow_, jobOutput_);
    try {
        world_.startJob(std::move(job));
    } catch (...) {
        jobRunning_ = false;
        ReleaseOutput();
        throw;
    }
}

/// An empty file keeps the name from other conversions until the result takes its place. False when one was
/// faster.
bool ConversionRun::ReserveOutput() {
    hasReserved_ = false;
    if (jobOutput_.Exists()) return true;  // it is replaced
    platform::OutputFile file;
    if (file.Create(jobOutput_.GetPOSIXPath()) != 0) return true;  // the encoder will say why
    const int error = file.Commit(false);
    hasReserved_ = error == 0;
    return error != EEXIST;
}

void ConversionRun::ReleaseOutput() {
    if (std::exchange(hasReserved_, false) && jobOutput_.GetForkSize() == 0) jobOutput_.DeleteTree();
}

bool ConversionRun::FitsVolume(const KavelAsset& item, const TFSSpec& location) {
    constexpr double kFileSizeLimit = 4294967296.0;
    double needed = 0;
    for (size_t row = firstJobRow_; row < nextRow_; ++row) {
        for (const auto& each : rows_[row]->GetAssets()) needed += each->GetEstimatedSize();
    }
    const int64_t replaced = item.ShouldReplaceOutput() ? location.GetForkSize() : 0;
    const int64_t available = world_.getFreeBytes(location) + replaced;
    const TCFString volume = GetVolumeDisplayName(location);
    if (double(available) < needed) {
        client_.ShowMessage(GetText(texts::kTooLittleRoom, volume, FormatByteCount(int64_t(needed)),
                                    FormatByteCount(available)),
                            {});
        return false;
    }
    return needed <= kFileSizeLimit || !world_.hasFileSizeLimit(location) ||
           client_.AskWhetherToGoOn(GetText(texts::kTooLargeForVolume, volume),
                                    GetText(texts::kTooLargeForVolumeAdvice));
}

OSErr ConversionRun::ExportProgressProc(Movie*, int16_t message, int16_t, int32_t percentDone, void* refCon) {
    auto& run = *static_cast<ConversionRun*>(refCon);
    if (run.cancelRequested_) return run.keepPartialOutput_ ? kErrEndOfFile : kErrCancelled;
    if (message == movieProgressUpdatePercent) run.fraction_ = float(percentDone) / kMovieProgressDone;
    if (message == movieProgressClose) run.fraction_ = 1;
    return noErr;
}

void ConversionRun::PreviewCallback(const void* picture, OSType format, int32_t width, int32_t height,
                                    int32_t rowBytes, double pixelRatio, void* refCon, int32_t,
                                    int32_t frames) {
    auto& run = *static_cast<ConversionRun*>(refCon);
    if (frames != 0 && run.firstFrameTime_ == 0) run.firstFrameTime_ = run.world_.now();
    run.frames_ = frames;
    if (!picture || format != 32 || !run.wantsPreview_.exchange(false)) return;
    TCGImage image(platform::Image::Copy(static_cast<const uint8_t*>(picture), platform::PixelLayout::XRGB,
                                         width, height, rowBytes),
                   pixelRatio);
    std::lock_guard lock(run.previewMutex_);
    run.preview_ = std::move(image);
}

void ConversionRun::Tick() {
    switch (state_) {
        case State::kIdle:
            return;
        case State::kExporting:
            if (jobRunning_.load(std::memory_order_acquire))
                ShowProgress();
            else
                JobHasEnded();
            return;
        case State::kFollowingUp:
            if (cancelRequested_)
                client_.CancelFollowUp();
            else if (client_.IsFollowUpActive())
                return;
            if (cancelRequested_)
                EndRun();
            else
                EncodeNext();
            return;
    }
}

void ConversionRun::ShowProgress() {
    const double now = world_.now();
    const double jobTotal = SumDurations(firstJobRow_, nextRow_), total = SumDurations(0, rows_.size());
    const double done = std::clamp(double(fraction_.load()), 0.0, 1.0);
    const double runDone = SumDurations(0, firstJobRow_) + done * jobTotal;
    progress_.done = done;
    progress_.secondsDone = done * jobTotal;
    progress_.runDone = total > 0 ? std::min(1.0, runDone / total) : 0;
    progress_.preview = {};
    if (now - lastPreviewTime_ >= kPreviewInterval) {
        std::lock_guard lock(previewMutex_);
        if (preview_) {
            progress_.preview = std::exchange(preview_, {});
            lastPreviewTime_ = now;
        }
        wantsPreview_ = showPreviews;
    }
    if (now > lastStatisticsTime_ + kStatisticsInterval) {
        lastStatisticsTime_ = now;
        const double firstFrame = firstFrameTime_;
        if (firstFrame > 0) speed_.Note(now - firstFrame, frames_);
        progress_.framesPerSecond = speed_.GetFramesPerSecond();
        // The first moments of a run say nothing about its speed.
        const double elapsed = earlierJobsTime_ + now - jobBeginTime_;
        progress_.secondsLeft = elapsed > 2 ? EstimateTimeLeft(runDone, total, elapsed) : std::nullopt;
    }
    client_.ProgressChanged(progress_);
}

void ConversionRun::JobHasEnded() {
    earlierJobsTime_ += world_.now() - jobBeginTime_;
    for (size_t row = firstJobRow_; row < nextRow_; ++row) rows_[row]->SetConverting(false);
    const OSStatus status = lastError_;
    ReleaseOutput();
    client_.JobEnded(firstJobRow_, jobOutput_, status);
    if (status != noErr || cancelRequested_) return EndRun();
    KavelAsset& first = *rows_[firstJobRow_]->GetAsset(0);
    if (client_.StartFollowUp(first, jobOutput_, nextRow_ >= rows_.size()))
        state_ = State::kFollowingUp;
    else
        EncodeNext();
}

void ConversionRun::EndRun() {
    RemoveFromSecondList();  // also ends the timer
    state_ = State::kIdle;
    const OSStatus status = lastError_;
    const bool failed = status != noErr || refused_ || cancelRequested_;
    if (!cancelRequested_ && status != noErr && status != kErrCancelled) ShowConversionErrorAlert(status);
    client_.RunEnded(cancelRequested_ ? kErrCancelled : status, failed ? firstJobRow_ : rows_.size());
}

void ConversionRun::ShowConversionErrorAlert(OSStatus code) {
    const ConversionErrorText text = DescribeConversionError(code);
    client_.ShowMessage(text.message, text.explanation);
}
