// Those who listen to a movie player.
#pragma once

#include "core/text/TCFString.h"

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace av {

enum AVPlayerClientKind : int32_t {
    kClientOfStalls,
    kClientOfUserData,
    kClientOfContainer,
    kClientOfAudio = 4,
    kClientOfStatusText,
    kClientKindCount,
};

/// With what their data points to.
enum AVPlayerEvent : int32_t {
    kEventStalled = 0,
    kEventUserData = 1,  // AVUserData::Entry
    kEventTimeReached = 2,
    kEventTimeCancelled = 3,
    kEventContainer = 5,    // AVContainerKind
    kEventAudioDevice = 7,  // AVAudioDevice
    kEventAudioLayout = 8,  // AVAudioLayout
    kEventStatusText = 9,   // TCFString
};

/// Called on any of the player's threads; it calls neither the player nor waits for the main thread.
class AVMoviePlayerClient {
public:
    virtual ~AVMoviePlayerClient() = default;
    virtual void HandlePlayerEvent(AVPlayerEvent event, const void* data) = 0;
};

/// Any thread. A client that is removed is no longer being called.
class AVPlayerClientLists {
public:
    void Add(AVPlayerClientKind kind, AVMoviePlayerClient& client);
    void Remove(AVPlayerClientKind kind, AVMoviePlayerClient& client);
    void Notify(AVPlayerClientKind kind, AVPlayerEvent event, const void* data = nullptr);

private:
    struct List {
        std::mutex mutex;
        std::vector<AVMoviePlayerClient*> clients;
    };
    std::array<List, kClientKindCount> lists_;
};

/// Any thread. Callbacks are called in the order in which they came, and then destroyed.
class AVTimerCallbackSet {
public:
    ~AVTimerCallbackSet() { CancelAll(); }
    void Add(int64_t time, std::unique_ptr<AVMoviePlayerClient> callback);
    void FireUpTo(int64_t time) { CallUpTo(time, kEventTimeReached); }
    void CancelAll() { CallUpTo(INT64_MAX, kEventTimeCancelled); }

private:
    void CallUpTo(int64_t time, AVPlayerEvent event);

    struct Entry {
        int64_t time;
        std::unique_ptr<AVMoviePlayerClient> callback;
    };
    std::mutex mutex_;
    std::vector<Entry> entries_;
};

}  // namespace av
