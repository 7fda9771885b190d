/*
 * Serves reads from one buffer that holds a single stretch of the file. A request that lies wholly
 * in this stretch costs no access to the file; another one replaces the stretch.
 */
#include "import/readers/ReadWindow.h"

#include "core/Errors.h"

#include <algorithm>

namespace {
// More than any index or frame has; a larger size comes from a damaged file.
constexpr int64_t kMaxReadSize = 256 << 20;
}  // namespace

SourceFile OpenSourceFile(const TFSSpec& source) {
    auto file = std::make_shared<platform::InputFile>();
    file->Open(source.GetPOSIXPath());
    return file;
}

ReadWindow::ReadWindow(SourceFile file, size_t leastRead)
    : file_(std::move(file)), leastRead_(leastRead), fileSize_(file_->GetLength()) {}

std::span<const uint8_t> ReadWindow::Read(int64_t position, int64_t size) {
    if (position < 0 || size <= 0 || position >= fileSize_) return {};
    size = std::min(size, fileSize_ - position);
    if (position < position_ || position + size > position_ + int64_t(valid_)) {
        // The size was cut to the file's length above, so a request that is too large only by
        // reaching past the end still succeeds.
        if (size > kMaxReadSize) return {};
        const size_t wanted = std::max(size_t(size), leastRead_);
        if (buffer_.size() < wanted) buffer_.resize(wanted);
        position_ = position;
        valid_ = 0;
        const int error = file_->ReadAt(buffer_.data(), wanted, position, valid_);
        // An error matters only if requested bytes are missing, not if the read failed in the
        // extra ones behind them.
        if (error && valid_ < size_t(size)) ThrowLException(kErrRead);
    }
    const size_t offset = size_t(position - position_);
    return std::span(buffer_).subspan(offset, std::min(size_t(size), valid_ - offset));
}
