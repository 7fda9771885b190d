// What a video window shares with its surfaces and views, which may outlive it; for this folder only.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

namespace av {

/// Lock order: views, window, GL context.
struct AVWindowState {
    enum class Redraw { kNone, kDisplay, kClear };

    /// The view tree, with whatever its views read while they draw.
    std::recursive_mutex viewMutex;
    /// The window and its surfaces.
    std::recursive_mutex mutex;
    /// A redraw was requested, or the last access has ended.
    std::condition_variable_any changed;
    std::atomic<Redraw> redraw = Redraw::kNone;

    /// Never waits for a frame that is being drawn. The display link may notice it one refresh later.
    void Request(Redraw wanted) {
        redraw = wanted;
        changed.notify_all();
    }
};

}  // namespace av
