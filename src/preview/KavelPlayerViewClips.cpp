// The preview's modal loop, and switching and removing the clips of its row.
#include "conversion/items/KavelAssetGroup.h"
#include "core/Errors.h"
#include "core/Texts.h"
#include "preview/ItemPreparation.h"
#include "preview/KavelPlayerView.h"
#include "preview/clips/TKavelClipTable.h"
#include "ui/services/StandardAlerts.h"

void KavelPlayerView::RunModal() {
    clipList_ ? clipList_->GetView().SetFocus() : timeLine_->SetFocus();
    while (keepsRunning_ && GetOwner()) {
        isSwitching_ = false;
        GetOwner()->RunModalLoop();
        if (!isSwitching_) break;
        while (keepsRunning_ && GetOwner() && GetSelectedClip() != item_) OpenSelectedClip();
    }
}

void KavelPlayerView::ReleaseGroup() {
    if (clipList_) clipList_->SetStorage(nullptr);
    CloseItem();
}

void KavelPlayerView::Close() {
    keepsRunning_ = false;
    GetOwner()->QuitModalLoop();
}

/// The open one while none is selected.
KavelAsset* KavelPlayerView::GetSelectedClip() const {
    auto* const selected =
        clipList_ ? static_cast<KavelAsset*>(clipList_->GetRowValue(clipList_->FirstSelectedRow())) : nullptr;
    return selected ? selected : item_;
}

/// Indexing and a slow disk have loops of their own, which mustn't run inside the click that chose the clip:
/// the present loop ends first, be it the preview's or that of another clip's indexing.
void KavelPlayerView::SwitchToSelectedClip() {
    if (!isIndexing_ && (GetSelectedClip() == item_ || !keepsRunning_)) return;
    isSwitching_ = true;
    GetOwner()->QuitModalLoop();
}

void KavelPlayerView::OpenSelectedClip() {
    KavelAsset& clip = *GetSelectedClip();
    if (!EnsureItemSourceReachable(clip, GetOwner())) return SelectOpenClip();
    if (NeedsIndexing(clip)) return IndexClip(clip);
    // The person may choose another one meanwhile, or remove this one.
    const auto isLeft = [&] { return !keepsRunning_ || !GetOwner() || GetSelectedClip() != &clip; };
    std::shared_ptr<CBigFile> file;
    OSStatus status = CatchStatus("preview", [&] { file = OpenForPlayer(clip, isLeft); });
    if (isLeft()) return;
    if (status != noErr) {
        reportedStatus_ = status;
        ShowUnreadableSourceAlert(status, GetOwner());
        return SelectOpenClip();
    }
    GetPreviewTitle(GetOwner()).SetText(clip.GetDisplayName());
    status = CatchStatus("preview", [&] { OpenItem(clip, std::move(file)); });
    if (status != noErr) ShowUnreadableSourceAlert(status, GetOwner());
}

void KavelPlayerView::IndexClip(KavelAsset& clip) {
    // No view can lie over the video.
    if (player_) {
        player_->SetPaused(true);
        player_->SetVisible(false);
    }
    isIndexing_ = true;
    clipList_->SetLocked(true);
    RunIndexingModal(clip, GetOwner());
    clipList_->SetLocked(false);
    isIndexing_ = false;
    if (!keepsRunning_ || !GetOwner()) return;
    clipList_->RowChanged(clipList_->GetStorage()->IndexOfRow(&clip));  // the index has told its length
    clipList_->GetView().SetFocus();
    VisibilityChanged();
    if (GetSelectedClip() == &clip && NeedsIndexing(clip)) SelectOpenClip();
}

/// After another couldn't be opened. Without an open one the preview ends.
void KavelPlayerView::SelectOpenClip() {
    if (!item_) return Close();
    clipList_->SelectRow(clipList_->GetStorage()->IndexOfRow(item_), false, false);
}

void KavelPlayerView::AskToRemoveClips(int row) {
    if (!clipList_ || isIndexing_) return;
    const std::vector<int> rows =
        clipList_->IsRowSelected(row) ? clipList_->CollectSelectedRows() : std::vector{row};
    if (rows.size() > 1 && int(rows.size()) == group_->GetCount()) {
        const int answer = RunStandardAlertWithButtons({.style = kAlertCritical,
                                                        .message = GetText(texts::kRemoveAllClips),
                                                        .explanation = GetText(texts::kRemoveAllClipsAdvice),
                                                        .okTitle = GetText(texts::kRemove),
                                                        .cancelTitle = TCFString(),
                                                        .defaultButton = 2,
                                                        .parent = GetOwner()});
        if (answer != 1) return;
    } else if (std::ranges::any_of(rows, [this](int each) {
                   const KavelAsset& clip = *group_->GetAsset(each - 1);
                   return clip.AreMarkersEdited() || clip.IsDescriptionEdited();
               })) {
        if (!ConfirmLosingEdits(GetOwner())) return;
    }
    RemoveClips(rows);
}

/// The open clip stays open unless it is among them.
void KavelPlayerView::RemoveClips(const std::vector<int>& rows) {
    TTableStorage& storage = *clipList_->GetStorage();
    if (std::ranges::binary_search(rows, storage.IndexOfRow(item_))) {
        CloseItem();
        zoomsBack_ = false;
    }
    storage.RemoveRows(rows);
    clipList_->Reload();
    if (storage.CountRows() == 0) return Close();
    const int row = item_ ? storage.IndexOfRow(item_) : std::min(rows.front(), storage.CountRows());
    clipList_->ScrollRowIntoView(row);
    clipList_->SelectRow(row, false, true);
}
