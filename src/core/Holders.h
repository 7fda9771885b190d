// Small owners of memory and of values.
#pragma once

#include "core/Errors.h"

#include <cstdlib>
#include <utility>

/// Owns one allocated block; a failed allocation throws kErrNoMemory when asked to, otherwise the block is
/// null.
class StMallocBuffer {
public:
    StMallocBuffer(size_t size, bool throwOnFailure, bool zeroFill = false)
        : block_(zeroFill ? std::calloc(1, size ? size : 1) : std::malloc(size ? size : 1)) {
        if (!block_ && throwOnFailure) ThrowLException(kErrNoMemory);
    }
    ~StMallocBuffer() { std::free(block_); }
    StMallocBuffer(const StMallocBuffer&) = delete;
    void* Get() const { return block_; }
    void* Detach() { return std::exchange(block_, nullptr); }

private:
    void* block_;
};

/// Gives a variable another value until the end of the scope.
template <class T>
class StValueChanger {
public:
    StValueChanger(T& variable, T value) : variable_(variable), before_(std::exchange(variable, value)) {}
    ~StValueChanger() { variable_ = before_; }
    StValueChanger(const StValueChanger&) = delete;

private:
    T& variable_;
    T before_;
};
