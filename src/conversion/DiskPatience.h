// How long a film's disk may be silent: one rule for adding, converting and uploading.
#pragma once

#include <algorithm>

/// Seconds. One that sleeps takes some to wake up, a server that starts anew some minutes.
struct DiskPatience {
    double whileOthersWait = 60;  // then they go first
    double last = 600;            // then the film is given up

    /// A film that is half done gets as long as it would take to do that again.
    double Get(bool doOthersWait, double secondsOfWork = 0) const {
        return doOthersWait ? std::clamp(secondsOfWork, whileOthersWait, last) : last;
    }
};
