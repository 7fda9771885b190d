// Memory that two processes see. It has no name: whoever gets its descriptor can map it.
#pragma once

#include "platform/process/Descriptor.h"

#include <cstdint>
#include <memory>
#include <span>

namespace platform {

/// Its size is sealed, so neither side can take it away under the other; it outlives the one who made it.
class SharedMemory {
public:
    /// Zeroed; null without memory.
    static std::shared_ptr<SharedMemory> Create(size_t size);
    /// For reading. Null unless the descriptor is sealed memory of at least that size.
    static std::shared_ptr<const SharedMemory> Map(const Descriptor& descriptor, size_t size);

    SharedMemory(std::span<uint8_t> mapping, Descriptor descriptor)
        : bytes_(mapping), descriptor_(std::move(descriptor)) {}
    ~SharedMemory();

    std::span<uint8_t> GetBytes() { return bytes_; }
    std::span<const uint8_t> GetBytes() const { return bytes_; }
    /// Of memory that was created here.
    const Descriptor& GetDescriptor() const { return descriptor_; }

private:
    const std::span<uint8_t> bytes_;
    const Descriptor descriptor_;
};

}  // namespace platform
