/*
 * Finds the calling thread's stack bounds once for each thread and tests addresses against them,
 * so that the constructor can tell stack objects from others.
 */
#include "Lib/AV/runtime/CCountedObject.h"

#include <pthread.h>

namespace av {

namespace {

struct StackRegion {
    uintptr_t lowest = 0;
    size_t size = 0;

    StackRegion() {
        pthread_attr_t attributes;
        if (pthread_getattr_np(pthread_self(), &attributes) != 0) return;
        void* address = nullptr;
        if (pthread_attr_getstack(&attributes, &address, &size) == 0) lowest = uintptr_t(address);
        pthread_attr_destroy(&attributes);
    }
};

}  // namespace

int CCountedObject::IsOnCurrentThreadStack(const void* address) {
    thread_local const StackRegion region;
    if (region.lowest == 0 || region.size == 0) return -1;
    // The subtraction is unsigned: an address below the region wraps to a huge number, so one
    // comparison checks both ends.
    return uintptr_t(address) - region.lowest < region.size ? 1 : 0;
}

void CCountedObject::Delete() const {
    delete this;
}

}  // namespace av
