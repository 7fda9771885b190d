// The person's choices, a getter and a setter each, the default inside the getter. Any thread. Every setter
// is on disk when it returns; a getter never fails.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"
#include "platform/base/PropertyList.h"

#include <vector>

constexpr const char* kAppPreferencesDomain = "com.ostrev.Kavel";

/// Where results go. Without a media library its code means the Videos folder.
constexpr OSType kToMediaLibrary = FourCC("iTun"), kToVideosFolder = FourCC("mdoc"),
                 kToDocumentsFolder = FourCC("docs"), kToDesktop = FourCC("desk"),
                 kToCustomFolder = OSType(-1), kBesideSource = OSType(-2);
OSType GetEncoderDestination();
void SetEncoderDestination(OSType destination);
TFSSpec GetEncoderCustomDestination();
/// Where that folder was, when it is missing now and the Movies folder stands in for it; else invalid.
TFSSpec GetMissingCustomDestination();
void SetEncoderCustomDestination(const TFSSpec& folder);
TFSSpec GetLastAddFilesDestination();
void SetLastAddFilesDestination(const TFSSpec& fileOrFolder);
/// The one last chosen in the menu; 0 when none was.
OSType GetLastEncoder();
void SetLastEncoder(OSType choice);
bool GetEventsMode();
void SetEventsMode(bool on);
bool GetAutomaticallyCheckForUpdates();
void SetAutomaticallyCheckForUpdates(bool on);
bool GetShowPreviewsDuringEncoding();
void SetShowPreviewsDuringEncoding(bool on);
bool GetClearItemListAfterEncoding();
void SetClearItemListAfterEncoding(bool on);
bool GetKeepIncompleteFilesWhenEncodeIsCanceled();
void SetKeepIncompleteFilesWhenEncodeIsCanceled(bool on);
bool GetDisplayOpenRecentMenu();
TCFString GetArtworkFolder();
void SetArtworkFolder(const TCFString& path);
std::vector<TCFString> GetRecentItems();
void SetRecentItems(const std::vector<TCFString>& paths);
void SetKavelWizardDone(bool done);
bool IsEULAAcceptedForCurrentBuild();
void SetEULAAcceptedForCurrentBuild();
void ForgetEULAAcceptance();
void SetLastFirmwareUpdateBuildNumber();
/// For scripts, whose results mustn't hang on what was last chosen in the window: this process knows none of
/// the following.
void IgnorePreferredStreams();
int32_t GetPreferredVideoFormat();  // -1 when none is stored
int32_t GetPreferredAudioFormat();
int32_t GetPreferredAudioLanguage();
int32_t GetPreferredVBILanguage();
int32_t GetPreferredSubtitlesLanguage();
void SetPreferredVideoFormat(int32_t format);
void SetPreferredAudioFormat(int32_t format);
void SetPreferredAudioLanguage(int32_t language);
void SetPreferredVBILanguage(int32_t language);
void SetPreferredSubtitlesLanguage(int32_t language);
void GetLastYouTubeAccounts(TCFString& account, TCFString& linkedName);
void SetLastYouTubeAccounts(const TCFString& account, const TCFString& linkedName);

// By key, for what reads and writes keys of its own.
platform::PropertyValue GetAppPreference(const std::string& key,
                                         const std::string& domain = kAppPreferencesDomain);
void SetAppPreference(const std::string& key, const platform::PropertyValue& value,
                      const std::string& domain = kAppPreferencesDomain);  // an empty value removes the key
std::string GetAppPreferenceText(const std::string& key);                  // empty when there is none
bool GetAppPreferenceBoolean(const std::string& key, bool* wasThere = nullptr);
int64_t GetAppPreferenceInteger(const std::string& key, bool* wasThere = nullptr);
/// Writes the domain out and reads what others changed.
bool SynchronizeAppPreferences(const std::string& domain = kAppPreferencesDomain);
/// The locale as "de_DE"; "en_US" when the environment names none.
TCFString GetAppleLocale();
