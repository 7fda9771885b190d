// Repeated work of the AV library on the main loop.
#pragma once

#include "platform/base/MainLoop.h"

namespace av {

/// Started, stopped and destroyed on the main thread, also inside its own tick.
class AVPeriodical {
public:
    AVPeriodical();
    virtual ~AVPeriodical() = default;

    virtual void Tick() = 0;
    /// The first tick comes one interval from now; missed ticks are not made up.
    void Start(double seconds) { timer_.Start(seconds, true); }
    void Stop() { timer_.Stop(); }

    /// Any thread. Every periodical skips its ticks until the answer is handed to RestoreSuspendState.
    [[nodiscard]] static bool SuspendAll();
    static void RestoreSuspendState(bool saved);

private:
    platform::Timer timer_;
};

}  // namespace av
