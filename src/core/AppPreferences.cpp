#include "core/AppPreferences.h"

#include "core/SystemInfo.h"
#include "core/files/Alias.h"
#include "core/files/UnseenLocation.h"
#include "platform/base/Locale.h"
#include "platform/base/Preferences.h"

#include <atomic>

namespace {

constexpr const char* kEncoderDestination = "EncoderDestination";
constexpr const char* kEncoderCustomDestination = "EncoderDestinationCustomDestination";
constexpr const char* kLastAddFilesDestination = "LastAddFilesDestination";
constexpr const char* kEncoder = "Encoder";
constexpr const char* kEventsMode = "events mode";
constexpr const char* kCheckForUpdates = "AutomaticallyCheckForUpdates";
constexpr const char* kShowPreviews = "ShowPreviewsDuringEncoding";
constexpr const char* kClearItemList = "ClearItemListAfterEncoding";
constexpr const char* kKeepIncompleteFiles = "KeepIncompleteFilesWhenEncodeIsCanceled";
constexpr const char* kDisplayOpenRecentMenu = "DisplayOpenRecentMenu";
constexpr const char* kArtworkFolder = "Artwork Folder";
constexpr const char* kRecentItems = "Recent Projects";
constexpr const char* kWizardDone = "KavelWizardDone";
constexpr const char* kEULABuildNumber = "LastEULABuildNumber";
constexpr const char* kFirmwareBuildNumber = "LastFirmwareUpdateBuildNumber";
constexpr const char* kVideoFormat = "preferred video format";
constexpr const char* kAudioFormat = "preferred audio format";
constexpr const char* kAudioLanguage = "preferred audio language";
constexpr const char* kVBILanguage = "preferred VBI language";
constexpr const char* kSubtitlesLanguage = "preferred Subtitles language";
constexpr const char* kYouTubeAccount = "LastYouTubeAccount";
constexpr const char* kYouTubeLinkedAccount = "LastYouTubeLinkedAccount";

bool GetBoolean(const char* key, bool standard) {
    bool wasThere = false;
    const bool value = GetAppPreferenceBoolean(key, &wasThere);
    return wasThere ? value : standard;
}

int32_t GetInteger(const char* key, int32_t standard) {
    bool wasThere = false;
    const int64_t value = GetAppPreferenceInteger(key, &wasThere);
    return wasThere && value >= INT32_MIN && value <= INT32_MAX ? int32_t(value) : standard;
}

std::atomic<bool> ignoresPreferredStreams = false;

int32_t GetPreferredStream(const char* key, int32_t none = 0) {
    return ignoresPreferredStreams ? none : GetInteger(key, none);
}

TCFString GetText(const char* key) {
    const platform::PropertyValue value = GetAppPreference(key);
    const auto* text = value.As<std::string>();
    return text ? TCFString(*text) : TCFString();
}

platform::PropertyData GetAlias(const char* key) {
    const platform::PropertyValue value = GetAppPreference(key);
    const auto* alias = value.As<platform::PropertyData>();
    return alias ? *alias : platform::PropertyData();
}

TFSSpec GetFolder(const char* key) {
    const TFSSpec folder = TFSSpec::FromAlias(GetAlias(key));
    return folder.IsFolder() ? folder : GetMoviesFolder();
}

void SetFolder(const char* key, const TFSSpec& folder) {
    std::vector<uint8_t> alias;
    if (folder.MakeAlias(alias) == noErr) SetAppPreference(key, alias);
}

void ExchangeAccount(const char* key, TCFString& account) {
    const platform::PropertyValue stored = GetAppPreference(key);
    if (stored.IsEmpty()) {
        // A key without a text says the same as none, and needs no write.
        if (!account.IsEmpty()) SetAppPreference(key, account.GetUTF8CString());
    } else if (const auto* text = stored.As<std::string>()) {
        account = *text;
    }
}

}  // namespace

