// How long an MPEG source plays. Small ones are read whole, large ones in a few places.
#pragma once

#include "media/mpeg/CMPSProvider.h"

#include <memory>
#include <vector>

/// Of a program or transport stream, in ticks: from the first picture (without video the first audio) to the
/// end of the last of all streams. Timestamps may wrap, jump and start again on the way. The first stream
/// leads.
int64_t MeasureStreamDuration(const std::shared_ptr<CBigFile>& file,
                              const std::vector<CMPSProvider::Stream>& streams);

/// The same of pictures without timestamps: they are counted, those of a large source for some pieces of it.
int64_t CountDuration(const std::shared_ptr<CBigFile>& file, const CMPSProvider::Stream& video);
