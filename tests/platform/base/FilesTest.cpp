#include "platform/base/Files.h"
#include "support/Tools.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace {

/// A place that can't be read for a while.
struct {
    int64_t position = -1;
    int failures = 0, tries = 0;
} badPlace;

}  // namespace

/// Stands before the system's.
extern "C" ssize_t pread(int file, void* buffer, size_t count, off_t position) {
    if (position == badPlace.position) {
        ++badPlace.tries;
        if (badPlace.failures > 0 && badPlace.failures--) return errno = EIO, -1;
    } else if (position < badPlace.position) {
        count = std::min(count, size_t(badPlace.position - position));
    }
    return syscall(SYS_pread64, file, buffer, count, position);
}

TEST(InputFile, TriesOnceMoreButNotForEver) {
    const ScratchFolder folder;
    std::vector<uint8_t> bytes(10'000, 7), found(bytes.size());
    WriteWholeFile(folder / "file", bytes);
    platform::InputFile file;
    ASSERT_EQ(file.Open(folder / "file"), 0);
    struct {
        int failures, error, tries;
    } const kReads[] = {{1, 0, 2}, {1, 0, 2}, {9, EIO, 2}, {9, EIO, 1}, {0, 0, 1}};
    for (const auto& [failures, error, tries] : kReads) {
        badPlace = {5000, failures, 0};
        size_t read = 0;
        EXPECT_EQ(file.ReadAt(found.data(), found.size(), 0, read), error);
        EXPECT_EQ(read, error ? 5000 : found.size());
        EXPECT_EQ(badPlace.tries, tries);
    }
    badPlace = {};
}
