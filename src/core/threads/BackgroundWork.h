// Slow work whose result the main thread needs before it can go on.
#pragma once

#include "platform/base/MainLoop.h"

#include <future>

/// Runs the function on a thread of its own and serves the main loop until it has returned or thrown. Timers,
/// clicks and scripts come in meanwhile, and `watch` is called between them.
template <class Function>
auto RunInBackground(
    Function function, const std::function<void()>& watch = [] {}) {
    auto result = std::async(std::launch::async, std::move(function));
    while (result.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
        platform::RunMainLoopSlice(0.001);
        watch();
    }
    return result.get();
}
