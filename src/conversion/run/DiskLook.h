// Whether the disks with some files answer.
#pragma once

#include "conversion/run/OutputLocation.h"
#include "core/threads/BackgroundTask.h"
#include "platform/base/FileCalls.h"

#include <atomic>
#include <chrono>
#include <memory>

/// Looks for files on a thread of its own, which a dead disk may hold for ever.
class DiskLook {
public:
    /// A disk that has been silent for that many seconds isn't waited for again. `further` is done behind the
    /// look at each file, on its disk's time.
    DiskLook(double patience, std::vector<TFSSpec> files,
             std::function<OutputPreferences()> getPreferences = {}, std::function<void()> further = {});
    ~DiskLook() { *isLeft_ = true; }
    bool IsDone() const { return look_->IsDone(); }
    bool HasMetSilence() const {
        return IsDone() ? !look_->GetResult().get() : GetHeld().seconds > patience_;
    }
    void WaitUntil(std::chrono::steady_clock::time_point moment) const {
        look_->GetResult().wait_until(moment);
    }
    platform::FileCalls::Held GetHeld() const { return calls_->GetLongest(); }

private:
    double patience_;
    std::shared_ptr<std::atomic<bool>> isLeft_ = std::make_shared<std::atomic<bool>>(false);
    std::shared_ptr<platform::FileCalls> calls_ = std::make_shared<platform::FileCalls>();
    std::unique_ptr<BackgroundTask<bool>> look_;
};
