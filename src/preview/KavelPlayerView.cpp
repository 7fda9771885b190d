#include "preview/KavelPlayerView.h"

#include "conversion/items/KavelAssetGroup.h"
#include "core/MediaTime.h"
#include "core/Texts.h"
#include "platform/base/FileCalls.h"
#include "preview/ItemPreparation.h"
#include "preview/MainLayout.h"
#include "preview/OpenPlayerWindow.h"
#include "preview/clips/TKavelClipTable.h"
#include "ui/table/TTableViewCell.h"

#include <cmath>

namespace {

constexpr int kFixedAudioItems = 3;  // louder, softer, mute

}  // namespace

KavelPlayerView::~KavelPlayerView() {
    CloseItem();
}

void KavelPlayerView::FinishNibSetup(KavelAssetGroup& group) {
    group_ = &group;
    if (group.GetCount() > 1) {
        clipList_ = &CreateClipListScrollView(Find(ids::kClipList), group);
    } else {
        Find(ids::kClipList).Hide();
        Find(ids::kClipListShadow).Hide();
        Find(ids::kStage).OffsetFrameEdges(0, -kClipListWidth, 0, 0);
    }
    stageWatcher_ = {*Find(ids::kStage), {kEventControlBoundsChanged}, [this](TCarbonEvent&) {
                         LayoutVideo();
                         return kEventNotHandled;
                     }};
    windowHandler_.Install(*GetOwner(), {kEventCommandProcess, kEventCommandUpdateStatus, kEventRawKeyDown,
                                         kEventRawKeyRepeat, kEventMouseWheel});
}

void KavelPlayerView::OpenItem(KavelAsset& item, std::shared_ptr<CBigFile> file) {
    const bool hadFocus = timeLine_ && timeLine_->HasFocus();
    CloseItem();
    item_ = &item;
    cutsBefore_ = item.GetCutRanges();
    wereCutsEdited_ = item.AreMarkersEdited();
    fileCalls_ = std::make_shared<platform::FileCalls>();
    const platform::FileCalls::Scope scope(fileCalls_);
    player_ = MakePlayer(item, std::move(file));
    const MPEGStreamInfo& index = item.GetStreamInfo();
    timeLineClient_ = std::make_unique<CGorimEditorTimeLineClientKavel>(
        player_.get(), index.GetEntryCount() ? &index : nullptr, this);
    const CHIView area = Find(ids::kTimeLine);
    timeLine_ = std::make_unique<CGorimEditorTimeLine>(nullptr, area.GetBounds(), *timeLineClient_);
    (*timeLine_)->SetAnchors(platform::kAnchorAll);
    timeLine_->SetCutRanges(item.GetCutRanges());
    area.AddSubview(*timeLine_);
    if (hadFocus) timeLine_->SetFocus();
    if (!player_) return;

    player_->SetPort(Find(ids::kStage));
    player_->ResetAudio();
    player_->SetVisible(IsVisible());
    PollPlayer();
    SeekToPreviewTime();
    Tick();
    RebuildTrackMenus();
    StartTimerWithInterval(0.1);
}

void KavelPlayerView::SeekToPreviewTime() {
    player_->Seek(GetFrameTime(int64_t(item_->GetPreviewTime() * kTicksPerSecond)));
}

int64_t KavelPlayerView::GetFrameTime(int64_t position) const {
    const int64_t time = item_->GetStreamInfo().SnapToAccessPoint(position, false);
    return player_->GetTimes().start + player_->SnapToFrame(time);
}

void KavelPlayerView::CloseItem() {
    RemoveFromSecondList();
    timeLine_.reset();
    timeLineClient_.reset();
    player_.reset();
    item_ = nullptr;
    pictureRatio_ = 0;
    reportedStatus_ = noErr;
    lastProgress_.reset();
    RebuildTrackMenus();
}

/// Cuts go into the item at once, so that none is lost however the preview ends.
void KavelPlayerView::CutRangesChanged(const GorimMarkers& ranges) {
    if (ranges == item_->GetCutRanges()) return;
    item_->SetCutRanges(ranges);
    item_->SetMarkersEdited(wereCutsEdited_ || ranges != cutsBefore_);
    if (!clipList_) return;
    if (TTableViewCell* const cell = clipList_->CellForRow(clipList_->GetStorage()->IndexOfRow(item_)))
        cell->Refresh();
}

