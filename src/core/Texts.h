// Every text that people read, by name. The words stand in resources/, in each language's
// Localizable.strings; tests/texts checks this file against them.
#pragma once

#include "core/text/TCFString.h"

struct TextID {
    int list, item;
};

/// The text in the person's language, with ^0, ^1 and ^2 filled in.
TCFString GetText(TextID id, const TCFString& p0 = {}, const TCFString& p1 = {}, const TCFString& p2 = {},
                  const TCFString& p3 = {});

namespace texts {

// Playback
constexpr TextID kCannotPlayVideo{4011, 1};
constexpr TextID kCannotPlayAudio{4011, 2};
constexpr TextID kAudioDeviceHogged{4011, 3};
constexpr TextID kAudioDeviceFailed{4011, 4};
constexpr TextID kAudioDeviceAdvice{4011, 5};
constexpr TextID kVideoDecoderMissing{4012, 1};
constexpr TextID kVideoDecoderMissingAdvice{4012, 2};
constexpr TextID kDecoderOutdated{4012, 3};
constexpr TextID kDecoderOutdatedAdvice{4012, 4};

// Formats and tracks
constexpr TextID kMono{1042, 1};
constexpr TextID kStereo{1042, 2};
constexpr TextID kChannels{1042, 3};
constexpr TextID kSampleRate{1042, 4};
constexpr TextID kPCM{1042, 5};
constexpr TextID kFloat{1042, 6};
constexpr TextID kSixChannels{1042, 7};
constexpr TextID kEightChannels{1042, 8};
constexpr TextID kVisuallyImpaired{1042, 9};
constexpr TextID kCommentary{1042, 10};
constexpr TextID kOtherTrackKind{1042, 11};
constexpr TextID kOriginalLanguage{1042, 12};
constexpr TextID kAudioDescription{1042, 13};
constexpr TextID kHearingImpaired{1042, 14};
constexpr TextID kForced{1042, 15};
constexpr TextID kWithoutSpeech{1042, 16};

// Adding and converting
constexpr TextID kNotConverted{4000, 7};
constexpr TextID kUnexpectedError{4000, 8};
constexpr TextID kDeviceGone{4000, 12};
constexpr TextID kDeviceGoneAdvice{4000, 13};
constexpr TextID kDeviceSilent{4000, 14};
constexpr TextID kDeviceSilentAdvice{4000, 15};
constexpr TextID kUnreadableOne{4000, 16};
constexpr TextID kUnreadableMany{4000, 17};
constexpr TextID kProtectedOne{4000, 18};
constexpr TextID kProtectedMany{4000, 19};
constexpr TextID kNoPermission{4000, 48};
constexpr TextID kSourceGone{4000, 49};
constexpr TextID kDiskFull{4000, 50};
constexpr TextID kDecoderMissing{4000, 52};
constexpr TextID kDecoderMissingOne{4000, 53};
constexpr TextID kDecoderMissingMany{4000, 54};
constexpr TextID kMPEG2DecoderName{4000, 55};
constexpr TextID kASFDecoderName{4000, 57};
constexpr TextID kNoVideoDecoderOne{4000, 76};
constexpr TextID kNoVideoDecoderMany{4000, 77};
constexpr TextID kNotUploaded{4000, 79};
constexpr TextID kTitleNumber{4000, 82};
constexpr TextID kNoPictures{4000, 83};
constexpr TextID kNoPicturesAdvice{4000, 84};
constexpr TextID kTooLittleRoom{4000, 92};
constexpr TextID kTooLittleRoomAdvice{4040, 35};
constexpr TextID kTooLargeForVolume{4000, 93};
constexpr TextID kTooLargeForVolumeAdvice{4000, 94};
constexpr TextID kTooLittleRoomForAll{4040, 54};
constexpr TextID kManyTooLargeForVolume{4040, 55};
constexpr TextID kNoFilmsFound{4000, 102};
constexpr TextID kNoFilmsInFolderOne{4000, 103};
constexpr TextID kNoFilmsInFolderMany{4000, 104};
constexpr TextID kClipName{4000, 105};
constexpr TextID kNotSentByFTP{4000, 108};
constexpr TextID kNoAudioDecoderOne{4000, 122};
constexpr TextID kNoAudioDecoderMany{4000, 123};
constexpr TextID kNoAudioDecoderAdvice{4000, 124};
constexpr TextID kSubtitleFormat{4020, 35};
constexpr TextID kFramesPerSecond{4000, 129};
constexpr TextID kOneFramePerSecond{4020, 30};

// The main window
constexpr TextID kDropInvitation{4000, 4};
constexpr TextID kDropHintFirstLine{4000, 117};
constexpr TextID kDropHintSecondLine{4000, 118};
constexpr TextID kCancel{4000, 6};
constexpr TextID kRunLastRow{4000, 9};
constexpr TextID kRunOneMoreRow{4000, 10};
constexpr TextID kRunMoreRows{4000, 11};
constexpr TextID kNoRows{4000, 24};
constexpr TextID kOneRow{4000, 25};
constexpr TextID kManyRows{4000, 26};
constexpr TextID kAddingFirst{4020, 26};
constexpr TextID kAddingMore{4020, 27};
constexpr TextID kWaitingOne{4020, 28};
constexpr TextID kWaitingMany{4020, 29};
constexpr TextID kResultIsIn{4040, 60};
constexpr TextID kResultsAreIn{4040, 61};
constexpr TextID kResultsAreInMany{4040, 62};
constexpr TextID kFolderMissed{4040, 63};
constexpr TextID kStopping{4040, 64};
constexpr TextID kWaitingForKeyring{4040, 65};
constexpr TextID kWaitingForDisk{4040, 66};
constexpr TextID kWaitingForDiskWith{4040, 67};
constexpr TextID kDiskSilent{4040, 84};
constexpr TextID kFolderSilent{4040, 85};
constexpr TextID kClipCount{4000, 116};
constexpr TextID kFramesASecond{4020, 31};
constexpr TextID kOneFrameASecond{4020, 32};
constexpr TextID kSecondsLeft{4000, 33};
constexpr TextID kMinutesLeft{4000, 34};
constexpr TextID kHoursLeft{4000, 35};
constexpr TextID kHourLeft{4000, 71};
constexpr TextID kMainWindowName{4000, 38};
constexpr TextID kMoreInformation{4000, 51};
constexpr TextID kGetHelp{4000, 125};
constexpr TextID kMPEG2DecoderAddress{4000, 56};
constexpr TextID kASFDecoderAddress{4000, 58};
constexpr TextID kConvertAnyway{4000, 95};
constexpr TextID kNoCamera{4000, 96};
constexpr TextID kGaugeAddress{4000, 109};
constexpr TextID kAddButton{4000, 121};
constexpr TextID kAddFilmsTitle{4020, 33};
constexpr TextID kAddFolderTitle{4020, 34};
constexpr TextID kBeyondServiceLimitsOne{4008, 6};
constexpr TextID kBeyondServiceLimitsMany{4008, 22};
constexpr TextID kBeyondServiceLimitsAdvice{4008, 7};
constexpr TextID kUploadProgress{4008, 21};
constexpr TextID kQuitWhileConverting{4000, 29};
constexpr TextID kQuitWhileConvertingAdvice{4000, 30};
constexpr TextID kStopAndQuit{4000, 31};
constexpr TextID kKeepConverting{4000, 32};
constexpr TextID kEditsAreLost{4000, 99};
constexpr TextID kEditsAreLostAdvice{4000, 100};
constexpr TextID kDiscard{4000, 101};

// Menus
constexpr TextID kSubtitlesMenu{4000, 127};
constexpr TextID kAudioMenu{4014, 1};
constexpr TextID kLouder{4014, 2};
constexpr TextID kQuieter{4014, 3};
constexpr TextID kMute{4014, 4};
constexpr TextID kOpenRecent{4015, 1};
constexpr TextID kClearRecent{4015, 2};
constexpr TextID kCustomFormatItem{4020, 1};

// The panels
constexpr TextID kNoTrack{4000, 73};
constexpr TextID kSubtitlesOff{4000, 111};
constexpr TextID kSeriesLabel{4000, 119};
constexpr TextID kTitleLabel{4000, 120};
constexpr TextID kChoosePicture{4000, 128};
constexpr TextID kPictureUnreadable{4000, 138};
constexpr TextID kPictureUnreadableAdvice{4000, 139};
constexpr TextID kNoFolderChosen{4000, 36};
constexpr TextID kChooseOutputFolder{4000, 37};
constexpr TextID kDestinationLocked{4000, 62};
constexpr TextID kDestinationLockedAdvice{4000, 63};
constexpr TextID kCredits{4020, 2};
constexpr TextID kWelcomeTitle{4004, 15};
constexpr TextID kWelcomeText{4004, 20};
constexpr TextID kAssistantTitle{4004, 21};
constexpr TextID kAcceptQuestion{4004, 23};
constexpr TextID kAccept{4004, 24};
constexpr TextID kAcceptNotNow{4004, 25};
constexpr TextID kAcceptAdvice{4004, 26};
constexpr TextID kTermsBeforeLink{4008, 15};
constexpr TextID kTermsLink{4008, 16};
constexpr TextID kTermsAddress{4008, 17};
constexpr TextID kTermsBehindLink{4008, 18};
constexpr TextID kAccountOK{4008, 19};
constexpr TextID kAccountMigrated{4008, 24};
constexpr TextID kAccountWithoutChannel{4008, 25};
constexpr TextID kNoKeyring{4020, 3};
constexpr TextID kNoKeyringAdvice{4020, 4};
constexpr TextID kPasswordRefused{4020, 5};
constexpr TextID kPasswordRefusedAdvice{4020, 6};
constexpr TextID kFormatIncomplete{4020, 7};
constexpr TextID kFormatNeedsName{4020, 23};
constexpr TextID kFormatNeedsServer{4020, 24};
constexpr TextID kFilms{4020, 25};
constexpr TextID kFormatNameTaken{4020, 8};
constexpr TextID kRemoveFormatQuestion{4020, 9};
constexpr TextID kRemoveFormatInUse{4020, 10};
constexpr TextID kRemoveFormat{4020, 11};

// Starting, links and updates
constexpr TextID kSlowPort{4000, 64};
constexpr TextID kSlowPortAdvice{4000, 65};
constexpr TextID kOldSystem{4000, 106};
constexpr TextID kOldSystemAdvice{4000, 107};
constexpr TextID kOldCodec{4000, 131};
constexpr TextID kOldCodecAdvice{4000, 132};
constexpr TextID kOldInputManager{4000, 133};
constexpr TextID kOldInputManagerAdvice{4000, 134};
constexpr TextID kQuit{4000, 137};
constexpr TextID kIsConverting{4000, 89};
constexpr TextID kUpdatePostponedAdvice{4000, 90};
constexpr TextID kNoDisplay{4020, 12};
constexpr TextID kEventFailed{4020, 13};
constexpr TextID kAddressNotSetUp{4020, 14};
constexpr TextID kAddressNotSetUpAdvice{4020, 15};
constexpr TextID kUpdateAvailable{4020, 16};
constexpr TextID kUpdateAvailableAdvice{4020, 17};
constexpr TextID kShowDownloadPage{4020, 18};
constexpr TextID kUpdateLater{4020, 19};
constexpr TextID kUpToDate{4020, 20};
constexpr TextID kUpdateCheckFailed{4020, 21};
constexpr TextID kUpdateFeedUnreadable{4020, 22};

// What kavel-convert says
constexpr TextID kUsage{4041, 1};
constexpr TextID kWhichFiles{4041, 2};
constexpr TextID kNoSuchOption{4041, 3};
constexpr TextID kOptionNeedsValue{4041, 4};
constexpr TextID kEmptyFileName{4041, 5};
constexpr TextID kNoTime{4041, 6};
constexpr TextID kNoRange{4041, 7};
constexpr TextID kBackwardRange{4041, 8};
constexpr TextID kNoSuchEncoder{4041, 9};
constexpr TextID kNoSuchPreset{4041, 10};
constexpr TextID kNoSuchFolder{4041, 11};
constexpr TextID kIsNoFolder{4041, 26};
constexpr TextID kWindowUsage{4041, 27};
constexpr TextID kNoSuchFile{4041, 12};
constexpr TextID kFolderLocked{4041, 13};
constexpr TextID kNoSuchAudio{4041, 14};
constexpr TextID kNoSuchSubtitles{4041, 15};
constexpr TextID kNothingJoined{4041, 16};
constexpr TextID kChosenMark{4041, 17};
constexpr TextID kDefaultMark{4041, 18};
constexpr TextID kTimeLeft{4041, 19};
constexpr TextID kUploading{4041, 20};
constexpr TextID kCannotPrint{4041, 21};
constexpr TextID kInPreferences{4041, 22};
constexpr TextID kWithToOption{4041, 23};
constexpr TextID kEncodesWithoutDevice{4041, 24};
constexpr TextID kGoesOn{4041, 25};

// Sources that are damaged or out of reach
constexpr TextID kPartlyRead{4040, 1};
constexpr TextID kPartlyReadAdvice{4040, 2};
constexpr TextID kLengthInSeconds{4040, 71};
constexpr TextID kLengthInHours{4040, 72};
constexpr TextID kConvertedWithoutAudio{4040, 3};
constexpr TextID kReadFailed{4040, 4};
constexpr TextID kCutsLeaveNothing{4040, 5};
constexpr TextID kMayNotRead{4040, 6};
constexpr TextID kMustBeCopied{4040, 97};
constexpr TextID kCannotOpenOne{4040, 7};
constexpr TextID kCannotOpenMany{4040, 8};
constexpr TextID kForeignDataOne{4040, 9};
constexpr TextID kForeignDataMany{4040, 10};
constexpr TextID kForeignDataAdvice{4040, 11};
constexpr TextID kRefusedAudioOne{4040, 12};
constexpr TextID kRefusedAudioMany{4040, 13};
constexpr TextID kUnknownCodecVariant{4040, 14};
constexpr TextID kAudioPartlyRead{4040, 15};
constexpr TextID kBreaksOff{4040, 16};
constexpr TextID kBreaksOffAdvice{4040, 17};
constexpr TextID kSubtitlesPartlyRead{4040, 18};
constexpr TextID kSubtitlesPartlyReadAdvice{4040, 19};
constexpr TextID kNoSubtitlesShown{4040, 80};
constexpr TextID kNoSubtitlesShownAdvice{4040, 81};
constexpr TextID kNoAudioHeard{4040, 82};
constexpr TextID kNoAudioHeardAdvice{4040, 83};
constexpr TextID kTooShortOne{4040, 20};
constexpr TextID kTooShortMany{4040, 21};
constexpr TextID kTooShortAdvice{4040, 22};
constexpr TextID kTooManyFilms{4040, 23};
constexpr TextID kTooManyFilmsAdvice{4040, 24};
constexpr TextID kOutputFolderLocked{4040, 25};
constexpr TextID kLacksPiece{4040, 26};
constexpr TextID kManyLosses{4040, 27};
constexpr TextID kManyNotConverted{4040, 56};
constexpr TextID kManyNotUploaded{4040, 57};
constexpr TextID kOnlyUploadAgain{4040, 58};
constexpr TextID kKeyringLocked{4040, 59};
constexpr TextID kTracksChanged{4040, 29};
constexpr TextID kTooLittleMemory{4040, 30};
constexpr TextID kFileNotWhollyReadable{4040, 31};
constexpr TextID kCutsLeaveNoPictures{4040, 32};
constexpr TextID kChangedMeanwhile{4040, 33};
constexpr TextID kChangedMeanwhileAdvice{4040, 34};
constexpr TextID kUnreadablePlacesAdvice{4040, 36};
constexpr TextID kFileTooLarge{4040, 37};
constexpr TextID kCannotWrite{4040, 38};
constexpr TextID kHasOtherVideo{4040, 39};
constexpr TextID kHasOtherVideoAdvice{4040, 40};
constexpr TextID kIncompleteOne{4040, 41};
constexpr TextID kIncompleteMany{4040, 42};
constexpr TextID kIncompleteAdvice{4040, 43};
constexpr TextID kPausesLeftOut{4040, 44};
constexpr TextID kPausesLeftOutAdvice{4040, 45};
constexpr TextID kShowsDamage{4040, 46};
constexpr TextID kHasOtherMicrophones{4040, 47};
constexpr TextID kHasOtherMicrophonesAdvice{4040, 48};
constexpr TextID kShortTitlesOne{4040, 49};
constexpr TextID kShortTitlesMany{4040, 50};
constexpr TextID kShortTitlesAdvice{4040, 51};
constexpr TextID kHasPartsInOtherFiles{4040, 52};
constexpr TextID kHasPartsInOtherFilesAdvice{4040, 53};
constexpr TextID kUnreadableTitlesOne{4040, 86};
constexpr TextID kUnreadableTitlesMany{4040, 87};
constexpr TextID kUnreadableTitlesAdvice{4040, 88};
constexpr TextID kCopyPicturesAdvice{4040, 89};
constexpr TextID kIncomplete{4040, 90};
constexpr TextID kProtected{4040, 91};
constexpr TextID kDamaged{4040, 92};
constexpr TextID kRefersElsewhere{4040, 93};
constexpr TextID kHoldsNoFilms{4040, 94};
constexpr TextID kFoldersNotWhollyReadable{4040, 95};
constexpr TextID kFoldersNotWhollyReadableAdvice{4040, 96};
constexpr TextID kNotReplaced{4040, 70};

// The video service
constexpr TextID kDefaultUploadDescription{4008, 1};
constexpr TextID kDefaultUploadKeywords{4008, 2};
constexpr TextID kDefaultUploadTitle{4008, 3};
constexpr TextID kCheckAccount{4008, 9};
constexpr TextID kFieldEmpty{4008, 10};
constexpr TextID kFieldDeprecated{4008, 11};
constexpr TextID kFieldMalformed{4008, 12};
constexpr TextID kFieldBadCharacter{4008, 13};
constexpr TextID kFieldTooLong{4008, 14};
constexpr TextID kServiceBusy{4008, 23};
constexpr TextID kServiceNotSetUp{4008, 26};
constexpr TextID kServiceRefused{4008, 27};
constexpr TextID kUploadSettingsMissing{4008, 28};

// Servers
constexpr TextID kServerNotFound{4008, 29};
constexpr TextID kServerSilent{4008, 30};
constexpr TextID kConnectionLost{4008, 31};
constexpr TextID kConnectionNotSecure{4008, 32};
constexpr TextID kLoginRefused{4008, 33};
constexpr TextID kNoServerFolder{4008, 34};
constexpr TextID kServerFull{4008, 35};
constexpr TextID kServerRefused{4008, 36};
constexpr TextID kResultUnreadable{4008, 37};
constexpr TextID kIncompleteOnServer{4008, 38};
constexpr TextID kNotReplacedOnServer{4008, 39};

// The language of the texts themselves
constexpr TextID kLocalization{4009, 1};

// The preview
constexpr TextID kCannotOpenFilm{4000, 91};
constexpr TextID kSourceMissing{4000, 97};
constexpr TextID kSourceMissingAdvice{4000, 98};
constexpr TextID kRemoveAllClips{4000, 112};
constexpr TextID kRemoveAllClipsAdvice{4000, 113};
constexpr TextID kRemove{4000, 114};
constexpr TextID kAudioTrackNumber{4050, 1};
constexpr TextID kTimeLine{4050, 3};
constexpr TextID kPlay{4050, 4};
constexpr TextID kPause{4050, 5};
constexpr TextID kClips{4050, 6};

// Byte counts
constexpr TextID kTerabytes{4010, 1};
constexpr TextID kGigabytes{4010, 2};
constexpr TextID kMegabytes{4010, 3};
constexpr TextID kKilobytes{4010, 4};
constexpr TextID kBytes{4010, 5};

// Names of camera volumes
constexpr TextID kBeforeMedia{4013, 1};
constexpr TextID kBeforeProduct{4013, 2};
constexpr TextID kBetweenVendorAndProduct{4013, 3};
constexpr TextID kUnknownVolume{4013, 4};

// Ratings
constexpr TextID kRatingTVY{4016, 5};
constexpr TextID kRatingTVY7{4016, 6};
constexpr TextID kRatingTVG{4016, 7};
constexpr TextID kRatingTVPG{4016, 8};
constexpr TextID kRatingTV14{4016, 9};
constexpr TextID kRatingTVMA{4016, 10};
constexpr TextID kRatingG{4016, 11};
constexpr TextID kRatingPG{4016, 12};
constexpr TextID kRatingPG13{4016, 13};
constexpr TextID kRatingR{4016, 14};
constexpr TextID kRatingNC17{4016, 15};
constexpr TextID kRatingCanadaE{4016, 17};
constexpr TextID kRatingCanadaC{4016, 18};
constexpr TextID kRatingCanadaC8{4016, 19};
constexpr TextID kRatingCanadaG{4016, 20};
constexpr TextID kRatingCanadaPG{4016, 21};
constexpr TextID kRatingCanada14{4016, 22};
constexpr TextID kRatingCanada18{4016, 23};
constexpr TextID kRatingQuebecE{4016, 24};
constexpr TextID kRatingQuebecG{4016, 25};
constexpr TextID kRatingQuebec8{4016, 26};
constexpr TextID kRatingQuebec13{4016, 27};
constexpr TextID kRatingQuebec16{4016, 28};
constexpr TextID kRatingQuebec18{4016, 29};
constexpr TextID kRatingFromAge{4016, 30};

// Text fields, alerts and file dialogs
constexpr TextID kTextRequired{4007, 1};
constexpr TextID kTextTooLong{4007, 2};
constexpr TextID kNotANumber{4007, 3};
constexpr TextID kNumberOutOfRange{4007, 4};
constexpr TextID kNotAnEMailAddress{4007, 5};
constexpr TextID kDoNotShowAgain{4007, 11};
constexpr TextID kAllFiles{4007, 12};
constexpr TextID kPictureFiles{4007, 13};

}  // namespace texts
