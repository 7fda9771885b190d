#include "media/sources/CameraVolumeDiscover.h"

#include "core/threads/LXThread.h"
#include "media/discs/DiscFolders.h"
#include "media/sources/SourceNames.h"
#include "media/sources/SourceScanner.h"
#include "platform/base/Files.h"
#include "platform/base/MainLoop.h"
#include "platform/devices/MountWatcher.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

namespace {

constexpr double kSettlingTime = 1;  // a card's volumes come one after the other

/// Films lie in the folders of a camera's "DCIM", one level down.
bool HoldsMovies(const TFSSpec& dcim) {
    std::vector<std::string> folders, names;
    platform::ListFolder(dcim.GetPOSIXPath(), folders);
    for (const std::string& folderName : folders) {
        const TFSSpec folder = dcim.Child(std::string_view(folderName));
        platform::ListFolder(folder.GetPOSIXPath(), names);
        for (const std::string& name : names)
            if (name[0] != '.' && IsMovieFileName(folder.Child(std::string_view(name)))) return true;
    }
    return false;
}

bool HoldsCameraFolders(const TFSSpec& root) {
    for (const char* name : {"AVCHD", "BDMV", "SD_VIDEO", "MP_ROOT"})
        if (FindChild(root, name).IsFolder()) return true;
    const TFSSpec own = FindChild(root, "PRIVATE");
    if (FindChild(own, "AVCHD").IsFolder() || FindChild(own, "M4ROOT").IsFolder()) return true;
    const TFSSpec pictures = FindChild(root, "DCIM");
    return pictures.IsFolder() && HoldsMovies(pictures);
}

}  // namespace

struct CameraVolumeDiscover::State {
    explicit State(System system) : system(std::move(system)), tell([this] { Tell(); }) {}

    void Tell() {
        // The client may take itself off after the first call.
        if (std::exchange(hasAppeared, false) && client) client->CameraVolumesChanged(true);
        if (std::exchange(hasGone, false) && client) client->CameraVolumesChanged(false);
    }

    System system;
    CameraVolumeDiscoverNotificationClient* client = nullptr;
    bool hasAppeared = false, hasGone = false;
    platform::Timer tell;
    std::unique_ptr<platform::Timer> settle;
    std::unique_ptr<platform::MountWatcher> watcher;

    mutable std::mutex mutex;
    std::vector<TFSSpec> volumes;
};

CameraVolumeDiscover::CameraVolumeDiscover(System system)
    : state_(std::make_unique<State>(std::move(system))) {}
CameraVolumeDiscover::~CameraVolumeDiscover() = default;

// Lives as long as the process, since any thread may ask for its volumes.
static std::atomic<CameraVolumeDiscover*> instance = nullptr;

CameraVolumeDiscover* CameraVolumeDiscover::GetInstance() {
    static const bool isThere = [] {
        auto discover = std::make_unique<CameraVolumeDiscover>(System());
        State& state = *discover->state_;
        state.settle = std::make_unique<platform::Timer>([found = discover.get()] { found->Scan(); });
        state.watcher = platform::MountWatcher::Create([&state] { state.settle->Start(kSettlingTime); });
        if (!state.watcher) return false;
        discover->Scan();
        instance = discover.release();
        return true;
    }();
    return isThere ? instance.load() : nullptr;
}

std::vector<TFSSpec> CameraVolumeDiscover::GetVolumes() const {
    const std::lock_guard lock(state_->mutex);
    return state_->volumes;
}

void CameraVolumeDiscover::Scan() {
    std::vector<TFSSpec> present;
    for (const platform::Volume& volume : state_->system.listVolumes()) {
        const platform::Disk disk = state_->system.getDisk(volume.device);
        if (disk.isOptical || !(disk.isRemovable || disk.isUSB)) continue;
        const TFSSpec root(volume.mountPoint);
        if (HoldsCameraFolders(root)) present.push_back(root);
    }

    std::vector<TFSSpec> volumes = GetVolumes();
    const auto isIn = [](const std::vector<TFSSpec>& list, const TFSSpec& volume) {
        return std::find(list.begin(), list.end(), volume) != list.end();
    };
    const size_t gone = std::erase_if(volumes, [&](const TFSSpec& volume) { return !isIn(present, volume); });
    const size_t stayed = volumes.size();
    for (const TFSSpec& volume : present)
        if (!isIn(volumes, volume)) volumes.push_back(volume);

    state_->hasGone |= gone > 0;
    state_->hasAppeared |= volumes.size() > stayed;
    {
        const std::lock_guard lock(state_->mutex);
        state_->volumes = std::move(volumes);
    }
    if (state_->hasGone || state_->hasAppeared) state_->tell.Start(0);
}

void CameraVolumeDiscover::SetClient(CameraVolumeDiscoverNotificationClient* client) {
    state_->client = client;
}

bool IsOnCameraVolume(const TFSSpec& location) {
    // Only the main thread can make the watcher.
    const CameraVolumeDiscover* discover =
        LXThread::IsMain() ? CameraVolumeDiscover::GetInstance() : instance.load();
    if (!discover) return false;
    const std::string path = location.GetPOSIXPath() + "/";
    for (const TFSSpec& volume : discover->GetVolumes())
        if (path.starts_with(volume.GetPOSIXPath() + "/")) return true;
    return false;
}
