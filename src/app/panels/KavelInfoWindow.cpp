#include "app/panels/KavelInfoWindow.h"

#include "app/mainwindow/RowDisplay.h"
#include "app/panels/TrackMenus.h"
#include "core/AppPreferences.h"
#include "core/Texts.h"
#include "core/text/Trimmed.h"
#include "core/threads/BackgroundWork.h"
#include "media/mp4/MP4MetadataAtom.h"
#include "platform/graphics/ImageFile.h"
#include "preview/MainLayout.h"
#include "ui/attachments/TextFilters.h"
#include "ui/services/OpenPanels.h"
#include "ui/services/Pasteboard.h"
#include "ui/services/StandardAlerts.h"
#include "ui/skin/T6Picture.h"

#include <utility>

namespace {

constexpr int32_t kMovieKind = 0, kTVShowKind = 10;
constexpr int kMovieItem = 1, kTVShowItem = 2;
constexpr OSType kCommandTextChanged = ids::kTitle;

TCFString ReadDescription(const MP4MetadataAtom& atom) {
    for (const TCFString& text : {atom.GetDescription(), atom.GetLongDescription()}) {
        if (!text.IsEmpty()) return text;
    }
    return atom.GetComment();
}

/// What the row is called after its fields.
TCFString ComposeName(const KavelInfoMetadata& fields) {
    return fields.showName + (fields.showName.IsEmpty() || fields.episodeID.IsEmpty() ? "" : " - ") +
           fields.episodeID;
}

TCFString NumberOrNothing(int32_t number) {
    return number > 0 ? TCFString::Format("%d", number) : TCFString();
}

}  // namespace

KavelInfoWindow::KavelInfoWindow(KavelInfoWindowOwner& owner) : owner_(owner) {
    Create("InfoSheet", "main");
    fullHeight_ = GetStructureBounds().height;
    for (const CHIView& field : {Find(ids::kSeason), Find(ids::kEpisodeNumber)}) {
        constexpr int32_t kMaxDigits = 6;
        auto filter = std::make_unique<CIntegerEditTextFilter>();
        filter->SetRequirements(false, kMaxDigits);
        Attach<CEditTextFilterAttachment>(field, std::move(filter));
        Attach<HIViewTextChangeAttachment>(field, kCommandTextChanged, false, true);  // no minus sign either
    }
    for (const CHIView& field : {Find(ids::kTitle), Find(ids::kEpisodeTitle), Find(ids::kDescription)})
        Attach<HIViewTextChangeAttachment>(field, kCommandTextChanged, false, false);
    T6Picture& picture = *T6Picture::FromHIView(Find(ids::kCover));
    picture.SetShadow(true);
    picture.AcceptImageDrops();
    picture.SetFocusable(true);
}

void KavelInfoWindow::SetAssetGroup(KavelAssetGroup* group) {
    if (KavelAssetGroup* const old = std::exchange(group_, nullptr)) old->SetClient(nullptr);
    if (!group || group->GetCount() == 0) return Hide();
    group_ = group;
    group->SetClient(this);
    ShowSource();
    ShowArtwork();
    ShowMetadata();
    UpdateKindLayout(false);
}

void KavelInfoWindow::GroupDetached(KavelAssetGroup& group) {
    if (&group != group_) return;
    group_ = nullptr;
    Hide();
}

void KavelInfoWindow::FocusTitle() {
    Find(ids::kTitle).SetFocus();
    Find(ids::kTitle).SelectAllText();
}

void KavelInfoWindow::ShowSource() {
    const KavelAsset& item = GetItem();
    Find(ids::kLocation).SetText(GetShownLocation(item).GetPath());
    Find(ids::kVideoFormat).SetText(item.GetDescriptionText());
    Find(ids::kTotalLength).SetText(DescribeRowLength(*group_, group_->GetTotalDuration()));
    FillAudioMenu(item, Find(ids::kAudioPopup));
    FillSubtitleMenu(item, Find(ids::kSubtitlePopup));
    // Where there is nothing to choose, a text stands in the popup's place.
    const auto offer = [](const CHIView& popup, const CHIView& text, bool hasChoice) {
        text.SetText(popup.GetText());
        text.SetVisible(!hasChoice);
        popup.SetVisible(hasChoice);
    };
    offer(Find(ids::kAudioPopup), Find(ids::kAudioName), item.GetAudioTrackCount() > 1);
    offer(Find(ids::kSubtitlePopup), Find(ids::kSubtitleName), item.GetSubtitleCount() > 0);
}

