// How far an upload is, for whoever shows it.
#pragma once

#include "core/text/TCFString.h"

#include <cstdint>

/// Main thread.
struct UploadProgress {
    bool isActive = false;
    int64_t bytesSent = 0, totalBytes = 0;
    int32_t result = 0;           // 0: the server has the file
    TCFString errorMessage = {};  // why not
    TCFString note = {};          // what the person should know although the server has it

    double GetFraction() const { return totalBytes > 0 ? double(bytesSent) / double(totalBytes) : 0; }
};
