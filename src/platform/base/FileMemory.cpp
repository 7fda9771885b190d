#include "platform/base/FileMemory.h"

namespace platform {
namespace {

thread_local std::shared_ptr<FileMemory> current;

}  // namespace

FileMemory::Scope::Scope(std::shared_ptr<FileMemory> memory)
    : outer_(std::exchange(current, std::move(memory))) {}

FileMemory::Scope::~Scope() {
    current = std::move(outer_);
}

FileMemory* FileMemory::Get() {
    return current.get();
}

std::optional<FileMemory::Look> FileMemory::FindLook(const std::string& path, bool followLinks) {
    const std::lock_guard lock(mutex_);
    const auto known = looks_.find({path, followLinks});
    return known == looks_.end() ? std::nullopt : std::optional(known->second);
}

void FileMemory::AddLook(const std::string& path, bool followLinks, const Look& look) {
    const std::lock_guard lock(mutex_);
    looks_.insert_or_assign({path, followLinks}, look);
}

std::shared_ptr<const OpenFile> FileMemory::FindFile(const std::string& path) {
    const std::lock_guard lock(mutex_);
    const auto known = files_.find(path);
    return known == files_.end() ? nullptr : known->second;
}

void FileMemory::AddFile(const std::string& path, std::shared_ptr<const OpenFile> file) {
    constexpr size_t kMostOpen = 16;  // discs have thousands
    decltype(files_) former;          // closed without the lock, since a disk may hold that for ever
    const std::lock_guard lock(mutex_);
    if (files_.size() >= kMostOpen) former.swap(files_);
    files_[path].swap(file);
}

}  // namespace platform
