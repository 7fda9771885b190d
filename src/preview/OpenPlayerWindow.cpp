#include "preview/OpenPlayerWindow.h"

#include "conversion/items/KavelAssetGroup.h"
#include "core/Errors.h"
#include "core/threads/BackgroundWork.h"
#include "platform/gl/GLContext.h"
#include "preview/ItemPreparation.h"
#include "preview/KavelPlayerView.h"
#include "preview/MainLayout.h"
#include "ui/Transitions.h"
#include "ui/attachments/HIViewFadeAttachment.h"
#include "ui/core/TWindow.h"
#include "ui/skin/T6Picture.h"
#include "ui/table/TTableView.h"
#include "ui/table/TTableViewCell.h"

namespace {

constexpr double kTitleFadeSeconds = 0.5;

HIRect ToGlobal(const CHIView& view, const HIRect& rect) {
    return HIRect::At(view->ConvertToGlobal(rect.GetOrigin()), rect.GetSize());
}

/// Where a bar is when it has slid out at the bottom.
HIRect GetBottomEdge(const CHIView& bar) {
    const HIRect frame = bar.GetFrame();
    return {frame.x, frame.GetBottom(), frame.width, 0};
}

/// Hides the bar at once; its picture follows by itself.
void SlideOut(const CHIView& bar) {
    if (bar.GetOwner())
        StartViewZoomTransition({.view = bar, .start = bar.GetFrame(), .end = GetBottomEdge(bar)});
}

/// While it lives the main window is the preview's: no list, no footer, and the item's name above. Whoever
/// closes the window closes the preview.
class PreviewSession {
public:
    PreviewSession(KavelAssetGroup& group, WindowRef window, const CHIView& dashboard, int row,
                   TTableView& table)
        : group_(group),
          window_(window),
          content_(CHIView::GetContentView(window)),
          dashboard_(dashboard),
          tableView_(table.GetView()),
          table_(table),
          row_(row),
          image_(group.GetPreviewImage(true)),
          hasClipList_(group.GetCount() > 1) {
        commands_.Install(*window_, {kEventRawKeyDown, kEventCommandProcess, kEventWindowClose});
        title_.SetText(group.GetDisplayName());
        if (!wasTitleVisible_)
            HIViewFadeAttachment::FadeView(title_, HIViewFadeAttachment::kFadeIn, kTitleFadeSeconds);
    }

    ~PreviewSession() {
        backdrop_.Hide();
        tableView_.Show();
        list_.Show();
        footer_.Show();
        if (wasTitleVisible_)
            title_.SetText(oldTitle_);
        else
            HIViewFadeAttachment::FadeView(title_, HIViewFadeAttachment::kFadeOut, kTitleFadeSeconds);
        if (!tableView_.GetOwner()) return;
        tableView_.SetFocus();
        if (zoomsBack_)
            StartZoomTransition(window_.get(), image_, ToGlobal(content_, GetStage()), RevealRow());
    }

    void Run() {
        KavelAsset& item = *group_.GetAsset(0);
        ZoomToBackdrop();
        RunInBackground(platform::GLContext::LoadDriver);
        if (NeedsIndexing(item)) {
            WaitForTransitionWindowAnimation(zoom_);
            ShowBackdrop();
            SlideOut(footer_);
            if (!isDismissed_) RunIndexingModal(item, window_.get());
            if (NeedsIndexing(item)) return;
        }
        std::shared_ptr<CBigFile> file;
        OSStatus status =
            CatchStatus("preview", [&] { file = OpenForPlayer(item, [this] { return isDismissed_; }); });
        if (status != noErr) {
            if (!isDismissed_) ShowUnreadableSourceAlert(status, window_.get());
            return;
        }
        const CHIView view = KavelPlayerView::Create();
        KavelPlayerView& preview = *KavelPlayerView::FromHIView(view);
        status = CatchStatus("preview", [&] {
            Build(view);
            preview.FinishNibSetup(group_);
            preview.OpenItem(item, std::move(file));  // the first frame is decoded while the picture grows
            SlideIn(view);
            if (!isDismissed_) preview.RunModal();
            SlideOut(view.FindSubview({ids::kPlayerFooter}));
        });
        preview.ReleaseGroup();
        zoomsBack_ = preview.ZoomsBack();
        view.RemoveFromSuperview();
        if (status != noErr) ShowUnreadableSourceAlert(status, window_.get());
    }

private:
    /// Gets what is pressed while the preview is still opening: a slow disk takes its time for that.
    OSStatus HandleCommand(TCarbonEvent& event) {
        if (event.GetType() == kEventWindowClose) {
            TCarbonEvent key(kEventRawKeyDown);  // which closes whatever is shown by now
            key.Set(kParamCharacter, kKeyEscape);
            window_->Send(key);
            return noErr;
        }
        if (event.Get(kParamCommand).commandID == kCommandQuit)
            PostQuitCommand();
        else if (event.Get(kParamCharacter) != kKeyEscape)
            return kErrNotHandled;
        isDismissed_ = true;
        return noErr;
    }

