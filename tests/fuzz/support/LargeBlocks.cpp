// The address sanitizer maps fresh pages for every large block, and readers take buffers of some hundred
// kilobytes for each file that they open: most of a run went into page faults. So large blocks are
// used again here. They keep their red zones, and are poisoned while they wait.
#include <malloc.h>
#include <sanitizer/asan_interface.h>

#include <cstdlib>
#include <new>
#include <utility>

namespace {

constexpr size_t kMinSize = 32 << 10, kMaxSize = 4 << 20, kPlaces = 64;

struct Block {
    void* address;
    size_t size;
};
thread_local Block waiting[kPlaces];
thread_local size_t nextPlace;

}  // namespace

void* operator new(size_t size) {
    for (size_t i = 0; size >= kMinSize && i < kPlaces; ++i) {
        Block& block = waiting[(nextPlace + i) % kPlaces];  // the oldest first
        if (block.size != size) continue;
        __asan_unpoison_memory_region(block.address, size);
        return std::exchange(block, {}).address;
    }
    if (void* const address = std::malloc(size)) return address;
    throw std::bad_alloc();
}

void operator delete(void* address) noexcept {
    const size_t size = address ? malloc_usable_size(address) : 0;
    if (size < kMinSize || size > kMaxSize) return std::free(address);
    __asan_poison_memory_region(address, size);
    std::free(std::exchange(waiting[nextPlace++ % kPlaces], {address, size}).address);
}

void operator delete(void* address, size_t) noexcept {
    operator delete(address);
}

void* operator new(size_t size, const std::nothrow_t&) noexcept {
    return std::malloc(size);
}
