// Files inside of disc images.
#include "platform/base/Files.h"
#include "platform/base/ReadCancellation.h"
#include "support/Tools.h"

#include <algorithm>
#include <ctime>

namespace {

using Names = std::vector<std::string>;

std::vector<uint8_t> Read(const std::string& path) {
    std::vector<uint8_t> bytes;
    EXPECT_EQ(platform::ReadWholeFile(path, bytes, 1 << 30), 0) << path;
    return bytes;
}

Names List(const std::string& path) {
    Names names;
    EXPECT_EQ(platform::ListFolder(path, names), 0) << path;
    return names;
}

}  // namespace

TEST(DiscImage, IsAFolderForThoseWhoLookInside) {
    const ScratchFolder folder;
    const std::string image = folder / "disc.iso";
    RunCommand("cd " + Quoted(folder.GetPath()) +
               R"sh( && mkdir -p disc/A/DEEP && cd disc && seq 9999 >A/DEEP/ONE.TXT
        seq 99 >A/TWO.TXT && for i in $(seq 100); do echo $i >A/$i.TXT; done && genisoimage -quiet -o ../disc.iso .)sh");
    EXPECT_EQ(List(image), Names{"A"});
    EXPECT_EQ(List(image + "/A").size(), 102u);  // their records take several sectors
    EXPECT_EQ(List(image + "/A/DEEP"), Names{"ONE.TXT"});
    const std::vector<uint8_t> one = Read(folder / "disc/A/DEEP/ONE.TXT");
    EXPECT_EQ(Read(image + "/A/DEEP/ONE.TXT"), one);
    EXPECT_EQ(Read(image + "/A/TWO.TXT"), Read(folder / "disc/A/TWO.TXT"));

    platform::FileInfo info, other;
    ASSERT_EQ(platform::GetFileInfo(image, info), 0);
    EXPECT_EQ(info.kind, platform::FileInfo::kFolder);
    ASSERT_EQ(platform::GetFileInfo(image + "/A/DEEP/ONE.TXT", info), 0);
    EXPECT_EQ(info.kind, platform::FileInfo::kFile);
    EXPECT_EQ(info.size, int64_t(one.size()));
    ASSERT_EQ(platform::GetFileInfo(image + "/A/TWO.TXT", other), 0);
    EXPECT_FALSE(info.IsSameItem(other));
    Names names;
    EXPECT_EQ(platform::ListFolder(image + "/A/TWO.TXT", names), ENOTDIR);
    EXPECT_EQ(platform::GetFileInfo(image + "/B", info), ENOTDIR);
    platform::InputFile file;
    EXPECT_EQ(file.Open(image + "/A"), EISDIR);
    ASSERT_EQ(file.Open(image + "/A/DEEP/ONE.TXT"), 0);
    uint8_t end[8];
    size_t read = 0;
    EXPECT_EQ(file.ReadAt(end, sizeof end, int64_t(one.size()) - 3, read), 0);
    EXPECT_EQ(read, 3u);  // and nothing of what follows in the image

    // A copy that broke off has the beginning of what lies at its end.
    std::vector<uint8_t> bytes = Read(image);
    const auto place = std::ranges::search(bytes, one).begin() - bytes.begin();
    WriteWholeFile(folder / "cut.iso", {bytes.begin(), bytes.begin() + place + 99});
    EXPECT_EQ(Read(folder / "cut.iso/A/DEEP/ONE.TXT"), std::vector(one.begin(), one.begin() + 99));

    // A folder that holds itself ends, too: "A" becomes the root.
    constexpr size_t kRoot = 16 * 2048 + 156;
    const size_t root = size_t(bytes[kRoot + 2] | bytes[kRoot + 3] << 8) * 2048, first = root + 2 * 34;
    ASSERT_EQ(bytes[first + 33], 'A');
    std::copy_n(&bytes[kRoot + 2], 16, &bytes[first + 2]);
    WriteWholeFile(folder / "loop.iso", bytes);
    EXPECT_EQ(List(folder / "loop.iso"), Names{"A"});
    EXPECT_EQ(List(folder / "loop.iso/A"), Names{});

    WriteWholeFile(folder / "no.iso", one);
    ASSERT_EQ(platform::GetFileInfo(folder / "no.iso", info), 0);
    EXPECT_EQ(info.kind, platform::FileInfo::kFile);
}

TEST(DiscImage, SomebodyWhoWasCancelledSpoilsItForNobody) {
    const ScratchFolder folder;
    const std::string image = folder / "disc.iso";
    RunCommand("cd " + Quoted(folder.GetPath()) +
               " && mkdir -p disc/A && genisoimage -quiet -o disc.iso disc");
    Names names;
    {
        const std::atomic<bool> isCancelled = true;
        const platform::ReadCancellation cancellation(isCancelled);
        platform::ListFolder(image, names);
    }
    EXPECT_EQ(List(image), Names{"A"});
}

TEST(DiscImage, FoldersThatLieOverEachOtherEnd) {
    constexpr size_t kSector = 2048, kVolume = 16 * kSector, kRoot = 17 * kSector, kFolders = 5000;
    std::vector<uint8_t> bytes(kRoot + 2 * kFolders * kSector);
    /// A folder with a long name that reaches to the image's end.
    const auto put = [&](size_t at, size_t sector, uint8_t nameLength) {
        bytes[at] = uint8_t(33 + nameLength);
        for (const size_t i : {0, 1}) bytes[at + 2 + i] = uint8_t(sector >> 8 * i);
        bytes[at + 13] = 0xFF;  // its length
        bytes[at + 25] = 2;
        bytes[at + 32] = nameLength;
        std::fill_n(&bytes[at + 33], nameLength, uint8_t('A'));
    };
    std::ranges::copy(std::string_view("\1CD001"), &bytes[kVolume]);
    put(kVolume + 156, 17, 1);
    for (size_t i = 0; i < kFolders; ++i) put(kRoot + i * kSector, 18 + i, uint8_t(200 + i % 20));
    const ScratchFolder folder;
    WriteWholeFile(folder / "disc.iso", bytes);
    const std::clock_t start = std::clock();
    EXPECT_EQ(List(folder / "disc.iso").size(), 20u);
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC) << "of the processor's time";
}