    /// In the content view.
    HIRect GetPreviewFrame() const {
        const HIRect bounds = content_.GetBounds();
        const double top = dashboard_.GetFrame().GetBottom();
        return {0, top, bounds.width, bounds.height - top};
    }

    HIRect GetStage() const {
        const HIRect frame = GetPreviewFrame();
        const double left = hasClipList_ ? KavelPlayerView::kClipListWidth : 0;
        return {left, frame.y, frame.width - left, frame.height - KavelPlayerView::kFooterHeight};
    }

    /// Answers where on the screen its picture is.
    HIRect RevealRow() {
        table_.ScrollRowIntoView(row_);
        const TTableViewCell* const cell = table_.CellForRow(row_);
        if (!cell) return ToGlobal(content_, GetStage());
        const CHIView picture = cell->GetView().FindSubview({ids::kPicture}, false);
        const CHIView view = picture ? picture : cell->GetView();
        return ToGlobal(view, view.GetBounds());
    }

    void ZoomToBackdrop() {
        zoom_ = StartZoomTransition(window_.get(), image_, RevealRow(), ToGlobal(content_, GetStage()), {},
                                    false);
        tableView_.Hide();
    }

    /// The item's picture stands where the video will be.
    void ShowBackdrop() {
        T6Picture& picture = *GetT6PictureFromView(backdrop_);
        picture.SetImage(image_, true, true, true);
        picture.SetBackgroundColor(KavelPlayerView::kStageColor);
        backdrop_.SetFrame(GetStage());
        backdrop_.Show();
        list_.Hide();
        CloseZoomTransition(zoom_);
    }

    void Build(const CHIView& view) const {
        LoadNibWindowContentIntoView(view, "main", "Player");
        view.Hide();
        content_.AddSubview(view);
        view.SetFrame(GetPreviewFrame());
        view->SetAnchors(platform::kAnchorAll);
        TViewPlus::ApplyNibPropertiesInTree(view);
    }

    void SlideIn(const CHIView& view) {
        const CHIView bar = view.FindSubview({ids::kPlayerFooter});
        const Transition slide = StartViewZoomTransition(
            {.view = bar, .start = GetBottomEdge(bar), .end = bar.GetFrame(), .closesItself = false});
        WaitForTransitionWindowAnimation(slide);
        WaitForTransitionWindowAnimation(zoom_);
        bar.Show();
        view.Show();
        for (const CHIView& covered : {backdrop_, list_, footer_}) covered.Hide();
        CloseZoomTransition(slide);
        CloseZoomTransition(zoom_);
    }

    KavelAssetGroup& group_;
    const platform::Ref<platform::Window> window_;
    const CHIView content_, dashboard_, tableView_;
    const CHIView list_{content_, {ids::kListArea}}, footer_{content_, {ids::kFooter}};
    const CHIView backdrop_{content_, {ids::kBackdrop}}, title_ = GetPreviewTitle(window_.get());
    const TCFString oldTitle_ = title_.GetText();
    const bool wasTitleVisible_ = title_.IsLatentlyVisible();
    TTableView& table_;
    const int row_;
    const TCGImage image_;
    const bool hasClipList_;
    Transition zoom_;
    bool zoomsBack_ = true, isDismissed_ = false;
    TEventHandler<PreviewSession> commands_{this, &PreviewSession::HandleCommand};
};

}  // namespace

void OpenPlayerWindow(KavelAssetGroup& group, WindowRef window, const CHIView& dashboard, int row,
                      TTableView& table) {
    if (group.GetCount() == 0 || !EnsureItemSourceReachable(*group.GetAsset(0), window)) return;
    PreviewSession(group, window, dashboard, row, table).Run();
}
