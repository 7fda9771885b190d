#include "conversion/run/DiskLook.h"

#include "core/Errors.h"
#include "platform/base/ReadCancellation.h"

#include <algorithm>

namespace {

/// On a worker. The main thread takes these answers later, and so waits for no slow disk.
void Look(const TFSSpec& file) {
    platform::AwaitServer(file.GetPOSIXPath());
    file.IsWritable();
}

}  // namespace

DiskLook::DiskLook(double patience, std::vector<TFSSpec> files,
                   std::function<OutputPreferences()> getPreferences, std::function<void()> further)
    : patience_(patience) {
    constexpr double kShortest = 1, kLongest = 3600;
    const auto wait = std::chrono::duration_cast<platform::PatientThread::Patience>(
        std::chrono::duration<double>(std::clamp(patience, kShortest, kLongest)));
    const auto ask = [wait, calls = calls_](const std::string& disk, const std::function<void()>& look) {
        const auto work = [calls, look] {
            const platform::FileCalls::Scope scope(calls);
            CatchAndReport("looking for files", look);
        };
        return disk.empty() ? (work(), true) : platform::DoOnOtherDisk(disk, work, wait);
    };
    const platform::FileCalls::Scope scope(calls_);
    look_ = std::make_unique<BackgroundTask<bool>>("files", [=, isLeft = isLeft_](const IsCancelled&) {
        const platform::ReadCancellation cancellation(*isLeft);  // else the program's end would wait, too
        for (const TFSSpec& file : files) {
            const auto look = [file, further] {
                Look(file);
                if (further) further();
            };
            if (!ask(platform::FindOtherDisk(file.GetPOSIXPath()), look)) return false;
        }
        // Only the preferences know the disk.
        return !getPreferences || ask("results", [getPreferences] { Look(getPreferences().customFolder); });
    });
}
