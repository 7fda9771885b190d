#include "preview/ItemPreparation.h"

#include "Lib/AV/player/AVPublicInterfaceKavel.h"
#include "conversion/items/SourceAdder.h"
#include "core/Errors.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "core/threads/BackgroundWork.h"
#include "media/sources/SourceFiles.h"
#include "platform/base/FileCalls.h"
#include "platform/ui/Application.h"
#include "preview/MainLayout.h"
#include "preview/index/KavelParsingDelegate.h"
#include "preview/players/CKavelAVPlayer.h"
#include "preview/players/CKavelQTPlayer.h"
#include "ui/services/StandardAlerts.h"
#include "ui/skin/ProgressBars.h"

bool EnsureItemSourceReachable(KavelAsset& item, WindowRef window) {
    if (!item.GetSourceSpec().Exists()) item.RefreshSourceLocation();
    const OSStatus status = item.GetSourceSpec().GetStatus();
    if (status == noErr) return true;
    const TCFString ownName = item.GetSourceSpec().GetName(),
                    name = ownName.IsEmpty() ? item.GetDisplayName() : ownName;
    platform::Beep();
    if (status == kErrNotFound)
        RunStandardAlert(kAlertWarning, TCFString::Format(GetText(texts::kSourceMissing), name),
                         GetText(texts::kSourceMissingAdvice), false, window);
    else
        RunStandardAlert(kAlertWarning, GetText(texts::kCannotOpenOne, name), ExplainOpeningError(status),
                         false, window);
    return false;
}

bool ConfirmLosingEdits(WindowRef window) {
    return RunStandardAlertWithButtons({.style = kAlertCritical,
                                        .message = GetText(texts::kEditsAreLost),
                                        .explanation = GetText(texts::kEditsAreLostAdvice),
                                        .okTitle = GetText(texts::kDiscard),
                                        .cancelTitle = "",
                                        .parent = window}) == 1;
}

void ShowUnreadableSourceAlert(OSStatus status, WindowRef window) {
    if (status == av::AVErrorInterfaceKavel::kErrReported) return;
    const bool hasNoPicture = status == kErrNoUsableStream || status == kErrNoVideoDecoder;
    const TCFString message = hasNoPicture
                                  ? GetText(texts::kCannotPlayVideo, GetApplicationName())
                                  : TCFString::Format(GetText(texts::kCannotOpenFilm), GetApplicationName());
    const TCFString reason = ExplainOpeningError(status);
    RunStandardAlert(kAlertCritical, message, reason.IsEmpty() ? GetText(texts::kNoPicturesAdvice) : reason,
                     false, window);
}

OSStatus WaitForSource(const KavelAsset& item, const std::function<bool()>& isCancelled) {
    const KavelAsset::SourceKind kind = item.GetSourceKind();
    // The others are opened by their player's threads.
    if (kind != KavelAsset::kProgramStream && kind != KavelAsset::kTransportStream) return noErr;
    const auto calls = std::make_shared<platform::FileCalls>();
    const auto open = [calls, source = item.GetSourceSpec(), ranges = item.GetFileRanges()] {
        const platform::FileCalls::Scope scope(calls);
        // What else is wrong with it the player will tell.
        CatchAndReport("opening", [&] { OpenMPEGFile(source, ranges)->GetLength(); });
    };
    const auto watch = [&] {
        if (calls->GetLongest().seconds > (isCancelled() ? 0 : kDiskPatience))
            ThrowLException(kErrNoSuchVolume);
    };
    return CatchStatus("waiting for a disk", [&] { RunInBackground(open, watch); });
}

bool NeedsIndexing(KavelAsset& item) {
    return !item.IsSourceIndexed();
}

void RunIndexingModal(KavelAsset& item, WindowRef window) {
    const CHIView overlay = CHIView::GetContentView(window).FindSubview({ids::kIndexingPanel});
    const CHIView bar = overlay.FindSubview({ids::kIndexingProgress});
    if (!HIViewAttachment::Find(bar, HIProgressbarCustomDrawAttachment::kKey))
        Attach<HIProgressbarCustomDrawAttachment>(bar);
    overlay.BringToFront();
    overlay.Show();
    // Screen readers tell how far it is; on the button, a space that is meant to play the film would cancel.
    bar->SetFocusable(true);
    bar->SetDrawsOwnFocus(true);
    bar.SetFocus();
    const OSStatus status = CatchStatus("indexing", [&] {
        KavelParsingDelegate delegate(bar);
        delegate.Start(item);
        window->RunModalLoop();
        if (delegate.GetStatus() != noErr) ThrowLException(delegate.GetStatus());
    });
    overlay.Hide();
    if (status != noErr) ShowUnreadableSourceAlert(status, window);
}

std::unique_ptr<CKavelPlayer> MakePlayer(KavelAsset& item) {
    switch (item.GetSourceKind()) {
        case KavelAsset::kMovie:
            return std::make_unique<CKavelQTPlayer>(item);
        case KavelAsset::kProgramStream:
        case KavelAsset::kTransportStream:
            return std::make_unique<CKavelAVPlayer>(item);
        default:
            return nullptr;
    }
}

void PostQuitCommand() {
    COneShot::Post([] { platform::ProcessCommand(kCommandQuit); });
}

CHIView GetPreviewTitle(WindowRef window) {
    return CHIView::GetRoot(window).FindSubview({ids::kWindowTitle, 1});
}
