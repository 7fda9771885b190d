// Ends work that reads files, however deep inside a parser it is.
#pragma once

#include <atomic>

namespace platform {

/// While it lives and the flag is set, every InputFile::ReadAt on its thread fails with ECANCELED.
class ReadCancellation {
public:
    explicit ReadCancellation(const std::atomic<bool>& isCancelled);
    ~ReadCancellation();
    ReadCancellation(const ReadCancellation&) = delete;

    static bool IsCancelled();

private:
    const std::atomic<bool>* const outer_;
};

}  // namespace platform
