// Every text that people read, by name. The words stand in resources/, in each language's
// Localizable.strings; tests/texts checks this file against them.
#pragma once

#include "core/TCFString.h"

struct TextID {
    int list, item;
};

/// The text in the person's language, with ^0, ^1 and ^2 filled in.
TCFString GetText(TextID id, const TCFString& p0 = {}, const TCFString& p1 = {}, const TCFString& p2 = {});

namespace texts {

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
constexpr TextID kTooLargeForVolume{4000, 93};
constexpr TextID kTooLargeForVolumeAdvice{4000, 94};
constexpr TextID kNoFilmsFound{4000, 102};
constexpr TextID kNoFilmsInFolderOne{4000, 103};
constexpr TextID kNoFilmsInFolderMany{4000, 104};
constexpr TextID kClipName{4000, 105};
constexpr TextID kNotSentByFTP{4000, 108};
constexpr TextID kNoAudioDecoderOne{4000, 122};
constexpr TextID kNoAudioDecoderMany{4000, 123};
constexpr TextID kNoAudioDecoderAdvice{4000, 124};
constexpr TextID kFramesPerSecond{4000, 129};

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

// The language of the texts themselves
constexpr TextID kLocalization{4009, 1};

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

}  // namespace texts