OSType GetEncoderDestination() {
    const auto stored = OSType(GetInteger(kEncoderDestination, int32_t(kToMediaLibrary)));
    for (const OSType known :
         {kToVideosFolder, kToDocumentsFolder, kToDesktop, kToCustomFolder, kBesideSource}) {
        if (stored == known) return stored;
    }
    return kToMediaLibrary;
}

void SetEncoderDestination(OSType destination) {
    SetAppPreference(kEncoderDestination, int32_t(destination));
}

TFSSpec GetEncoderCustomDestination() {
    return GetFolder(kEncoderCustomDestination);
}

TFSSpec GetMissingCustomDestination() {
    const platform::PropertyData alias = GetAlias(kEncoderCustomDestination);
    const std::string path = GetPathOfAlias(alias);
    if (path.empty() || TFSSpec::FromAlias(alias).IsFolder()) return {};
    return LocateUnseen(path);  // the folders above may be missing as well, as on a disk that was unplugged
}

void SetEncoderCustomDestination(const TFSSpec& folder) {
    SetFolder(kEncoderCustomDestination, folder);
}

TFSSpec GetLastAddFilesDestination() {
    return GetFolder(kLastAddFilesDestination);
}

void SetLastAddFilesDestination(const TFSSpec& fileOrFolder) {
    TFSSpec folder = fileOrFolder;
    const bool isFolder = fileOrFolder.IsFolder() && !fileOrFolder.GetDiscImage().IsValid();
    if (!isFolder && !fileOrFolder.TryGetParentFSRef(folder)) return;
    SetFolder(kLastAddFilesDestination, folder);
}

OSType GetLastEncoder() {
    return OSType(GetInteger(kEncoder, 0));
}
void SetLastEncoder(OSType choice) {
    SetAppPreference(kEncoder, int32_t(choice));
}

bool GetEventsMode() {
    return GetBoolean(kEventsMode, false);
}
void SetEventsMode(bool on) {
    SetAppPreference(kEventsMode, on);
}

bool GetAutomaticallyCheckForUpdates() {
    return GetBoolean(kCheckForUpdates, true);
}
void SetAutomaticallyCheckForUpdates(bool on) {
    SetAppPreference(kCheckForUpdates, on);
}

bool GetShowPreviewsDuringEncoding() {
    return GetBoolean(kShowPreviews, true);
}
void SetShowPreviewsDuringEncoding(bool on) {
    SetAppPreference(kShowPreviews, on);
}

bool GetClearItemListAfterEncoding() {
    return GetBoolean(kClearItemList, true);
}
void SetClearItemListAfterEncoding(bool on) {
    SetAppPreference(kClearItemList, on);
}

bool GetKeepIncompleteFilesWhenEncodeIsCanceled() {
    return GetBoolean(kKeepIncompleteFiles, false);
}
void SetKeepIncompleteFilesWhenEncodeIsCanceled(bool on) {
    SetAppPreference(kKeepIncompleteFiles, on);
}

bool GetDisplayOpenRecentMenu() {
    return GetBoolean(kDisplayOpenRecentMenu, false);
}

TCFString GetArtworkFolder() {
    return GetText(kArtworkFolder);
}
void SetArtworkFolder(const TCFString& path) {
    SetAppPreference(kArtworkFolder, path.GetUTF8CString());
}

std::vector<TCFString> GetRecentItems() {
    const platform::PropertyValue stored = GetAppPreference(kRecentItems);
    std::vector<TCFString> paths;
    if (const auto* array = stored.As<platform::PropertyArray>()) {
        for (const platform::PropertyValue& item : *array) {
            if (const auto* path = item.As<std::string>()) paths.emplace_back(*path);
        }
    }
    return paths;
}
void SetRecentItems(const std::vector<TCFString>& paths) {
    platform::PropertyArray array;
    for (const TCFString& path : paths) array.push_back(path.GetUTF8CString());
    SetAppPreference(kRecentItems, array);
}

