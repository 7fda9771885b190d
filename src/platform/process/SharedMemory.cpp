#include "platform/process/SharedMemory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

namespace platform {
namespace {

/// Empty when it fails. Children don't inherit it.
std::span<uint8_t> MapBytes(const Descriptor& descriptor, size_t size, int protection) {
    void* const address = mmap(nullptr, size, protection, MAP_SHARED, descriptor.Get(), 0);
    if (address == MAP_FAILED) return {};
    madvise(address, size, MADV_DONTFORK);
    return {static_cast<uint8_t*>(address), size};
}

}  // namespace

std::shared_ptr<SharedMemory> SharedMemory::Create(size_t size) {
    Descriptor descriptor(memfd_create("kavel", MFD_CLOEXEC | MFD_ALLOW_SEALING));
    if (!descriptor || ftruncate(descriptor.Get(), off_t(size)) != 0 ||
        fcntl(descriptor.Get(), F_ADD_SEALS, F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL) != 0)
        return nullptr;
    const std::span<uint8_t> bytes = MapBytes(descriptor, size, PROT_READ | PROT_WRITE);
    return bytes.empty() ? nullptr : std::make_shared<SharedMemory>(bytes, std::move(descriptor));
}

std::shared_ptr<const SharedMemory> SharedMemory::Map(const Descriptor& descriptor, size_t size) {
    const int seals = fcntl(descriptor.Get(), F_GET_SEALS);
    struct stat file;
    if (seals < 0 || !(seals & F_SEAL_SHRINK) || fstat(descriptor.Get(), &file) != 0 ||
        size_t(file.st_size) < size)
        return nullptr;
    const std::span<uint8_t> bytes = MapBytes(descriptor, size, PROT_READ);
    return bytes.empty() ? nullptr : std::make_shared<SharedMemory>(bytes, Descriptor());
}

SharedMemory::~SharedMemory() {
    munmap(bytes_.data(), bytes_.size());
}

}  // namespace platform
