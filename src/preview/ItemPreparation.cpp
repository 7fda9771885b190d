#include "preview/ItemPreparation.h"

#include "Lib/AV/player/AVPublicInterfaceKavel.h"
#include "conversion/items/SourcesNotAdded.h"
#include "core/Errors.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "core/threads/BackgroundWork.h"
#include "media/sources/SourceFiles.h"
#include "platform/base/FileCalls.h"
#include "platform/base/FileMemory.h"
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
                                        .defaultButton = 2,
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

std::shared_ptr<CBigFile> OpenForPlayer(KavelAsset& item, const std::function<bool()>& isCancelled) {
    const KavelAsset::SourceKind kind = item.GetSourceKind();
    if (kind != KavelAsset::kProgramStream && kind != KavelAsset::kTransportStream) return nullptr;
    // What a recording has gained since it was indexed has no place on the time line.
    const std::vector<MPEGStreamInfoEntry>& entries = item.GetStreamInfo().GetEntries();
    const bool endsWithIndex = !item.IsRecording() && !entries.empty() && entries.back().byteOffset > 0;
    const int64_t end = endsWithIndex ? entries.back().byteOffset : INT64_MAX;
    const auto calls = std::make_shared<platform::FileCalls>();
    const auto open = [calls, source = item.GetSourceSpec(), ranges = item.GetFileRanges(),
                       file = item.GetOpenFile(), end]() -> std::shared_ptr<CBigFile> {
        const platform::FileCalls::Scope scope(calls);
        const platform::FileMemory::Scope memory(std::make_shared<platform::FileMemory>());
        // It knows its length: the main thread asks for that at each seek, and would have to ask the disk.
        return std::make_shared<CVectoredFile>(OpenMPEGFile(source, ranges, file),
                                               std::vector<CVectoredFile::Extent>{{0, end}});
    };
    return RunInBackground(open, [&] {
        if (isCancelled() || calls->GetLongest().seconds > kDiskPatience) ThrowLException(kErrNoSuchVolume);
    });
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

std::unique_ptr<CKavelPlayer> MakePlayer(KavelAsset& item, std::shared_ptr<CBigFile> file) {
    switch (item.GetSourceKind()) {
        case KavelAsset::kMovie:
            return std::make_unique<CKavelQTPlayer>(item);
        case KavelAsset::kProgramStream:
        case KavelAsset::kTransportStream:
            return std::make_unique<CKavelAVPlayer>(item, std::move(file));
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