void SetKavelWizardDone(bool done) {
    SetAppPreference(kWizardDone, done);
}

bool IsEULAAcceptedForCurrentBuild() {
    return GetInteger(kEULABuildNumber, -1) == GetBuildNumber();
}
void SetEULAAcceptedForCurrentBuild() {
    SetAppPreference(kEULABuildNumber, GetBuildNumber());
}
void ForgetEULAAcceptance() {
    SetAppPreference(kEULABuildNumber, {});
}

void SetLastFirmwareUpdateBuildNumber() {
    SetAppPreference(kFirmwareBuildNumber, GetBuildNumber());
}

void IgnorePreferredStreams() {
    ignoresPreferredStreams = true;
}

int32_t GetPreferredVideoFormat() {
    return GetPreferredStream(kVideoFormat, -1);
}
int32_t GetPreferredAudioFormat() {
    return GetPreferredStream(kAudioFormat);
}
int32_t GetPreferredAudioLanguage() {
    return GetPreferredStream(kAudioLanguage);
}
int32_t GetPreferredVBILanguage() {
    return GetPreferredStream(kVBILanguage);
}
int32_t GetPreferredSubtitlesLanguage() {
    return GetPreferredStream(kSubtitlesLanguage);
}
void SetPreferredVideoFormat(int32_t format) {
    SetAppPreference(kVideoFormat, format);
}
void SetPreferredAudioFormat(int32_t format) {
    SetAppPreference(kAudioFormat, format);
}
void SetPreferredAudioLanguage(int32_t language) {
    SetAppPreference(kAudioLanguage, language);
}
void SetPreferredVBILanguage(int32_t language) {
    SetAppPreference(kVBILanguage, language);
}
void SetPreferredSubtitlesLanguage(int32_t language) {
    SetAppPreference(kSubtitlesLanguage, language);
}

void GetLastYouTubeAccounts(TCFString& account, TCFString& linkedName) {
    ExchangeAccount(kYouTubeAccount, account);
    ExchangeAccount(kYouTubeLinkedAccount, linkedName);
}

void SetLastYouTubeAccounts(const TCFString& account, const TCFString& linkedName) {
    SetAppPreference(kYouTubeAccount, account.GetUTF8CString());
    SetAppPreference(kYouTubeLinkedAccount, linkedName.GetUTF8CString());
}

platform::PropertyValue GetAppPreference(const std::string& key, const std::string& domain) {
    return platform::GetPreference(domain, key);
}

void SetAppPreference(const std::string& key, const platform::PropertyValue& value,
                      const std::string& domain) {
    platform::SetPreference(domain, key, value);
}

std::string GetAppPreferenceText(const std::string& key) {
    const platform::PropertyValue value = GetAppPreference(key);
    return value.As<std::string>() ? *value.As<std::string>() : std::string();
}

bool GetAppPreferenceBoolean(const std::string& key, bool* wasThere) {
    const platform::PropertyValue value = GetAppPreference(key);
    if (wasThere) *wasThere = true;
    if (const auto* boolean = value.As<bool>()) return *boolean;
    if (const auto* text = value.As<std::string>()) {
        for (const char* word : {"true", "yes"}) {
            if (TCFString(*text).Compare(word, TCFString::kIgnoreCase) == 0) return true;
        }
        for (const char* word : {"false", "no"}) {
            if (TCFString(*text).Compare(word, TCFString::kIgnoreCase) == 0) return false;
        }
    }
    if (wasThere) *wasThere = false;
    return false;
}

int64_t GetAppPreferenceInteger(const std::string& key, bool* wasThere) {
    const platform::PropertyValue value = GetAppPreference(key);
    const auto* number = value.As<int64_t>();
    if (wasThere) *wasThere = number;
    return number ? *number : 0;
}

bool SynchronizeAppPreferences(const std::string& domain) {
    return platform::SynchronizePreferences(domain);
}

TCFString GetAppleLocale() {
    return TCFString(platform::GetUserLocale());
}
