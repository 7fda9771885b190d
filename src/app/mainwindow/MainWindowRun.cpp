// The main window during a run: it starts and stops it, and shows what it tells.
#include "app/mainwindow/KavelMainWindow.h"
#include "app/services/Devices.h"
#include "app/services/Sounds.h"
#include "conversion/items/SourceDescriptions.h"
#include "core/AppPreferences.h"
#include "core/Holders.h"
#include "core/Texts.h"
#include "platform/process/Termination.h"
#include "platform/ui/Application.h"
#include "preview/MainLayout.h"
#include "ui/attachments/HIViewFadeAttachment.h"
#include "ui/core/Utilities.h"
#include "ui/services/StandardAlerts.h"

#include <cmath>
#include <cstdio>
#include <utility>

namespace {

constexpr double kRunHeight = 351;  // room for two rows
constexpr double kUnknownFraction = -1;

void CrossFade(const CHIView& from, const CHIView& to) {
    constexpr double kFadeTime = 0.5;
    HIViewFadeAttachment::FadeView(from, HIViewFadeAttachment::kFadeOut, kFadeTime);
    HIViewFadeAttachment::FadeView(to, HIViewFadeAttachment::kFadeIn, kFadeTime);
}

TCFString DescribeRun(int rowsToGo, double totalSeconds) {
    const TCFString total = FormatDuration(totalSeconds, true);
    if (rowsToGo > 1) return GetText(texts::kRunMoreRows, TCFString::Format("%d", rowsToGo), total);
    return GetText(rowsToGo == 1 ? texts::kRunOneMoreRow : texts::kRunLastRow, total);
}

TCFString GetHeadline(const std::vector<ConversionReport>& reports) {
    const auto hasKind = [&](ConversionReport::Kind kind) {
        return std::ranges::count(reports, kind, &ConversionReport::kind) > 0;
    };
    return GetText(hasKind(ConversionReport::kNotConverted)  ? texts::kManyNotConverted
                   : hasKind(ConversionReport::kNotUploaded) ? texts::kManyNotUploaded
                                                             : texts::kManyLosses);
}

/// Each advice once, below all that it is for.
TCFString ListReports(const std::vector<ConversionReport>& reports) {
    std::vector<ConversionErrorText> groups;
    for (const ConversionReport& report : reports) {
        auto group = std::ranges::find(groups, report.text.explanation, &ConversionErrorText::explanation);
        if (group == groups.end()) group = groups.insert(group, {{}, report.text.explanation});
        group->message += (group->message.IsEmpty() ? "• " : "\n• ") + report.text.message;
    }
    TCFString list;
    for (const ConversionErrorText& group : groups) {
        if (!list.IsEmpty()) list += "\n\n";
        list += group.message;
        if (!group.explanation.IsEmpty()) list += "\n" + group.explanation;
    }
    return list;
}

}  // namespace

void KavelMainWindow::StartEncoding(bool showsErrorDialogs, bool isByPerson) {
    if (IsBusy() || rows_.empty()) return;
    std::vector<UnsentResult> unsentResults;
    if (run_) unsentResults = std::move(run_->unsentResults);
    run_ = std::make_unique<ConversionRun>(rows_, static_cast<ConversionRunClient&>(*this));
    run_->unsentResults = std::move(unsentResults);
    run_->joinMode = IsJoinMode();
    run_->showPreviews = GetShowPreviewsDuringEncoding();
    isConverting_ = true;
    isRunByPerson_ = isByPerson;
    if (isByPerson) SetEncoderChoice(GetMenuEncoder());
    showsErrorDialogs_ = showsErrorDialogs;
    revealGuard_ = false;
    lastError_ = noErr;
    resultFolders_.clear();
    resultCount_ = 0;
    resultsDescription_ = missedFolderDescription_ = {};
    if (infoWindow_) infoWindow_->Close();
    SetBusy(true, false);
    run_->StartEncoding();
    platform::ProcessCommand(kCommandRunStateChanged);
}

bool KavelMainWindow::StopEncoding() {
    const bool keeps = GetKeepIncompleteFilesWhenEncodeIsCanceled() != IsAlternativeKeyDown();
    if (isConverting_) {
        run_->StopEncoding(keeps);
        Find(ids::kRunDescription).SetText(GetText(texts::kStopping));  // a slow disk may take its time
    }
    return keeps;
}

