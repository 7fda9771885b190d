// The main window during a run: it starts and stops it, and shows what it tells.
#include "app/mainwindow/KavelMainWindow.h"
#include "app/services/Sounds.h"
#include "conversion/items/SourceDescriptions.h"
#include "core/AppPreferences.h"
#include "core/Texts.h"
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

}  // namespace

void KavelMainWindow::StartEncoding(bool showsErrorDialogs) {
    if (IsBusy() || rows_.empty()) return;
    run_ = std::make_unique<ConversionRun>(rows_, static_cast<ConversionRunClient&>(*this));
    run_->joinMode = IsJoinMode();
    run_->showPreviews = GetShowPreviewsDuringEncoding();
    isConverting_ = true;
    showsErrorDialogs_ = showsErrorDialogs;
    revealGuard_ = false;
    lastError_ = noErr;
    if (infoWindow_) infoWindow_->Close();
    SetBusy(true, false);
    run_->StartEncoding();
}

bool KavelMainWindow::StopEncoding() {
    const bool keeps = GetKeepIncompleteFilesWhenEncodeIsCanceled() != IsAlternativeKeyDown();
    if (isConverting_) run_->StopEncoding(keeps);
    return keeps;
}

void KavelMainWindow::SetShowPreviews(bool shows) {
    if (run_) run_->showPreviews = shows;
}

void KavelMainWindow::EnterRunLayout() {
    platform::Window& window = GetWindow();
    heightBeforeRun_ = window.GetContentBounds().height;
    window.SetSizeLimits({minimumSize_.width, kRunHeight}, window.GetMaximumSize());
    if (!window.IsZoomed()) SetHeight(GetStructureBounds().height + kRunHeight - *heightBeforeRun_, true);
    CrossFade(Find("Star"), Find("not!"));
    odometers_->SlideOut();
    FinishEncodingUI();
}

void KavelMainWindow::LeaveRunLayout() {
    const double height = *std::exchange(heightBeforeRun_, std::nullopt);
    GetWindow().SetSizeLimits(minimumSize_, GetWindow().GetMaximumSize());
    FitWindowToRows(kMayGrow | kMayShrink, height);
    CrossFade(Find("not!"), Find("Star"));
    odometers_->SlideBack();
    gauges_->ShowProgress(std::nullopt);
    FinishEncodingUI();
}

TKavelTableCell* KavelMainWindow::RevealCell(size_t index) {
    RevealItem(int(index) + 1);
    return table_->GetCell(int(index) + 1);
}

void KavelMainWindow::JobStarted(size_t index, const TFSSpec&) {
    Find("PDes").SetText(
        DescribeRun(IsJoinMode() ? 0 : GetItemCount() - int(index) - 1, table_->GetTotalDuration()));
    if (!heightBeforeRun_) EnterRunLayout();
    table_->RefreshRows();
    if (TKavelTableCell* const cell = RevealCell(index)) cell->SetProgress(0, true);
}

void KavelMainWindow::ProgressChanged(const ConversionProgress& progress) {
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
    const double fraction = std::clamp(progress.GetFraction(), 0.0, 1.0);
    const bool isIndeterminate = fraction <= 0 || fraction >= 1;  // before the first byte, and after the last
    if (TKavelTableCell* const cell = RevealCell(index)) {
        cell->SetProgress(int(std::lround(fraction * 100)), isIndeterminate);
        cell->SetDescription(TCFString::Format(GetText(texts::kUploadProgress),
                                               double(progress.bytesSent) / 1024,
                                               double(progress.totalBytes) / 1024, fraction * 100));
    }
    gauges_->ShowProgress(isIndeterminate ? kUnknownFraction : fraction);
}

void KavelMainWindow::PointAtRow(int row) {
    RevealItem(row);
    table_->SelectRow(row, false, false);
}

void KavelMainWindow::ShowMessage(const TCFString& message, const TCFString& explanation) {
    if (showsErrorDialogs_)
        RunStandardAlert(kAlertCritical, message, explanation);
    else  // no status tells a script of a loss or a failed upload
        std::fprintf(stderr, "kavel: %s\n", MakePrintable(JoinSentences(message, explanation)).c_str());
}

void KavelMainWindow::ShowRefusal(const TCFString& message, const TCFString& explanation) {
    RunStandardAlert(kAlertInformation, message, explanation);
}

void KavelMainWindow::ShowLoss(const TCFString& message, const TCFString& explanation) {
    losses_.push_back({message, explanation});
}

/// One alert for all of a run's films.
void KavelMainWindow::ShowLosses() {
    const std::vector<ConversionErrorText> losses = std::exchange(losses_, {});
    if (!showsErrorDialogs_ || losses.size() == 1) {
        for (const ConversionErrorText& loss : losses) ShowMessage(loss.message, loss.explanation);
    } else if (!losses.empty()) {
        TCFString list = GetText(texts::kManyLossesAdvice) + "\n";
        for (const ConversionErrorText& loss : losses) list += "\n• " + loss.message;
        ShowMessage(GetText(texts::kManyLosses), list);
    }
}

bool KavelMainWindow::AskWhetherToGoOn(const TCFString& message, const TCFString& explanation) {
    return RunStandardAlertWithButtons({.message = message,
                                        .explanation = explanation,
                                        .okTitle = GetText(texts::kCancel),
                                        .cancelTitle = GetText(texts::kConvertAnyway)}) == 2;
}

void KavelMainWindow::RunEnded(OSStatus status, size_t rowsDone) {
    lastError_ = status == noErr && rowsDone < rows_.size() ? kErrCancelled : status;
    if (lastError_ == noErr) PlaySoundResource(kRunFinishedSound);
    if (feedbackListener_) feedbackListener_->SetFeedbackValue(0);
    for (size_t index = 0; index < rowsDone; ++index) rows_[index]->EditsWereUsed();
    if (rowsDone > 0 && GetClearItemListAfterEncoding()) {
        rows_.erase(rows_.begin(), rows_.begin() + ptrdiff_t(rowsDone));
        table_->Reload();
        if (!rows_.empty()) PointAtRow(1);  // the one that failed or was stopped
    }
    revealGuard_ = true;
    if (heightBeforeRun_) LeaveRunLayout();
    // The run counts as going on meanwhile: nobody may start another one inside this call.
    ShowLosses();
    isConverting_ = false;
    SetBusy(false, false);
}
