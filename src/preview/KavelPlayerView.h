// The preview: one row's picture, its time line and its clips, laid over the main window's list. Main thread
// only.
#pragma once

#include "platform/ui/Window.h"
#include "preview/timeline/CGorimEditorTimeLineClientKavel.h"
#include "ui/core/TViewPlus.h"

namespace platform {
class FileCalls;
}
class KavelAssetGroup;
class TKavelClipTable;

/// KavelPlayerView.cpp holds the player, KavelPlayerViewCommands.cpp what the person does with it, and
/// KavelPlayerViewClips.cpp the clips and the modal loop.
class KavelPlayerView : public TContainerView, public LPeriodical, public CKavelEditorClientDelegate {
    VIEW_CLASS(KavelPlayerView, "com.ostrev.kavel.KavelPlayerView", "OsVs", "KaPV")
    static constexpr double kClipListWidth = 160, kFooterHeight = 113;
    static constexpr platform::Color kStageColor = platform::Color::FromFloats(0.1, 0.1, 0.105);

    explicit KavelPlayerView(platform::View& view) : TContainerView(view) {}
    ~KavelPlayerView() override;

    /// Once, when the view is in its window. The group outlives the preview.
    void FinishNibSetup(KavelAssetGroup& group);
    /// Shows the item, paused at the time of its picture in the list. It must be indexed, and the file be
    /// what OpenForPlayer answers.
    void OpenItem(KavelAsset& item, std::shared_ptr<CBigFile> file);
    KavelAsset* GetItem() const { return item_; }
    /// Returns when the person has closed the preview or removed its last clip.
    void RunModal();
    void Close();
    /// Lets go of the group and its item; the view may be held for longer than they live.
    void ReleaseGroup();
    /// False once the item that was open has been removed.
    bool ZoomsBack() const { return zoomsBack_; }

    void CutRangesChanged(const GorimMarkers& ranges) override;
    void Tick() override;
    void VisibilityChanged() override;
    OSStatus ProcessCommand(const HICommand& command) override;

private:
    CHIView Find(OSType signature) const { return GetView().FindSubview({signature}); }

    // The player.
    void CloseItem();
    void SeekToPreviewTime();
    /// Of the frame, or in a recording the access point, that is shown so far from the start; for the player.
    int64_t GetFrameTime(int64_t position) const;
    void PollPlayer();
    void PauseWhenStalled(const PlayerTimes& times);
    void ReportUnreadableSource();
    void LayoutVideo();
    void UpdatePlayButton();
    void RebuildTrackMenus();

    // Commands, keys and the wheel.
    OSStatus HandleWindowEvent(TCarbonEvent& event);
    bool IsCommandEnabled(OSType command) const;
    bool DoCommand(OSType command);
    bool DoPlayerCommand(OSType command);
    bool HandleKey(char32_t key, bool isHeld);
    void DeleteByKey(bool isHeld);
    bool HandleWheel(const TCarbonEvent& event);
    void TogglePlaying();
    void Pause();
    void Step(bool forward);
    void StepWithHeldKey(bool forward);

    // Clips.
    KavelAsset* GetSelectedClip() const;
    void SwitchToSelectedClip();
    void OpenSelectedClip();
    void IndexClip(KavelAsset& clip);
    void SelectOpenClip();
    void AskToRemoveClips(int row);
    void RemoveClips(const std::vector<int>& rows);

    KavelAssetGroup* group_ = nullptr;
    TKavelClipTable* clipList_ = nullptr;  // null for a single item
    KavelAsset* item_ = nullptr;
    std::unique_ptr<CKavelPlayer> player_;            // null for a source that nothing plays
    std::shared_ptr<platform::FileCalls> fileCalls_;  // of the player
    std::unique_ptr<CGorimEditorTimeLineClientKavel> timeLineClient_;
    std::unique_ptr<CGorimEditorTimeLine> timeLine_;
    GorimMarkers cutsBefore_;  // when the item was opened
    bool wereCutsEdited_ = false;
    double pictureRatio_ = 0;  // height / width
    OSStatus reportedStatus_ = noErr;
    double wheelRest_ = 0;
    double firstStep_ = 0, lastStep_ = 0, lastArrow_ = 0;  // of the arrow key that is held

    struct Progress {
        int64_t current, clock;
        double seenAt;
    };
    std::optional<Progress> lastProgress_;  // while playing

    bool keepsRunning_ = true, isSwitching_ = false, isIndexing_ = false, zoomsBack_ = true;
    TEventHandler<KavelPlayerView> windowHandler_{this, &KavelPlayerView::HandleWindowEvent};
    platform::EventHandler stageWatcher_;
};
