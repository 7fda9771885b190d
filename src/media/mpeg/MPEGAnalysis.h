// What is in an MPEG source: the streams are described by their own data, and by the tables beside it.
#pragma once

#include "Lib/AV/ts/StreamEntry.h"
#include "core/files/CBigFile.h"
#include "core/text/TCFString.h"
#include "media/discs/CFileRangeList.h"
#include "media/mpeg/MPSFileInfo.h"

#include <memory>
#include <vector>

struct MPSProgramInfo {
    int32_t number = 0;
    std::vector<av::AVStreamPIDEntry> streams;
    bool usable = false;  // has video, unscrambled and in one of the four codecs
};

struct MPSAnalysis {
    /// kErrNotFound missing, kErrRead unreadable, kErrSourceProtected scrambled, kErrNoUsableStream no stream
    /// at all.
    OSStatus status = noErr;
    MPSFileInfo info{};
    TCFString name{};  // of the selected program's service; often empty
    std::vector<MPSProgramInfo> programs{};
    OSType refusedVideoCodec = 0;  // where the only video is of another codec: a code for its name
    std::vector<OSType> refusedAudioCodecs{};  // of the selected program's audio that isn't in the info

    explicit operator bool() const { return status == noErr; }
};

/// Analyses a program, transport or elementary stream with bounded reads, however large it is. A number that
/// is no program of the stream selects the first usable one.
MPSAnalysis AnalyzeMPEGStreams(const TFSSpec& location, int32_t titleOrProgram = 0,
                               const CFileRangeList& ranges = {},
                               std::shared_ptr<CBigFile> openFile = nullptr);
