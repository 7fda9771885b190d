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
               "9 >sorted");
    const std::vector<uint8_t> bytes = ReadWholeFile(folder / "right");
    for (const char* name : {"right", "wrong", "sorted"}) {
        CFragmentedFile file{TFSSpec(folder / name)};
        file.OpenDataFork();
        std::vector<uint8_t> read(bytes.size());
        EXPECT_EQ(file.ReadAtMost(read.data(), read.size(), 0), bytes.size());
        EXPECT_TRUE(read == bytes) << name;
        EXPECT_TRUE(file.GetResumptions().empty());
    }
}

namespace {

/// The bodies of all atoms of this type, which have the same size.
std::vector<std::span<uint8_t>> FindBodies(std::vector<uint8_t>& film, std::string_view type) {
    std::vector<std::span<uint8_t>> bodies;
    for (auto at = film.begin(); (at = std::search(at, film.end(), type.begin(), type.end())) != film.end();
         ++at) {
        const size_t size = size_t(at[-3]) << 16 | size_t(at[-2]) << 8 | at[-1];
        bodies.push_back(std::span(film).subspan(size_t(at - film.begin()) + 4, size - 8));
    }
    return bodies;
}

}  // namespace

TEST(FragmentedFile, DamagedNumbersAreRestored) {
    const ScratchFolder folder;
    const std::string film = folder / "a.mp4";
    RunFFmpeg(
        "-f lavfi -i testsrc2=s=48x32:d=5 -f lavfi -i sine=d=5 -c:v libx264 -g 25 -c:a aac "
        "-movflags frag_keyframe+empty_moov+default_base_moof " +
        film);
    const std::vector<uint8_t> whole = ReadWholeFile(film);
    const auto expectWhole = [&](const std::vector<uint8_t>& damaged, const std::string& what) {
        WriteWholeFile(film, damaged);
        CFragmentedFile file{TFSSpec(film)};
        file.OpenDataFork();
        std::vector<uint8_t> read(whole.size());
        EXPECT_EQ(file.ReadAtMost(read.data(), read.size(), 0), whole.size());
        EXPECT_TRUE(read == whole) << what;
        EXPECT_TRUE(file.GetResumptions().empty() && !file.BreaksOff()) << what;
    };
    std::vector<uint8_t> damaged = whole;
    const size_t count = FindBodies(damaged, "tfdt").size();
    ASSERT_GE(count, 8u);
    for (const size_t inARow : {1, 4}) {  // of both tracks
        for (size_t i = 0; i + inARow <= count; ++i) {
            for (const uint8_t value : {0x00, 0x5A, 0xA5}) {
                damaged = whole;
                const std::vector<std::span<uint8_t>> times = FindBodies(damaged, "tfdt");
                for (size_t k = i; k < i + inARow; ++k) std::ranges::fill(times[k].subspan(4), value);
                expectWhole(damaged, std::to_string(inARow) + " times from " + std::to_string(i) + " of " +
                                         std::to_string(value));
            }
        }
    }
    damaged = whole;
    std::ranges::fill(FindBodies(damaged, "mvhd")[0].subspan(36, 36), 0xFF);
    std::ranges::fill(FindBodies(damaged, "tkhd")[0].subspan(40, 36), 0x00);
    expectWhole(damaged, "matrices");
}

TEST(FragmentedFile, ADamagedHeaderCostsOnlyItsFragment) {
    const ScratchFolder folder;
    const std::string film = folder / "a.mp4";
    RunFFmpeg(
        "-f lavfi -i testsrc2=s=48x32:d=5 -f lavfi -i sine=d=5 -c:v libx264 -g 25 -c:a aac "
        "-movflags frag_keyframe+empty_moov " +
        film);
    const std::vector<uint8_t> whole = ReadWholeFile(film);
    struct Damage {
        std::string_view atom;
        int place;  // in its body; what stands before it is its type
        uint32_t value;
        std::string_view what;
    };
    for (const Damage& damage :
         {Damage{"traf", -4, 0xA73C91E5, "type"}, Damage{"tfhd", -8, 0, "size"},
          Damage{"tfhd", 0, 0xA73C91E5, "flags"}, Damage{"tfhd", 4, 77, "track"},
          Damage{"tfhd", 16, 0, "usual duration"}, Damage{"tfdt", -8, 0, "size of the time"},
          Damage{"trun", 4, 0xA73C91E5, "count"}, Damage{"trun", 8, 0x73C91E50, "place of the data"},
          Damage{"trun", 16, 0, "a sample's size"}, Damage{"trun", 20, 0xA73C91E5, "a picture's delay"}}) {
        std::vector<uint8_t> bytes = whole;
        uint8_t* const body = FindBodies(bytes, damage.atom)[4].data();  // the third fragment's pictures
        for (int i = 0; i < 4; ++i) body[damage.place + i] = uint8_t(damage.value >> (24 - 8 * i));
        WriteWholeFile(film, bytes);
        CFragmentedFile file{TFSSpec(film)};
        file.OpenDataFork();
        EXPECT_FALSE(file.GetResumptions().empty()) << damage.what;
        EXPECT_FALSE(file.BreaksOff()) << damage.what;
        file.ReadAtMost(bytes.data(), bytes.size(), 0);
        WriteWholeFile(film, bytes);
        EXPECT_EQ(std::stoi(RunCommand("ffprobe -v error -select_streams v -count_packets -of csv=p=0 "
                                       "-show_entries stream=nb_read_packets " +
                                       film)),
                  100)
            << damage.what;
    }
}

TEST(FragmentedFile, ClocksThatBeginAnewAreContinued) {
    const ScratchFolder folder;
    const auto record = [&](int seconds, int start, int firstNumber) {
        const std::string film = folder / "a.mp4";
        RunFFmpeg("-f lavfi -i testsrc2=s=48x32:d=" + std::to_string(seconds) +
                  " -c:v libx264 -g 25 -output_ts_offset " + std::to_string(start) + " -fragment_index " +
                  std::to_string(firstNumber) +
                  " -movflags frag_keyframe+delay_moov+frag_discont+skip_trailer+default_base_moof " + film);
        return ReadWholeFile(film);
    };
    for (const auto& [seconds, start] : {std::pair(1, 0), std::pair(1, 50000), std::pair(3, 50000)}) {
        std::vector<uint8_t> film = record(seconds, start, 1);
        const std::vector<uint8_t> next = record(3, 0, 1 + seconds);
        constexpr std::string_view kFragment = "moof";
        film.insert(film.end(), std::search(next.begin(), next.end(), kFragment.begin(), kFragment.end()) - 4,
                    next.end());
        WriteWholeFile(folder / "b.mp4", film);
        CFragmentedFile file{TFSSpec(folder / "b.mp4")};
        file.OpenDataFork();
        std::vector<uint8_t> read(film.size());
        EXPECT_EQ(file.ReadAtMost(read.data(), read.size(), 0), film.size());
        EXPECT_TRUE(file.GetResumptions().empty() && !file.BreaksOff() && file.HoldsOneStream());
        std::vector<int64_t> steps;
        int64_t last = INT64_MIN;
        for (const std::span<uint8_t> body : FindBodies(read, "tfdt")) {
            const auto time = int64_t(GetBE64(&body[4]));
            if (last != INT64_MIN) steps.push_back(time - last);
            last = time;
        }
        EXPECT_EQ(steps, std::vector<int64_t>(size_t(seconds) + 2, 12800)) << seconds << " from " << start;
    }
}
