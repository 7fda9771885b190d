#include "platform/base/FileWatch.h"

#include <sys/stat.h>

#include <utility>

namespace platform {
namespace {

thread_local FileWatch* current = nullptr;

}  // namespace

FileWatch::FileWatch() : outer_(std::exchange(current, this)) {}

FileWatch::~FileWatch() {
    current = outer_;
}

void FileWatch::Look(const std::string& path, int descriptor) {
    struct stat status;
    // The system sets the times of devices, too, whenever somebody puts in a disc.
    if (!current || fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) return;
    const State state{status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
    if (current->firstStates_.emplace(path, state).first->second != state)
        current->changedFiles_.insert(path);
}

bool FileWatch::NoteUnreadable(const std::string& path) {
    if (current) current->unreadableFiles_.insert(path);
    return current;
}

}  // namespace platform
