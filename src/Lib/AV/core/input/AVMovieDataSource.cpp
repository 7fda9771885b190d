#include "Lib/AV/core/input/AVMovieDataSource.h"

#include "core/Errors.h"
#include "core/files/CBigFile.h"

namespace av {

AVMovieBigFileDataSource::AVMovieBigFileDataSource(std::shared_ptr<CBigFile> file, bool isTransportStream)
    : file_(std::move(file)), isTransportStream_(isTransportStream) {
    if (!file_->IsOpen()) file_->OpenDataFork();
}

size_t AVMovieBigFileDataSource::Read(int64_t position, std::span<uint8_t> buffer) {
    size_t count = 0;
    status_ =
        CatchStatus("movie data", [&] { count = file_->ReadAtMost(buffer.data(), buffer.size(), position); });
    return count;
}

int64_t AVMovieBigFileDataSource::GetEnd() {
    int64_t length = 0;
    (void)CatchStatus("movie data", [&] { length = file_->GetLength(); });
    return length;
}

}  // namespace av