void KavelInfoWindow::ShowMetadata() {
    MP4MetadataAtom atom(GetItem().GetMetadataAtom());
    const bool isTVShow = GetItem().IsTVShow();
    atom.SetMediaKind(isTVShow ? kTVShowKind : kMovieKind);  // or a music video's title would be its artist
    Find(ids::kKindPopup).SetValue(isTVShow ? kTVShowItem : kMovieItem);
    Find(ids::kTitle).SetText(atom.GetShowName().IsEmpty() ? GetItem().GetDisplayName() : atom.GetShowName());
    Find(ids::kEpisodeTitle).SetText(atom.GetEpisodeID());
    Find(ids::kSeason).SetText(NumberOrNothing(atom.GetSeason()));
    Find(ids::kEpisodeNumber).SetText(NumberOrNothing(atom.GetEpisodeNumber()));
    Find(ids::kDescription).SetText(ReadDescription(atom));
    metadata_ = ReadFields();
}

bool KavelInfoWindow::IsTVShow() const {
    return Find(ids::kKindPopup).GetValue() == kTVShowItem;
}

void KavelInfoWindow::UpdateKindLayout(bool animate) {
    const TCFString label = GetText(IsTVShow() ? texts::kSeriesLabel : texts::kTitleLabel);
    Find(ids::kEpisodePanel).SetVisible(IsTVShow());
    Find(ids::kTitleLabel).SetText(label);
    Find(ids::kTitle)->SetAccessibleName(label.GetUTF8CString());
    SetHeight(fullHeight_ - (IsTVShow() ? 0 : Find(ids::kEpisodePanel).GetFrame().height), animate);
}

KavelInfoMetadata KavelInfoWindow::ReadFields() const {
    if (!IsTVShow())
        return {.showName = Trimmed(Find(ids::kTitle).GetText()),
                .description = Find(ids::kDescription).GetText()};
    return {.isTVShow = true,
            .showName = Trimmed(Find(ids::kTitle).GetText()),
            .episodeID = Trimmed(Find(ids::kEpisodeTitle).GetText()),
            .season = Find(ids::kSeason).GetValue(),
            .episodeNumber = Find(ids::kEpisodeNumber).GetValue(),
            .description = Find(ids::kDescription).GetText()};
}

/// Only what has changed: one field stands for several tags, and the source may have had its own in them.
void KavelInfoWindow::StoreMetadata() {
    const KavelInfoMetadata now = ReadFields(), before = std::exchange(metadata_, now);
    const bool hasNewKind = now.isTVShow != before.isTVShow;
    const bool hasNewEpisode = hasNewKind || now.episodeID != before.episodeID;
    const bool hasNewName = hasNewEpisode || now.showName != before.showName;

    MP4MetadataAtom atom(GetItem().GetMetadataAtom());
    atom.SetMediaKind(now.isTVShow ? kTVShowKind : kMovieKind);
    if (hasNewName) atom.SetShowName(now.showName);
    if (hasNewEpisode) atom.SetEpisodeID(now.episodeID);
    if (now.season != before.season) atom.SetSeason(now.season);
    if (now.episodeNumber != before.episodeNumber) atom.SetEpisodeNumber(now.episodeNumber);
    if (now.description != before.description) {
        atom.SetDescription(now.description);
        atom.SetLongDescription(now.description);
        atom.SetComment(now.description);
    }
    GetItem().SetMetadataAtom(atom.GetAtom());

    const TCFString name = ComposeName(now);
    if (hasNewName && !name.IsEmpty()) GetItem().SetDisplayName(name, true);
    GetItem().SetDescriptionEdited(true);
    owner_.GroupSettingsChanged(*group_);
}

