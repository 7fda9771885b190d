// Reads a file piece by piece through one buffer.
#pragma once

#include "core/files/TFSSpec.h"
#include "platform/base/Files.h"

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

/// Reads just what it is asked for: the headers of a movie's frames lie far apart, and whoever read the
/// blocks between them would read the whole movie.
using SourceFile = std::shared_ptr<const platform::InputFile>;
/// Never null; a file that can't be opened has no bytes.
SourceFile OpenSourceFile(const TFSSpec& source);

class ReadWindow {
public:
    /// Reads at least `leastRead` bytes at a time: for headers that lie close together.
    explicit ReadWindow(SourceFile file, size_t leastRead = 0);

    int64_t GetFileSize() const { return fileSize_; }
    /// The bytes at the position, valid until the next read: fewer where the file ends, none where the
    /// request makes no sense. Throws kErrRead.
    std::span<const uint8_t> Read(int64_t position, int64_t size);

private:
    SourceFile file_;
    size_t leastRead_;
    int64_t fileSize_;
    std::vector<uint8_t> buffer_;
    int64_t position_ = 0;
    size_t valid_ = 0;
};
