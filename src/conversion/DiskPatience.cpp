#include "conversion/DiskPatience.h"

#include "core/threads/LXThread.h"
#include "platform/base/FileCalls.h"
#include "platform/base/Files.h"

void AwaitServer(const TFSSpec& location) {
    constexpr int kInterval = 500;  // milliseconds
    const std::string path = location.GetPOSIXPath();
    const platform::FileCall wait(path);
    platform::FileInfo info;
    while (platform::IsServerAway(platform::GetFileInfo(path, info)) || platform::HasDiskFailed(path))
        LXThread::SleepMilliseconds(kInterval);
}
