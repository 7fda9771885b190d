// Recordings of the TV recorder: a stream file with files of the same name beside it that tell about it.
#pragma once

#include "core/TCFDictionary.h"
#include "core/text/TCFString.h"

#include <optional>

struct RecordingFiles {
    bool isTransportStream = false;
    TFSSpec recordingFile;  // ".gorimr"
    TFSSpec streamFile;     // ".ts" or ".mpg"
};
/// The files of the recording that a source belongs to: its stream file, its recording file or their folder.
std::optional<RecordingFiles> FindRecordingFiles(const TFSSpec& location);

/// The recording file's and the programme guide's dictionaries; empty when missing.
TCFDictionary CopyRecordingInfo(const TFSSpec& location);
TCFDictionary CopyRecordingEPGInfo(const TFSSpec& location);

struct RecordingTitles {
    TCFString name;  // to show
    TCFString recordingTitle, episodeTitle;
};
RecordingTitles ReadRecordingTitles(const TFSSpec& location);
