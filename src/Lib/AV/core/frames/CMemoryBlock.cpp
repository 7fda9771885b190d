/*
 * Manages a byte vector whose length serves as the capacity, while size_ counts the bytes in use;
 * shrinking or reassigning keeps the storage.
 */
#include "Lib/AV/core/frames/CMemoryBlock.h"

#include "core/Errors.h"

#include <algorithm>
#include <bit>

namespace av {

bool CMemoryBlock::Reserve(size_t capacity) {
    constexpr size_t kMaxDoubled = 102'400;
    if (capacity <= storage_.size()) return false;
    try {
        // Small requests round up to a power of two, 5000 to 8192, so that repeated appends
        // reallocate less often.
        storage_.resize(capacity < kMaxDoubled ? std::bit_ceil(capacity) : capacity);
    } catch (const std::bad_alloc&) {
        ThrowLException(kErrCannotGrow);
    }
    return true;
}

bool CMemoryBlock::SetSize(size_t size) {
    const bool grew = Reserve(size);
    size_ = size;
    return grew;
}

void CMemoryBlock::Assign(std::span<const uint8_t> bytes) {
    size_ = 0;
    Append(bytes);
}

// The bytes must not lie in this block, since growing can move its storage.
void CMemoryBlock::Append(std::span<const uint8_t> bytes) {
    SetSize(size_ + bytes.size());
    std::copy_n(bytes.data(), bytes.size(), GetData() + size_ - bytes.size());
}

void CMemoryBlock::Prepend(std::span<const uint8_t> bytes) {
    Append(bytes);
    // CD with AB appended is CDAB; the rotation makes it ABCD.
    std::rotate(GetData(), GetData() + size_ - bytes.size(), GetData() + size_);
}

void CMemoryBlock::AppendZeros(size_t count) {
    Reserve(size_ + count);
    std::fill_n(GetData() + size_, count, 0);
}

}  // namespace av
