#include "conversion/run/FollowUps.h"

#include "Lib/YouTube/YouTubeService.h"
#include "contract/FTPAccount.h"
#include "core/Texts.h"

namespace {

FTPAccount GetAccountOf(int32_t destinationID) {
    return GetFTPAccount(GetUploadDestination(destinationID));
}

}  // namespace

void FollowUps::FetchPasswords(std::span<const std::unique_ptr<KavelAssetGroup>> rows,
                               const std::function<bool()>& mayUnlock) {
    std::map<int32_t, FTPAccount> accounts;
    for (const auto& row : rows) {
        const int32_t destination = row->GetSettings().params.uploadDestinationID;
        if (destination != 0 && !accounts.contains(destination))
            accounts.emplace(destination, GetAccountOf(destination));
    }
    fetching_ = nullptr;
    if (accounts.empty()) return;
    fetchingStop_ = {};
    const auto fetch = [accounts, mayAsk = mayUnlock(),
                        stop = fetchingStop_.get_token()](const IsCancelled&) {
        Passwords passwords;
        bool unlocks = mayAsk;
        for (const auto& [destination, account] : accounts) {
            const platform::KeyringAccess access(unlocks, stop);
            const TCFString password = CopyFTPPassword(account.server, account.user);
            passwords[destination] = {password, password.IsEmpty() && access.HasMetLock()};
            unlocks &= !passwords[destination].isLocked;  // who has refused once isn't asked for every server
        }
        return passwords;
    };
    fetching_ = std::make_unique<BackgroundTask<Passwords>>("keyring", fetch);
}

FollowUps::Password FollowUps::GetPassword(int32_t destinationID) const {
    if (!fetching_) return {};
    const Passwords& passwords = fetching_->GetResult().get();
    const auto found = passwords.find(destinationID);
    return found == passwords.end() ? Password() : found->second;
}

bool FollowUps::Start(KavelAsset& item, const TFSSpec& output, bool last) {
    item_ = &item;
    progress_ = {};
    item.SetExportOnYouTubeDone(false);
    item.SetFTPUploadDone(false);
    byFTP_ = !item.WantsYouTubeUpload() || (!item.HasYouTubeParameters() && item.WantsFTPUpload());
    if (!AreWantedFor(item)) return false;
    if (byFTP_) return UploadToFTP(output);
    if (item.HasYouTubeParameters()) return item.StartYouTubeUpload(output, last, progress_);
    progress_ = {.result = kErrBadParameter,
                 .errorMessage = GetText(IsVideoServiceSetUp() ? texts::kUploadSettingsMissing
                                                               : texts::kServiceNotSetUp)};
    return false;
}

bool FollowUps::UploadToFTP(const TFSSpec& output) {
    const int32_t destinationID = item_->GetSettings().params.uploadDestinationID;
    const Password password = GetPassword(destinationID);
    if (password.isLocked) {
        progress_ = {.result = kErrAccessDenied, .errorMessage = GetText(texts::kKeyringLocked)};
        return false;
    }
    const KavelUploadDestination destination = GetUploadDestination(destinationID);
    const FTPAccount account = GetFTPAccount(destination);
    const TCFString address = destination.kind == kMediaSharingDestination
                                  ? account.server
                                  : MakeFTPAddress(destination.host, destination.port, destination.folder);
    if (item_->StartFTPUpload(output, address, account.user, password.text, item_->ShouldReplaceOutput(),
                              progress_))
        return true;
    progress_ = {.result = kErrBadParameter, .errorMessage = GetText(texts::kServerNotFound)};
    return false;
}

void FollowUps::Cancel() {
    fetchingStop_.request_stop();  // takes the keyring's question away
    if (!IsActive()) return;
    item_->CancelYouTubeExport();
    item_->CancelFTPUpload();
}

void FollowUps::GiveUp() {
    Cancel();
    progress_ = {.result = kErrNoSuchVolume, .errorMessage = GetText(texts::kResultUnreadable)};
}

std::optional<ConversionErrorText> FollowUps::GetFailure() const {
    if (progress_.isActive || (progress_.result == 0 && progress_.errorMessage.IsEmpty())) return {};
    return ConversionErrorText{
        GetText(byFTP_ ? texts::kNotSentByFTP : texts::kNotUploaded, item_->GetDisplayName()),
        progress_.errorMessage};
}
