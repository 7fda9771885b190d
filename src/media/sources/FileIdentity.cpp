// How files, their volumes and the devices behind them are known again.
#include "core/BitStream.h"
#include "media/sources/SourceFiles.h"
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
        const std::lock_guard lock(mutex_);
        if (ids_.count(number)) return;
        ids_[number] = platform::FindVolume(path).GetUniqueID();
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

namespace {

struct Atom {
    int64_t start = 0, headerSize = 0, end = 0;
};

/// The first atom of a type between two places of a file; its end is 0 when there is none or when one breaks
/// out of its parent.
Atom FindAtom(CBigFile& file, OSType type, int64_t start, int64_t end) {
    while (end - start >= 8) {
        uint8_t header[16] = {};
        const size_t count = file.ReadAtMost(header, sizeof header, start);
        if (count < 8) break;
        uint64_t size = GetBE32(header);
        const bool isLarge = size == 1;
        if (isLarge) size = GetBE64(header + 8);
        if (size == 0) size = uint64_t(end - start);
        const int64_t headerSize = isLarge ? 16 : 8;
        if (size < uint64_t(headerSize) || size > uint64_t(end - start)) break;
        if (GetBE32(header + 4) == type) return {start, headerSize, start + int64_t(size)};
        start += int64_t(size);
    }
    return {};
}

}  // namespace

std::vector<uint8_t> ReadMetaAtomOfFile(const TFSSpec& location) {
    constexpr int64_t kMaxValue = 256 << 20;
    try {
        CBigFile file(location);
        file.OpenDataFork();
        Atom atom{0, 0, file.GetLength()};
        for (const OSType type : {FourCC("moov"), FourCC("udta"), FourCC("meta")}) {
            atom = FindAtom(file, type, atom.start + atom.headerSize, atom.end);
            if (atom.end == 0) return {};
        }
        if (atom.end - atom.start > kMaxValue) return {};
        std::vector<uint8_t> bytes(size_t(atom.end - atom.start));
        file.ReadAt(bytes.data(), bytes.size(), atom.start);
        return bytes;
    } catch (const LException&) {
        return {};
    }
}
