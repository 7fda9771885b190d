#include "media/sources/FileIdentity.h"

#include "platform/base/Files.h"
#include "platform/base/Volumes.h"
#include "platform/devices/Disks.h"

#include <map>
#include <mutex>

namespace {

/// The file systems behind the volume numbers that this process has met; numbers change with every mount.
class SeenVolumes {
public:
    static SeenVolumes& Get() {
        static SeenVolumes volumes;
        return volumes;
    }

    void Add(uint64_t number, const std::string& path) {
        {
            const std::lock_guard lock(mutex_);
            if (ids_.count(number)) return;
        }
        const std::string id =
            platform::FindVolume(path).GetUniqueID();  // a dead disk holds only this thread
        const std::lock_guard lock(mutex_);
        ids_.emplace(number, id);
    }

    uint64_t FindCurrentNumber(uint64_t number) {
        std::string id;
        {
            const std::lock_guard lock(mutex_);
            const auto seen = ids_.find(number);
            if (seen == ids_.end() || seen->second.empty()) return number;
            id = seen->second;
        }
        for (const platform::Volume& volume : platform::ListVolumes()) {
            platform::FileInfo info;
            if (volume.GetUniqueID() == id && platform::GetFileInfo(volume.mountPoint, info) == 0)
                return info.device;
        }
        return number;
    }

private:
    std::mutex mutex_;
    std::map<uint64_t, std::string> ids_;
};

}  // namespace

TFileCache MakeFileIdentity(const TFSSpec& location) {
    if (!location.IsValid() || !location.Exists() || location.IsFolder()) return {};
    SeenVolumes::Get().Add(location.GetVolumeRefNum(), location.GetPOSIXPath());
    return {location.GetPOSIXPath(), location.GetForkSize(), location.GetModificationDate()};
}

uint64_t UpdateVolumeRefNum(uint64_t number) {
    return SeenVolumes::Get().FindCurrentNumber(number);
}

SourceDeviceNames GetSourceDeviceNames(const TFSSpec& location) {
    const platform::Volume volume = platform::FindVolume(location.GetPOSIXPath());
    const platform::Disk disk = platform::GetDisk(volume.device);
    return {disk.usbMaker, disk.usbProduct, disk.model, volume.GetLabel()};
}