void KavelMainWindow::StopForQuitting() {
    isQuitting_ = true;
    if (!isConverting_ || run_->IsStopping()) return;
    const bool keeps = GetKeepIncompleteFilesWhenEncodeIsCanceled();
    if (keeps) platform::EndWithin(kPatienceForKeptFile);
    run_->StopEncoding(keeps);
}

void KavelMainWindow::SetShowPreviews(bool shows) {
    if (run_) run_->showPreviews = shows;
}

void KavelMainWindow::EnterRunLayout() {
    if (heightBeforeRun_) return;
    platform::Window& window = GetWindow();
    heightBeforeRun_ = window.GetContentBounds().height;
    window.SetSizeLimits({minimumSize_.width, kRunHeight}, window.GetMaximumSize());
    if (!window.IsZoomed()) SetHeight(GetStructureBounds().height + kRunHeight - *heightBeforeRun_, true);
    CrossFade(Find(ids::kConvertButton), Find(ids::kStopButton));
    odometers_->SlideOut();
    FinishEncodingUI();
}

void KavelMainWindow::LeaveRunLayout() {
    const double height = *std::exchange(heightBeforeRun_, std::nullopt);
    GetWindow().SetSizeLimits(minimumSize_, GetWindow().GetMaximumSize());
    FitWindowToRows(kMayGrow | kMayShrink, height);
    CrossFade(Find(ids::kStopButton), Find(ids::kConvertButton));
    odometers_->SlideBack();
    gauges_->ShowProgress(std::nullopt);
    FinishEncodingUI();
}

TKavelTableCell* KavelMainWindow::RevealCell(size_t index) {
    RevealItem(int(index) + 1);
    return table_->GetCell(int(index) + 1);
}

void KavelMainWindow::DescribeJob() {
    isWaitingForDisk_ = false;
    if (run_->IsStopping()) return;
    Find(ids::kRunDescription)
        .SetText(DescribeRun(int(run_->CountWaitingRows()), table_->GetTotalDuration()));
}

void KavelMainWindow::JobStarted(size_t index, const TFSSpec&) {
    DescribeJob();
    EnterRunLayout();
    table_->RefreshRows();
    if (TKavelTableCell* const cell = RevealCell(index)) cell->SetProgress(0, true);
}

void KavelMainWindow::ProgressChanged(const ConversionProgress& progress) {
    if (isWaitingForDisk_) DescribeJob();
    if (TKavelTableCell* const cell = RevealCell(progress.row)) {
        cell->SetProgress(int(std::lround(progress.done * 100)), progress.done <= 0);
        cell->SetDescription(FormatDuration(progress.secondsDone, true));
        if (progress.preview) cell->SetThumbnail(progress.preview);
    }
    gauges_->ShowProgress(progress.runDone > 0 ? progress.runDone : kUnknownFraction);
    odometers_->ShowProgress(progress);
    const bool isNewSpeed = progress.speedFactor > 0 &&
                            std::exchange(lastSpeedFactor_, progress.speedFactor) != progress.speedFactor;
    if (isNewSpeed && feedbackListener_) feedbackListener_->SetFeedbackValue(progress.speedFactor);
}

void KavelMainWindow::UploadChanged(size_t index, const UploadProgress& progress) {
    if (isWaitingForDisk_) DescribeJob();
    const double fraction = std::clamp(progress.GetFraction(), 0.0, 1.0);
    const bool isIndeterminate = fraction <= 0 || fraction >= 1;  // before the first byte, and after the last
    if (TKavelTableCell* const cell = RevealCell(index)) {
        cell->SetProgress(int(std::lround(fraction * 100)), isIndeterminate);
        cell->SetDescription(TCFString::Format(GetText(texts::kUploadProgress),
                                               double(progress.bytesSent) / 1024,
                                               double(progress.totalBytes) / 1024, fraction * 100));
    }
    gauges_->ShowProgress(isIndeterminate ? kUnknownFraction : fraction);
    odometers_->ShowPause();
}

void KavelMainWindow::PointAtRow(int row) {
    RevealItem(row);
    table_->SelectRow(row, false, false);
}

void KavelMainWindow::JobEnded(size_t, const TFSSpec& output, OSStatus status) {
    table_->RefreshRows();
    TFSSpec folder;
    if (status != noErr || !output.TryGetParentFSRef(folder)) return;
    ++resultCount_;
    if (!std::ranges::count(resultFolders_, folder)) resultFolders_.push_back(folder);
}

