#include "core/files/CBigFile.h"

#include "core/BitStream.h"
#include "core/Errors.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace {

constexpr int64_t kBlockSize = 256 * 1024;
constexpr size_t kSmallRead = 64 * 1024;  // longer reads go straight to the file

}  // namespace

CBigFile::CBigFile(std::span<const TFSSpec> pieces) : location_(pieces.front()) {
    for (const TFSSpec& piece : pieces.subspan(1)) furtherPieces_.push_back({piece});
}

CBigFile::~CBigFile() = default;

void CBigFile::OpenDataFork(int) {
    Close();
    const int error = file_.Open(location_.GetPOSIXPath());
    if (error) ThrowLException(error == EISDIR ? OSStatus(kErrNotFound) : StatusFromErrno(error));
    int64_t end = file_.GetLength();
    for (Piece& piece : furtherPieces_) {
        platform::FileInfo info;
        if (const int missing = platform::GetFileInfo(piece.location.GetPOSIXPath(), info))
            ThrowLException(StatusFromErrno(missing));
        piece.start = end;
        piece.end = end += info.size;
    }
}

void CBigFile::Close() {
    file_.Close();
    mark_ = 0;
    const std::lock_guard lock(blockMutex_);
    block_.clear();
}

int64_t CBigFile::GetLength() {
    return furtherPieces_.empty() ? file_.GetLength() : furtherPieces_.back().end;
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
    if (read == count) return read;
    return read + ReadFromFurtherPieces(static_cast<uint8_t*>(buffer) + read, count - read,
                                        position + int64_t(read));
}

size_t CBigFile::ReadFromFurtherPieces(uint8_t* buffer, size_t count, int64_t position) const {
    size_t done = 0;
    for (const Piece& piece : furtherPieces_) {
        const int64_t at = position + int64_t(done);
        if (at >= piece.end) continue;
        const size_t wanted = size_t(std::min(int64_t(count - done), piece.end - at));
        if (wanted == 0) break;
        platform::InputFile file;
        size_t read = 0;
        int error = file.Open(piece.location.GetPOSIXPath());
        if (!error) error = file.ReadAt(buffer + done, wanted, at - piece.start, read);
        if (!error && read < wanted) error = EIO;  // it has become shorter
        if (error) ThrowLException(StatusFromErrno(error));
        done += read;
    }
    return done;
}
