// Where the times of a source begin and end.
#pragma once

#include "media/mpeg/CMPSProvider.h"

/// For all who read these streams; the first ones lead.
TimestampRepair MeasureTimestamps(const std::shared_ptr<CBigFile>& file,
                                  const std::vector<CMPSProvider::Stream>& streams);

/// The timestamp of the moment in which the first picture is shown; it may carry none itself, or come behind
/// later ones. Without pictures, or where they begin long after the audio, the first timestamp.
int64_t FindStartTimestamp(const std::shared_ptr<CBigFile>& file,
                           const std::vector<CMPSProvider::Stream>& chosen, const TimestampRepair& repair);

/// From a timestamp of the video, which is the first behind a position, to the end of its last picture. For
/// the last piece of a source.
int64_t MeasureFromTimestamp(const std::shared_ptr<CBigFile>& file, int64_t position, int64_t timestamp,
                             const CMPSProvider::Stream& video, const TimestampRepair& repair);
