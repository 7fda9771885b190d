#include "core/files/CBigFile.h"

#include "core/BitStream.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace {

constexpr int64_t kBlockSize = 256 * 1024;
constexpr size_t kSmallRead = 64 * 1024;  // longer reads go straight to the file

}  // namespace

CBigFile::~CBigFile() = default;

void CBigFile::OpenDataFork(int) {
    Close();
    const int error = file_.Open(location_.GetPOSIXPath());
    if (error) ThrowLException(error == EISDIR ? OSStatus(kErrNotFound) : StatusFromErrno(error));
}

void CBigFile::Close() {
    file_.Close();
    mark_ = 0;
    const std::lock_guard lock(blockMutex_);
    block_.clear();
}

int64_t CBigFile::GetLength() {
    return file_.GetLength();
}

void CBigFile::ReadAt(void* buffer, size_t count, int64_t position) {
    if (position < 0) ThrowLException(kErrBadParameter);
    const size_t read = ReadAtMost(buffer, count, position);
    mark_ = position + int64_t(read);
    if (read < count) ThrowLException(kErrEndOfFile);
}

void CBigFile::Read(void* buffer, size_t count) {
    ReadAt(buffer, count, mark_);
}

size_t CBigFile::ReadAtMost(void* buffer, size_t count, int64_t position) {
    if (position < 0) ThrowLException(kErrBadParameter);
    if (!file_.IsOpen()) ThrowLException(kErrNotFound);
    if (count <= kSmallRead) {
        // Whoever finds the block in use reads the file: waiting for another's disk access takes longer.
        const std::unique_lock lock(blockMutex_, std::try_to_lock);
        if (lock) return ReadThroughBlock(static_cast<uint8_t*>(buffer), count, position);
    }
    return ReadFromFile(buffer, count, position);
}

size_t CBigFile::ReadThroughBlock(uint8_t* buffer, size_t count, int64_t position) {
    size_t done = 0;
    while (done < count) {
        const int64_t at = position + int64_t(done);
        const int64_t start = at / kBlockSize * kBlockSize;
        const size_t wanted = size_t(std::min<int64_t>(at - start + int64_t(count - done), kBlockSize));
        if (start != blockStart_) block_.clear();
        blockStart_ = start;
        if (block_.size() < wanted) {
            const size_t known = block_.size();
            block_.resize(size_t(kBlockSize));
            size_t added = 0;
            try {
                added = ReadFromFile(&block_[known], block_.size() - known, start + int64_t(known));
            } catch (...) {
                // A bad spot further on in the block must not spoil the bytes that were asked for.
                block_.clear();
                return done + ReadFromFile(buffer + done, count - done, at);
            }
            block_.resize(known + added);
        }
        const size_t available = std::min(block_.size(), wanted);
        if (available <= size_t(at - start)) break;
        const size_t piece = available - size_t(at - start);
        std::memcpy(buffer + done, &block_[size_t(at - start)], piece);
        done += piece;
    }
    return done;
}

size_t CBigFile::ReadFromFile(void* buffer, size_t count, int64_t position) {
    size_t read = 0;
    if (const int error = file_.ReadAt(buffer, count, position, read))
        ThrowLException(StatusFromErrno(error));
    return read;
}