bool KavelInfoWindow::ProcessCommand(const HICommand& command, TCarbonEvent& event) {
    if (!group_) return false;
    switch (command.commandID) {
        case ids::kAudioPopup:
            GetItem().SelectAudioTrack(Find(ids::kAudioPopup).GetValue() - kFirstAudioItem);
            group_->ShareTracks(GetItem());
            owner_.GroupSettingsChanged(*group_);
            return true;
        case ids::kSubtitlePopup:
            GetItem().SelectSubtitle(Find(ids::kSubtitlePopup).GetValue() - kFirstSubtitleItem);
            group_->ShareTracks(GetItem());
            owner_.GroupSettingsChanged(*group_);
            return true;
        case ids::kKindPopup:
            // A series that was renamed in the list keeps that name as a film.
            if (const TCFString name = GetItem().GetDisplayName();
                !IsTVShow() && metadata_.isTVShow && name != ComposeName(metadata_))
                Find(ids::kTitle).SetText(name);
            UpdateKindLayout(true);
            [[fallthrough]];
        case kCommandTextChanged:
            StoreMetadata();
            return true;
        case ids::kChooseCoverButton:
            ChooseArtwork();
            return true;
        case kCommandDeletePicture:
            SetArtwork({});
            return true;
        case kCommandDrop:
            TakeArtwork([dropped = event.Get(kParamDropData)->pasteboard] {
                return CopyImageFromPasteboard(dropped);
            });
            return true;
    }
    return Find(ids::kCover).HasFocus() && ProcessEditCommand(command.commandID);
}

bool KavelInfoWindow::ProcessEditCommand(OSType command) {
    if (command == kCommandPaste)
        return LoadArtwork(
            [clipboard = platform::ReadClipboard()] { return CopyImageFromPasteboard(clipboard); });
    const bool copies = command == kCommandCopy || command == kCommandCut;
    const bool deletes = command == kCommandClear || command == kCommandCut;
    if (!GetItem().GetCustomThumbnail()) return false;
    if (copies) WriteImageToPasteboard(GetItem().GetCustomThumbnail());
    if (deletes) SetArtwork({});
    return copies || deletes;
}

bool KavelInfoWindow::UpdateCommandStatus(const HICommand& command) {
    if (group_ && Find(ids::kCover).HasFocus()) {
        switch (command.commandID) {
            case kCommandClear:
            case kCommandCopy:
            case kCommandCut:
                platform::EnableMenuCommand(command.commandID, bool(GetItem().GetCustomThumbnail()));
                return true;
            case kCommandPaste:
                platform::EnableMenuCommand(command.commandID, PasteboardHasImage(platform::ReadClipboard()));
                return true;
        }
    }
    return OVCarbonSafeWindow::UpdateCommandStatus(command);
}

void KavelInfoWindow::ChooseArtwork() {
    const TFSSpec lastFolder(GetArtworkFolder().GetUTF8CString());
    const auto file =
        ChooseFileWithOpenPanel({.title = GetText(texts::kChoosePicture),
                                 .filter = OVImageFileFilter(),
                                 .startFolder = lastFolder.IsFolder() ? lastFolder : GetPicturesFolder()});
    if (!file || !group_) return;
    SetArtworkFolder(file->GetParentFSRef().GetPath());
    TakeArtwork([path = file->GetPOSIXPath()] { return TCGImage(platform::ReadImageFile(path)); });
}

bool KavelInfoWindow::LoadArtwork(const std::function<TCGImage()>& read) {
    const KavelAssetGroup* const row = group_;
    const TCGImage image = RunInBackground(read);
    if (image && group_ == row) SetArtwork(image);
    return bool(image);
}

void KavelInfoWindow::TakeArtwork(const std::function<TCGImage()>& read) {
    if (!LoadArtwork(read))
        RunStandardAlert(kAlertWarning, GetText(texts::kPictureUnreadable),
                         GetText(texts::kPictureUnreadableAdvice));
}

void KavelInfoWindow::SetArtwork(const TCGImage& image) {
    GetItem().SetCustomThumbnail(image);
    GetItem().SetDescriptionEdited(true);
    ShowArtwork();
}

void KavelInfoWindow::ShowArtwork() {
    if (!group_) return;
    const TCGImage& cover = GetItem().GetCustomThumbnail();
    T6Picture::FromHIView(Find(ids::kCover))
        ->SetImage(cover ? cover : GetRowPicture(*group_), true, true, false);
}
