// The desktop's displays, and a thread that ticks at the rate of one of them.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

namespace platform {

class View;
using DisplayID = uint32_t;  // stays the same while the display is connected; 0 is none

/// The main display first; none without a desktop. Main thread.
std::vector<DisplayID> GetActiveDisplays();
/// The display that holds most of the view's window, else the main one. Main thread.
DisplayID GetDisplayOfView(View& view);
/// In hertz; 0 when unknown. Main thread.
double GetRefreshRate(DisplayID display);

/// Tells of displays that come and go, on the main thread, where it is also made.
class DisplayWatcher {
public:
    explicit DisplayWatcher(std::function<void(DisplayID display, bool isAdded)> changed);
    ~DisplayWatcher();

private:
    std::shared_ptr<void> connection_;
};

/// Calls a function once for each refresh, with the time of the next one. Ticks that are missed are left out.
/// Destruction asks a call in progress to stop, and waits for it.
class DisplayLink {
public:
    using Time = std::chrono::steady_clock::time_point;
    using Tick = std::function<void(Time nextRefresh, const std::stop_token& stop)>;
    /// An unknown rate of 0 is taken as 60 Hz.
    DisplayLink(double refreshRate, Tick tick);

private:
    std::jthread thread_;
};

}  // namespace platform
