// What was left out of what a person added, or came in without a part of it, and how that is said.
#pragma once

#include "conversion/items/KavelAsset.h"

#include <vector>

/// A source that gave no item, or not a whole one.
struct SourceNotAdded {
    enum Reason {
        kUnrecognised,
        kIncomplete,          // nothing can be read of what there is
        kRefused,             // protected
        kNeedsMPEG2,          // the export component doesn't take it and nothing plays it
        kNeedsASF,            // a Windows Media file that isn't understood
        kNoVideoDecoder,      // `codecs` names the format
        kNoAudioDecoder,      // of the first audio, which the reader can't do without
        kCannotOpen,          // `status` tells why
        kForeignData,         // its samples lie in a file that it may not open
        kUnreadableTitles,    // of a disc's file, `titles` many
        kSetAside,            // a folder without movies
        kPartlyListed,        // a folder with movies, and maybe more
        kTooShort,            // found in a folder beside longer ones
        kShortTitles,         // of a disc, beside longer ones
        kTooMany,             // a folder of which only the first movies were taken
        kUndecodableAudio,    // added, but without these audio formats
        kBeyondUploadLimits,  // added, but the video-sharing service would refuse it
    };
    TFSSpec source;
    Reason reason;
    OSStatus status = noErr;
    std::vector<OSType> codecs = {};
    int titles = 0;
    KavelAsset::SourceKind kind = KavelAsset::kNotAnalysed;  // what it was taken for
    std::string missing = {};                                // in it, where a reader has given up
};

/// A message for the person, and what explains it.
struct AddingMessage {
    TCFString message, explanation;
    SourceNotAdded::Reason reason = SourceNotAdded::kUnrecognised;
};

/// What the status of an analysis tells of a source, with what its item has found out, if there is one.
SourceNotAdded ExplainFailure(const TFSSpec& source, OSStatus status, const KavelAsset* item);
/// 0 when everything was added, else what the messages are about: kErrBadParameter several kinds,
/// kErrNoWritePermission refused, kErrNoUsableStream not recognised, kErrNoVideoDecoder no decoder.
OSStatus GetAddingStatus(const std::vector<SourceNotAdded>& notAdded);

/// A line for each in the developers' log.
void LogNotAdded(const std::vector<SourceNotAdded>& notAdded);

/// One message for each kind, as a window shows them.
std::vector<AddingMessage> ComposeMessages(const std::vector<SourceNotAdded>& notAdded);
/// One sentence about one source.
TCFString Describe(const SourceNotAdded& entry);
/// About that many films which are too long or too large for the video-sharing service.
AddingMessage DescribeBeyondUploadLimits(size_t count);
/// Why a file can't be opened; empty when the status doesn't tell.
TCFString ExplainOpeningError(OSStatus status);
