#include "media/mp4/FragmentedFile.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>

TEST(FragmentedFile, FragmentsMayClaimAnyTime) {
    const ScratchFolder folder;
    const std::string film = folder / "a.ismv";
    RunFFmpeg("-f lavfi -i testsrc2=s=48x32:d=1 -f lavfi -i sine=d=1 -c:v libx264 -c:a aac " + film);
    std::vector<uint8_t> bytes = ReadWholeFile(film);
    constexpr uint8_t kTime[] = {0x6D, 0x1D, 0x9B, 0x05, 0x42, 0xD5, 0x44, 0xE6};
    int fragments = 0;
    for (auto at = bytes.begin();
         (at = std::search(at, bytes.end(), std::begin(kTime), std::end(kTime))) != bytes.end();
         ++fragments) {
        at += 20;
        *at = 0x7F;
        std::fill_n(at + 1, 7, 0xFF);
    }
    ASSERT_GE(fragments, 2);
    constexpr std::string_view kIndex = "mfra", kFree = "free";  // it would tell better
    const auto index = std::search(bytes.begin(), bytes.end(), kIndex.begin(), kIndex.end());
    ASSERT_NE(index, bytes.end());
    std::ranges::copy(kFree, index);
    WriteWholeFile(film, bytes);
    CFragmentedFile file{TFSSpec(film)};
    file.OpenDataFork();
    EXPECT_FALSE(file.BreaksOff());
    std::vector<uint8_t> read(bytes.size());
    EXPECT_EQ(file.ReadAtMost(read.data(), read.size(), 0), bytes.size());
}

TEST(FragmentedFile, PiecesOfAStreamAreReadInTheirOrder) {
    const ScratchFolder folder;
    const std::string in = "cd " + folder.GetPath().string() + " && ";
    RunCommand(in +
               "ffmpeg -v error -f lavfi -i testsrc2=s=48x32:d=5 -f lavfi -i sine=d=5 -c:v libx264 -g 25 "
               "-c:a aac -hls_time 1 -start_number 8 -hls_segment_type fmp4 -hls_segment_filename %d a.m3u8");
    RunCommand(in +
               "cat init.mp4 8 9 10 11 12 >right; cat init.mp4 10 11 12 8 9 >wrong; cat init.mp4 8 10 11 12 "
               "9 >sorted; "
               "cat init.mp4 8 9 10 8 9 >again");
    for (const auto& [name, expected] : {std::pair("right", "right"), std::pair("wrong", "right"),
                                         std::pair("sorted", "right"), std::pair("again", "again")}) {
        const std::vector<uint8_t> bytes = ReadWholeFile(folder / expected);
        CFragmentedFile file{TFSSpec(folder / name)};
        file.OpenDataFork();
        std::vector<uint8_t> read(bytes.size());
        EXPECT_EQ(file.ReadAtMost(read.data(), read.size(), 0), bytes.size());
        EXPECT_TRUE(read == bytes) << name;
        EXPECT_TRUE(file.GetResumptions().empty());
    }
}
