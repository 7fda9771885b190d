// Single pictures out of sources that have no movie yet, for the item list: one that isn't black when there
// is one.
#pragma once

#include "core/TCGImage.h"
#include "core/threads/BackgroundTask.h"
#include "import/readers/COwnReader.h"
#include "media/BasicMovieInfo.h"
#include "media/discs/CFileRangeList.h"
#include "media/mpeg/MPSFileInfo.h"

struct PreviewFrame {
    TCGImage picture;
    int64_t time = 0;       // 90 kHz
    int64_t position = -1;  // in the stream; -1 unknown
};

/// From about that time on (seconds). An empty picture when none came out.
PreviewFrame MakeMPEGPreviewFrame(const TFSSpec& source, const MPSFileInfo& info,
                                  const CFileRangeList& ranges, double seconds,
                                  const IsCancelled& isCancelled = {});
/// From the key frames that the reader knows, from that time on (90 kHz).
PreviewFrame MakeReaderPreviewFrame(COwnReader& reader, const BasicMovieInfo& info, int64_t time);
