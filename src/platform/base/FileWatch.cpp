#include "platform/base/FileWatch.h"

#include "platform/base/Files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <utility>

namespace platform {
namespace {

thread_local FileWatch* current = nullptr;

}  // namespace

FileWatch::FileWatch() : outer_(std::exchange(current, this)) {}

FileWatch::~FileWatch() {
    current = outer_;
}

bool FileWatch::IsWatching() {
    return current;
}

void FileWatch::Look(const std::string& path, const FileInfo& file) {
    // The system sets the times of devices, too, whenever somebody puts in a disc.
    if (!current || file.kind != FileInfo::kFile) return;
    const State state{file.size, file.modified};
    if (current->firstStates_.emplace(path, state).first->second != state)
        current->changedFiles_.insert(path);
}

bool FileWatch::NoteUnreadable(const std::string& path) {
    if (current) current->unreadableFiles_.insert(path);
    return current;
}

void FileWatch::NoteBadPlace(const std::string& path, BadPlace place) {
    if (!current) return;
    std::map<int64_t, int64_t>& places = current->badPlaces_[path];
    places.erase(places.upper_bound(place.start), places.upper_bound(place.end));  // those inside
    places[place.end] = place.start;
}

FileWatch::BadPlace FileWatch::FindBadPlace(const std::string& path, int64_t position) {
    constexpr BadPlace kNone{INT64_MAX, INT64_MAX};
    if (!current) return kNone;
    const auto places = current->badPlaces_.find(path);
    if (places == current->badPlaces_.end()) return kNone;
    const auto place = places->second.upper_bound(position);
    return place == places->second.end() ? kNone : BadPlace{place->second, place->first};
}

bool FileWatch::CanReadFileBeside(int descriptor) {
    struct stat own, other;
    if (!current || fstat(descriptor, &own) != 0) return false;
    int tries = 10;  // a lost network takes its time for each
    for (const auto& [path, state] : current->firstStates_) {
        if (stat(path.c_str(), &other) != 0 || other.st_dev != own.st_dev || other.st_ino == own.st_ino)
            continue;
        if (tries-- == 0) break;
        const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
        if (file < 0) continue;
        posix_fadvise(file, 0, 0, POSIX_FADV_DONTNEED);
        char byte;
        const bool isReadable = pread(file, &byte, 1, 0) == 1;
        close(file);
        if (isReadable) return true;
    }
    return false;
}

}  // namespace platform
