#include "platform/base/FileCalls.h"
#include "platform/base/FileMemory.h"
#include "platform/base/FileWatch.h"
#include "platform/base/Files.h"
#include "support/FaultyDisk.h"
#include "support/Tools.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <future>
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
    for (const size_t place : {2 * kBlock + 1000, 4 * kBlock + 10}) {
        const platform::FileWatch watch;
        SetBadPlace(int64_t(place));
        size_t read = 0;
        EXPECT_EQ(file.ReadAt(found.data(), found.size(), 0, read), 0);
        ASSERT_EQ(read, bytes.size());
        std::vector<uint8_t> expected = bytes;
        std::fill(expected.begin() + int64_t(place),
                  expected.begin() + int64_t(std::min(place / kBlock * kBlock + kBlock, bytes.size())), 0);
        EXPECT_TRUE(std::ranges::equal(expected, std::span(found).first(read)));
        EXPECT_EQ(watch.GetUnreadableFiles(), std::set<std::string>{folder / "file"});
    }
    SetBadPlace(-1);
}

TEST(InputFile, TellsAWornDiscFromOneThatIsGone) {
    constexpr int64_t kBlock = 32 * 1024, kSize = 512 * kBlock;
    const ScratchFolder folder;
    const std::vector<uint8_t> bytes(kSize, 7);
    WriteWholeFile(folder / "file", bytes);
    const struct {
        const char* where;
        int64_t start, end;  // of what can't be read
    } kWorn[] = {{"start", 0, 100 * kBlock}, {"middle", 5'000'000, 401 * kBlock}, {"end", 5'000'000, kSize}};
    for (const auto& [where, start, end] : kWorn) {
        const platform::FileWatch watch;
        SetBadPlace(start, INT_MAX, end - start);
        std::vector<uint8_t> expected = bytes, found(kSize + 1);
        std::fill(expected.begin() + start, expected.begin() + end, uint8_t(0));
        for (int i = 0; i < 2; ++i) {
            platform::InputFile file;
            ASSERT_EQ(file.Open(folder / "file"), 0);
            size_t read = 0;
            EXPECT_EQ(file.ReadAt(found.data(), found.size(), 0, read), 0) << where;
            EXPECT_TRUE(std::ranges::equal(expected, std::span(found).first(read))) << where;
        }
        EXPECT_LT(badPlace.tries, 30) << where << ": each takes seconds";
    }
    SetBadPlace(-1);
    const platform::FileWatch watch;
    platform::InputFile file;
    ASSERT_EQ(file.Open(folder / "file"), 0);
    std::vector<uint8_t> found(kSize);
    size_t read = 0;
    EXPECT_EQ(file.ReadAt(found.data(), 1000, 0, read), 0);
    SetBadPlace(0, INT_MAX, kSize);
    EXPECT_EQ(file.ReadAt(found.data(), 3 * kBlock, kSize - 3 * kBlock, read), EIO)
        << "however little is left";
    EXPECT_EQ(file.ReadAt(found.data(), 1000, kSize - 3 * kBlock, read), EIO);
    ASSERT_EQ(file.Open(folder / "file"), 0);
    EXPECT_EQ(file.ReadAt(found.data(), kSize, 1000, read), EIO);
    EXPECT_LT(badPlace.tries, 30);

    platform::FileInfo info;
    ASSERT_EQ(platform::GetFileInfo(folder / "file", info), 0);
    badPlace.file = info.number;
    WriteWholeFile(folder / "first part", bytes);
    platform::InputFile firstPart;
    ASSERT_EQ(firstPart.Open(folder / "first part"), 0);
    ASSERT_EQ(file.Open(folder / "file"), 0);
    EXPECT_EQ(file.ReadAt(found.data(), kSize, 0, read), 0) << "of the film's last part nothing may be left";
    SetBadPlace(-1);
}

TEST(FileMemory, ClosesFilesWithoutHoldingOtherThreads) {
    platform::FileMemory memory;
    int closed = 0;
    const auto close = [&](const platform::OpenFile*) {
        ++closed;
        std::async(std::launch::async, [&] { memory.FindLook("", false); }).get();
    };
    for (int i = 0; i < 20; ++i)
        memory.AddFile(std::to_string(i), {static_cast<const platform::OpenFile*>(nullptr), close});
    EXPECT_EQ(closed, 16);
}

TEST(OutputFile, DeletesOldFilesThatNobodyWritesAnyMore) {
    const ScratchFolder folder;
    const std::string halted = folder / ".kavel-1", left = folder / ".kavel-2", fresh = folder / ".kavel-3";
    WriteWholeFile(fresh, {1});  // a volume without locks
    for (const std::string& file : {halted, left}) {
        WriteWholeFile(file, {1});
        std::filesystem::last_write_time(
            file, std::filesystem::file_time_type::clock::now() - std::chrono::hours(48));
    }
    const int writer = open(halted.c_str(), O_RDWR);
    ASSERT_EQ(flock(writer, LOCK_EX), 0);
    platform::OutputFile file;
    ASSERT_EQ(file.Create(folder / "film.mp4"), 0);
    EXPECT_TRUE(std::filesystem::exists(halted));
    EXPECT_FALSE(std::filesystem::exists(left));
    close(writer);
    ASSERT_EQ(file.Create(folder / "film.mp4"), 0);
    EXPECT_FALSE(std::filesystem::exists(halted));
    EXPECT_TRUE(std::filesystem::exists(fresh));
}

TEST(OtherDisk, IsBackWithItsFirstAnswer) {
    const auto ask = [](std::function<void()> question, int seconds) {
        return platform::DoOnOtherDisk("/a server", std::move(question), std::chrono::seconds(seconds));
    };
    std::promise<void> late;
    EXPECT_FALSE(ask([answer = late.get_future().share()] { answer.wait(); }, 1));
    EXPECT_FALSE(ask([] {}, 1)) << "nobody waits for it anew";
    EXPECT_TRUE(ask([] {}, 60));
    EXPECT_TRUE(ask([] {}, 1)) << "one answer is still due";
    late.set_value();
}