void KavelMainWindow::ShowMessage(const TCFString& message, const TCFString& explanation) {
    if (ShowsAlerts())
        RunStandardAlert(kAlertCritical, message, explanation);
    else
        std::fprintf(stderr, "kavel: %s\n", MakePrintable(JoinSentences(message, explanation)).c_str());
}

/// One alert for all of a run's films.
void KavelMainWindow::ShowReports() {
    std::vector<ConversionReport> reports = std::exchange(reports_, {});
    for (ConversionReport& report : reports) {
        if (report.kind == ConversionReport::kNotUploaded)
            report.text.explanation =
                JoinSentences(report.text.explanation, GetText(texts::kOnlyUploadAgain));
    }
    if (!ShowsAlerts() || reports.size() == 1) {
        for (const ConversionReport& report : reports)
            ShowMessage(report.text.message, report.text.explanation);
    } else if (!reports.empty()) {
        ShowMessage(GetHeadline(reports), ListReports(reports));
    }
}

/// A stop takes the question away.
bool KavelMainWindow::AskWhetherToGoOn(const TCFString& message, const TCFString& explanation) {
    if (!ShowsAlerts()) {
        ShowMessage(message, explanation);
        return true;
    }
    struct StopFilter : OVStandardAlertsFilter {
        explicit StopFilter(const ConversionRun& run) : run_(run) {}
        int GetCode() override { return run_.IsStopping() ? 1000 : 0; }
        const ConversionRun& run_;
    } filter(*run_);
    return RunStandardAlertWithButtons({.message = message,
                                        .explanation = explanation,
                                        .okTitle = GetText(texts::kCancel),
                                        .cancelTitle = GetText(texts::kConvertAnyway),
                                        .filter = &filter}) == 2;
}

/// With the button that ends the wait.
void KavelMainWindow::ShowWait(const TCFString& reason) {
    EnterRunLayout();
    if (!run_->IsStopping()) Find(ids::kRunDescription).SetText(reason);
}

bool KavelMainWindow::MayUnlockKeyring() {
    if (!isRunByPerson_ || !ShowsAlerts()) return false;
    ShowWait(GetText(texts::kWaitingForKeyring));
    return true;
}

void KavelMainWindow::WaitingForDisk(const TCFString& name) {
    if (!std::exchange(isWaitingForDisk_, true)) table_->RefreshRows();  // the last one is done
    ShowWait(GetText(texts::kWaitingForDiskWith, name));
    odometers_->ShowPause();
}

void KavelMainWindow::RunEnded(OSStatus status, const std::vector<bool>& areRowsDone) {
    lastError_ = status;
    if (lastError_ == noErr) PlaySoundResource(kRunFinishedSound);
    if (feedbackListener_) feedbackListener_->SetFeedbackValue(0);
    for (size_t row = 0; row < rows_.size(); ++row)
        if (areRowsDone[row]) rows_[row]->EditsWereUsed();
    size_t firstLeft = size_t(std::ranges::find(areRowsDone, false) - areRowsDone.begin());
    if (GetClearItemListAfterEncoding()) {
        size_t row = 0;
        std::erase_if(rows_, [&](const auto&) { return areRowsDone[row++]; });
        RowsChanged(0);
        firstLeft = 0;
    }
    if (firstLeft < rows_.size()) PointAtRow(int(firstLeft) + 1);
    revealGuard_ = true;
    const TFSSpec& missed = run_->GetMissedFolder();
    if (missed.IsValid()) missedFolderDescription_ = GetText(texts::kFolderMissed, missed.GetName());
    if (status == noErr || missed.IsValid()) resultsDescription_ = DescribeResults();
    if (heightBeforeRun_) LeaveRunLayout();
    isConverting_ = false;
    {
        const StValueChanger reporting(isReporting_, true);
        SetBusy(false, false);
        platform::ProcessCommand(kCommandRunStateChanged);
        ShowReports();
    }
    FinishEncodingUI();
}

TCFString KavelMainWindow::DescribeResults() const {
    if (resultFolders_.empty()) return {};
    const TCFString folder = resultFolders_.back().GetDisplayName();
    if (resultFolders_.size() > 1) return GetText(texts::kResultsAreInMany, folder);
    return GetText(resultCount_ == 1 ? texts::kResultIsIn : texts::kResultsAreIn, folder);
}
