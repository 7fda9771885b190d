#include "conversion/run/FollowUps.h"

#include "contract/FTPAccount.h"
#include "core/Texts.h"
#include "core/threads/BackgroundWork.h"

bool FollowUps::Start(KavelAsset& item, const TFSSpec& output, bool last) {
    item_ = &item;
    progress_ = {};
    item.SetExportOnYouTubeDone(false);
    item.SetFTPUploadDone(false);
    byFTP_ = !item.WantsYouTubeUpload() || (!item.HasYouTubeParameters() && item.WantsFTPUpload());
    if (!output.Exists()) return false;
    if (byFTP_) return UploadToFTP(output);
    if (item.HasYouTubeParameters()) return item.StartYouTubeUpload(output, last, progress_);
    progress_ = {.result = kErrBadParameter, .errorMessage = GetText(texts::kUploadSettingsMissing)};
    return false;
}

bool FollowUps::UploadToFTP(const TFSSpec& output) {
    if (!item_->WantsFTPUpload()) return false;
    const KavelUploadDestination destination =
        GetUploadDestination(item_->GetSettings().params.uploadDestinationID);
    const FTPAccount account = GetFTPAccount(destination);
    const TCFString address = destination.kind == kMediaSharingDestination
                                  ? account.server
                                  : MakeFTPAddress(destination.host, destination.port, destination.folder);
    const TCFString password = RunInBackground([&] { return CopyFTPPassword(account.server, account.user); });
    if (item_->StartFTPUpload(output, address, account.user, password, item_->ShouldReplaceOutput(),
                              progress_))
        return true;
    progress_ = {.result = kErrBadParameter, .errorMessage = GetText(texts::kServerNotFound)};
    return false;
}

void FollowUps::Cancel() {
    if (!IsActive()) return;
    item_->CancelYouTubeExport();
    item_->CancelFTPUpload();
}

std::optional<ConversionErrorText> FollowUps::GetFailure() const {
    if (progress_.isActive || (progress_.result == 0 && progress_.errorMessage.IsEmpty())) return {};
    return ConversionErrorText{
        GetText(byFTP_ ? texts::kNotSentByFTP : texts::kNotUploaded, item_->GetDisplayName()),
        progress_.errorMessage};
}
