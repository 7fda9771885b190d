// A block of bytes that copies share: data references, sample descriptions, movie headers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

/// The bytes never change once they are in the handle, so copies may live on any thread. To change them, take
/// CopyBytes(), edit, and make a new handle. A null handle and one of no bytes are two things: a data
/// reference of no bytes means "this very file".
class Handle {
public:
    Handle() = default;  // null
    explicit Handle(std::vector<uint8_t> bytes)
        : bytes_(std::make_shared<const std::vector<uint8_t>>(std::move(bytes))) {}
    explicit Handle(std::span<const uint8_t> bytes) : Handle(std::vector(bytes.begin(), bytes.end())) {}

    explicit operator bool() const { return bytes_ != nullptr; }
    size_t GetSize() const { return bytes_ ? bytes_->size() : 0; }
    const uint8_t* GetData() const { return bytes_ ? bytes_->data() : nullptr; }
    std::span<const uint8_t> GetBytes() const { return {GetData(), GetSize()}; }
    std::vector<uint8_t> CopyBytes() const { return bytes_ ? *bytes_ : std::vector<uint8_t>(); }

    /// Same bytes, wherever they lie.
    bool operator==(const Handle& other) const {
        return bytes_ == other.bytes_ || (bytes_ && other.bytes_ && *bytes_ == *other.bytes_);
    }

private:
    std::shared_ptr<const std::vector<uint8_t>> bytes_;
};
