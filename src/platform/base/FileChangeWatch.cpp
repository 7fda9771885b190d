#include "platform/base/FileChangeWatch.h"

#include <sys/stat.h>

#include <utility>

namespace platform {
namespace {

thread_local FileChangeWatch* current = nullptr;

}  // namespace

FileChangeWatch::FileChangeWatch() : outer_(std::exchange(current, this)) {}

FileChangeWatch::~FileChangeWatch() {
    current = outer_;
}

void FileChangeWatch::Look(const std::string& path, int descriptor) {
    struct stat status;
    // The system sets the times of devices, too, whenever somebody puts in a disc.
    if (!current || fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) return;
    const State state{status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
    if (current->firstStates_.emplace(path, state).first->second != state)
        current->changedFiles_.insert(path);
}

}  // namespace platform
