// Finds the time stamps that times of a source are counted from.
#pragma once

#include "media/CMPSProvider.h"

/// The first time stamp from a position on: of a chosen picture, else of any, else of the chosen sound. 0
/// when none follows soon.
int64_t FindFirstStamp(const std::shared_ptr<CBigFile>& file, int64_t position,
                       const std::vector<CMPSProvider::Stream>& chosen);

/// The stamp of the moment in which the first picture from a position on is shown; it may carry none itself,
/// or come behind later ones. Without pictures the first stamp.
int64_t FindStartStamp(const std::shared_ptr<CBigFile>& file, int64_t position,
                       const std::vector<CMPSProvider::Stream>& chosen);
