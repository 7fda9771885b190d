#include "platform/base/FileWatch.h"
#include "platform/base/Files.h"
#include "support/FaultyDisk.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <span>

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
        SetBadPlace(5000, failures);
        size_t read = 0;
        EXPECT_EQ(file.ReadAt(found.data(), found.size(), 0, read), error);
        EXPECT_EQ(read, error ? 5000 : found.size());
        EXPECT_EQ(badPlace.tries, tries);
    }
    SetBadPlace(-1);
}

TEST(InputFile, PassesOverBadPlacesWhileSomebodyWatches) {
    constexpr size_t kBlock = 32 * 1024;
    const ScratchFolder folder;
    std::vector<uint8_t> bytes(4 * kBlock + 100, 7), found(bytes.size() + 50);
    WriteWholeFile(folder / "file", bytes);
    platform::InputFile file;
    ASSERT_EQ(file.Open(folder / "file"), 0);
    const platform::FileWatch watch;
    for (const size_t place : {2 * kBlock + 1000, 4 * kBlock + 10}) {
        SetBadPlace(int64_t(place));
        size_t read = 0;
        EXPECT_EQ(file.ReadAt(found.data(), found.size(), 0, read), 0);
        ASSERT_EQ(read, bytes.size());
        std::vector<uint8_t> expected = bytes;
        std::fill(expected.begin() + int64_t(place),
                  expected.begin() + int64_t(std::min(place / kBlock * kBlock + kBlock, bytes.size())), 0);
        EXPECT_TRUE(std::ranges::equal(expected, std::span(found).first(read)));
    }
    EXPECT_EQ(watch.GetUnreadableFiles(), std::set<std::string>{folder / "file"});
    SetBadPlace(1000);
    int error = 0;
    for (size_t i = 0, read; i < 5000 && !error; ++i) error = file.ReadAt(found.data(), 500, 1000, read);
    EXPECT_EQ(error, EIO) << "without end, it is the device that is gone";
    SetBadPlace(-1);
}
