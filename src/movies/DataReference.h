// Where a media's sample bytes lie: in a file or in memory.
#pragma once

#include "core/Handle.h"
#include "core/files/CBigFile.h"

#include <memory>

struct DataReference {
    enum : uint32_t { kSelfReference = 1 };  // the file that the movie was opened from

    OSType type = 0;  // 'alis', 'url ' or 'hndl'
    Handle handle;    // a TFSSpec's alias; the URL's text; 13 bytes of header, then the data
    uint32_t attributes = 0;

    /// The file's alias; throws kErrNotFound when its folder is gone.
    static DataReference ForFile(const TFSSpec& file, uint32_t attributes = 0);
    /// Sample offsets count from the first of these bytes.
    static DataReference ForMemory(std::span<const uint8_t> bytes);

    /// Names no place of its own: it stands for the file that the movie was opened from.
    bool IsEmpty() const { return handle.GetSize() == 0; }
    /// The file, found again when it was renamed in its folder; invalid when it isn't there or this is no
    /// file.
    TFSSpec GetFile() const;
    bool operator==(const DataReference&) const = default;
};

/// Opened bytes of a data reference, for reading at positions on any thread.
class SampleData {
public:
    /// Throws the file's error; kErrNotFound when the file isn't found, kErrBadParameter for a type that
    /// holds no data.
    explicit SampleData(const DataReference& reference);

    int64_t GetLength();
    /// The data had these bytes when it was opened.
    bool Holds(int64_t offset, int64_t size) const { return offset >= 0 && offset <= length_ - size; }
    /// Throws kErrEndOfFile when the range passes the end.
    void Read(int64_t offset, std::span<uint8_t> bytes);

private:
    std::unique_ptr<CBigFile> file_;
    Handle memory_;
    int64_t length_ = 0;
};
