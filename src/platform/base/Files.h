// Files and folders as the operating system keeps them, and those inside of disc images. Paths are the bytes
// that the file system uses. What can fail answers 0 or an errno.
#pragma once

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace platform {

struct FileInfo {
    enum Kind { kFile, kFolder, kLink, kDevice, kOther };
    Kind kind;
    int64_t size;
    uint64_t device, number;  // together they tell one item from every other one
    int64_t created;          // nanoseconds since 1970; 0 when the file system doesn't keep it
    int64_t modified;

    bool IsSameItem(const FileInfo& other) const {
        return device == other.device && number == other.number && created == other.created;
    }
};
int GetFileInfo(const std::string& path, FileInfo& info, bool followLinks = true);

/// The names of everything in a folder but "." and "..", sorted; at most that many are looked at. EACCES also
/// when this user may know the names but nothing else.
int ListFolder(const std::string& path, std::vector<std::string>& names, size_t limit = SIZE_MAX);
/// True when this user may put files there and the volume isn't read-only.
bool AcceptsNewFiles(const std::string& folder);

/// Makes the folder and those above it that are missing.
int MakeFolder(const std::string& path);
/// Deletes the item and all that it holds, locked folders too; never follows a link and never leaves the
/// volume. Goes on after a failure and answers the first one.
int DeleteTree(const std::string& path);
/// Fails with EEXIST instead of replacing anything.
int RenameWithoutReplacing(const std::string& from, const std::string& to);
/// Moves a file, also to another volume; there the copy gets its name when it is complete. Fails with EEXIST
/// instead of replacing anything.
int MoveFile(const std::string& from, const std::string& to);

struct OpenFile;

/// A file open for reading at positions, on several threads at once.
class InputFile {
public:
    InputFile() = default;
    ~InputFile() { Close(); }
    InputFile(const InputFile&) = delete;

    int Open(const std::string& path);  // EISDIR for a folder, EINVAL for what has no positions
    void Close();
    bool IsOpen() const { return file_ != nullptr; }
    int64_t GetLength() const;  // now, but see FileMemory; 0 when not open
    /// Reads until the buffer is full or the file ends; what was read before an error counts. The end of a
    /// file
    /// that has become shorter since it was opened is no end but EIO.
    int ReadAt(void* buffer, size_t count, int64_t position, size_t& read) const;

private:
    size_t GetBlockRest(int64_t position) const;

    std::string path_;
    std::shared_ptr<const OpenFile> file_;
    /// Worn discs and network shares may fail once and then work. But a disc can take many seconds for each
    /// try, so the first one in vain is the last.
    mutable std::atomic<bool> mayRetry_ = true;
    mutable std::atomic<size_t> unreadable_ = 0;  // bytes since the last readable ones; SIZE_MAX: all
};

int ReadWholeFile(const std::string& path, std::vector<uint8_t>& bytes, size_t limit);  // EFBIG above it

/// A file that gets its name when it is complete. Without Commit nothing remains of it; on volumes that have
/// nameless files not even when the process is killed.
class OutputFile {
public:
    OutputFile() = default;
    ~OutputFile() { Discard(); }
    OutputFile(const OutputFile&) = delete;

    int Create(const std::string& path);
    /// Where Commit puts it. When the folder was moved or renamed since Create, the file goes along.
    std::string GetPath() const;
    int Write(std::span<const uint8_t> bytes);
    int WriteAt(std::span<const uint8_t> bytes, int64_t position);
    /// Makes sure that all is on the disk, then takes the name. Only a regular file is ever replaced, and
    /// keeps its permissions. When what has the name must stay, another name may be tried.
    int Commit(bool replace = true) { return CommitAs(GetPath(), replace); }
    int CommitAs(const std::string& pathInSameFolder, bool replace);
    /// After an attempt to replace a file: it is protected, another user's in a shared folder, or in use on a
    /// server. If it is the folder that takes nothing, the next name fails, too.
    static bool MayTakeOtherName(int error) {
        return error == EEXIST || error == EPERM || error == EACCES || error == EBUSY;
    }
    void Discard();

private:
    int LinkTo(int folder, const std::string& path) const;
    int TakeName(const std::string& path, bool replace);

    std::string path_, temporaryName_;  // the second is empty while the file has no name
    int folder_ = -1, descriptor_ = -1;
    int64_t position_ = 0, sentToDisk_ = 0;
};

/// Writes a small file as a whole: afterwards it is there with the old or the new bytes, never in between.
/// Where a link stands, its target is replaced.
int ReplaceFile(const std::string& path, std::span<const uint8_t> bytes);

}  // namespace platform
