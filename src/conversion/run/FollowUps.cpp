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
    return byFTP_ ? UploadToFTP(output) : item.StartYouTubeUpload(output, last, progress_);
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
    if (item_->StartFTPUpload(output, address, account.user, password, progress_)) return true;
    progress_.result = kErrBadParameter;
    return false;
}

void FollowUps::Cancel() {
    if (!IsActive()) return;
    item_->CancelYouTubeExport();
    item_->CancelFTPUpload();
}

std::optional<ConversionErrorText> FollowUps::GetFailure() const {
    if (progress_.isActive || (progress_.result == 0 && progress_.errorMessage.IsEmpty())) return {};
    return ConversionErrorText{byFTP_
                                   ? GetText(texts::kNotSentByFTP, TCFString::Format("%d", progress_.result))
                                   : GetText(texts::kNotUploaded),
                               progress_.errorMessage};
}
