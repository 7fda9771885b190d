// The bytes of a movie, for what reads files.
#pragma once

#include "Lib/AV/core/input/AVMovieDataSource.h"
#include "core/files/CBigFile.h"

namespace av {

class AVSourceFile : public CBigFile {
public:
    explicit AVSourceFile(AVMovieDataSource& source) : source_(source) {}
    bool IsOpen() const override { return true; }
    int64_t GetLength() override { return source_.GetEnd(); }
    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override {
        return source_.Read(position, {static_cast<uint8_t*>(buffer), count});
    }

private:
    AVMovieDataSource& source_;
};

}  // namespace av
