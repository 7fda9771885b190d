// A growable block of bytes that can keep zeros behind its end, for decoders that read ahead.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace av {

class CMemoryBlock {
public:
    explicit CMemoryBlock(size_t size = 0) { SetSize(size); }

    /// True when the block had to grow; its bytes stay. Throws kErrCannotGrow.
    bool Reserve(size_t capacity);
    bool SetSize(size_t size);
    void Assign(std::span<const uint8_t> bytes);
    void Append(std::span<const uint8_t> bytes);
    void Prepend(std::span<const uint8_t> bytes);
    /// Behind the bytes in use; the size stays.
    void AppendZeros(size_t count);

    uint8_t* GetData() { return storage_.data(); }
    const uint8_t* GetData() const { return storage_.data(); }
    std::span<const uint8_t> GetBytes() const { return {storage_.data(), size_}; }
    size_t GetSize() const { return size_; }
    size_t GetCapacity() const { return storage_.size(); }

private:
    std::vector<uint8_t> storage_;
    size_t size_ = 0;
};

}  // namespace av
