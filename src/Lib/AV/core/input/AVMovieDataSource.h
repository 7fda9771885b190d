// The bytes of a movie.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

class CBigFile;

namespace av {

/// Several threads read at once.
class AVMovieDataSource {
public:
    virtual ~AVMovieDataSource() = default;
    /// The count read: 0 outside the movie, and when the read fails.
    virtual size_t Read(int64_t position, std::span<uint8_t> buffer) = 0;
    /// A hint that these bytes are read next.
    virtual bool Prefetch(int64_t /*position*/, int64_t /*count*/) { return true; }
    virtual int64_t GetStart() { return 0; }
    /// Up to where bytes can be read now.
    virtual int64_t GetEnd() = 0;
    virtual int64_t GetSize() { return GetEnd(); }
    virtual bool IsTransportStream() const = 0;

    /// In ticks, when the host knows it beforehand.
    std::optional<int64_t> GetDuration() const {
        return duration_ > 0 ? std::optional(duration_) : std::nullopt;
    }
    void SetDuration(int64_t duration) { duration_ = duration; }

private:
    int64_t duration_ = 0;
};

/// Follows a file that grows.
class AVMovieBigFileDataSource : public AVMovieDataSource {
public:
    /// Opens the file when it isn't open.
    AVMovieBigFileDataSource(std::shared_ptr<CBigFile> file, bool isTransportStream);

    size_t Read(int64_t position, std::span<uint8_t> buffer) override;
    int64_t GetEnd() override;
    bool IsTransportStream() const override { return isTransportStream_; }
    /// Why the last read has failed; else 0.
    int32_t GetStatus() const { return status_; }

private:
    const std::shared_ptr<CBigFile> file_;
    const bool isTransportStream_;
    std::atomic<int32_t> status_ = 0;
};

}  // namespace av