void KavelPlayerView::VisibilityChanged() {
    if (player_) player_->SetVisible(IsVisible());
}

void KavelPlayerView::Tick() {
    PollPlayer();
    UpdatePlayButton();
    ReportUnreadableSource();
}

void KavelPlayerView::PollPlayer() {
    if (!player_) return;
    const double ratio = player_->GetStreamInfo().ratio;
    if (std::exchange(pictureRatio_, ratio) != ratio) LayoutVideo();
    const PlayerTimes times = player_->GetTimes();
    timeLine_->SetTimes(times);
    PauseWhenStalled(times);
}

void KavelPlayerView::PauseWhenStalled(const PlayerTimes& times) {
    constexpr double kMaxStall = 3;  // seconds
    const double now = platform::GetCurrentEventTime();
    if (player_->IsPaused())
        lastProgress_.reset();
    else if (!lastProgress_ || lastProgress_->current != times.current)
        lastProgress_ = {times.current, times.clock, now};
    else if (std::exchange(lastProgress_->clock, times.clock) == times.clock &&
             now - lastProgress_->seenAt > kMaxStall)
        player_->SetPaused(true);
}

void KavelPlayerView::ReportUnreadableSource() {
    if (isSwitching_) return;  // away from it, or with a message about the same disk
    const bool isDiskSilent = player_ && fileCalls_->GetLongest().seconds > kDiskPatience;
    const OSStatus status = isDiskSilent ? OSStatus(kErrNoSuchVolume)
                            : player_    ? player_->GetStatus()
                                         : noErr;
    if (status == noErr || std::exchange(reportedStatus_, status) == status) return;
    const CHIView held = GetView();
    Pause();
    ShowUnreadableSourceAlert(status, GetOwner());
}

/// As large as it fits, in the middle of the stage.
void KavelPlayerView::LayoutVideo() {
    if (!player_ || pictureRatio_ <= 0) return;
    const HIRect stage = Find(ids::kStage).GetBounds();
    const double width = std::min(stage.width, std::trunc(stage.height / pictureRatio_));
    const double height = width < stage.width ? stage.height : std::trunc(width * pictureRatio_);
    player_->SetVideoRect(
        {std::trunc((stage.width - width) / 2), std::trunc((stage.height - height) / 2), width, height});
    player_->UpdateDisplayList();
}

void KavelPlayerView::UpdatePlayButton() {
    const bool isPaused = !player_ || player_->IsPaused();
    const CHIView button = Find(ids::kPlayButton);
    const TCFString picture = isPaused ? "play_button" : "pause_button";
    if (button.GetTitle() == picture) return;
    button.SetTitle(picture);
    button->SetAccessibleName(GetText(isPaused ? texts::kPlay : texts::kPause).GetUTF8CString());
}

/// Without a player the menus list nothing, and their own items are disabled.
void KavelPlayerView::RebuildTrackMenus() {
    if (platform::Menu* const menu = platform::GetMenuBar().FindMenu(kAudioMenuID)) {
        menu->DeleteItems(kFixedAudioItems + 1);
        for (int i = 1; i <= kFixedAudioItems; ++i)
            menu->ChangeItem(i, [this](platform::MenuItem& item) { item.isEnabled = player_ != nullptr; });
        if (player_) player_->BuildAudioMenu(*menu);
    }
    if (platform::Menu* const menu = platform::GetMenuBar().FindMenu(kSubtitleMenuID)) {
        menu->DeleteItems(2);
        if (player_) player_->BuildSubtitleMenu(*menu);
        const bool hasTracks = menu->CountItems() > 1;
        menu->ChangeItem(1, [&](platform::MenuItem& item) {
            item.text = GetText(hasTracks ? texts::kSubtitlesOff : texts::kNoTrack).GetUTF8CString();
            item.isEnabled = hasTracks;
            item.isChecked = item.isChecked && hasTracks;
        });
    }
}
