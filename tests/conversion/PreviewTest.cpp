#include "conversion/items/SourceAdder.h"
#include "conversion/pictures/PreviewFrames.h"
#include "conversion/pictures/PreviewGenerator.h"
#include "import/FramePictures.h"
#include "import/SourceOpening.h"
#include "platform/base/MainLoop.h"
#include "support/FaultyDisk.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

#include <set>

namespace {

struct Listener : LListener {
    std::set<void*> items;
    void HandleMessage(int32_t message, void* item) override {
        if (message == KavelAssetPreviewGenerator::kPreviewMade) items.insert(item);
    }
};

/// Black up to that second, then of that color; one key frame.
std::string MakeLateClip(const std::string& path, double black, const std::string& color, double seconds) {
    RunFFmpeg("-f lavfi -i color=black:s=64x48:r=25:d=" + std::to_string(seconds) + " -vf " +
              Quoted("drawbox=c=" + color + ":t=fill:enable='gte(t," + std::to_string(black) + ")'") +
              " -c:v libx264 -x264-params keyint=infinite:scenecut=0 " + path);
    return path;
}

double FindPosterTime(const std::string& path, double seconds) {
    std::unique_ptr<Movie> movie;
    EXPECT_EQ(OpenMovieFromSource(TFSSpec(path), movie), noErr);
    auto time = int64_t(seconds * 90'000);
    EXPECT_TRUE(CopyMoviePosterImage(*movie, time, 64, 48));
    return double(time) / 90'000;
}

}  // namespace

TEST(Preview, PicturesArriveLaterAndItemsMayGoMeanwhile) {
    const ScratchFolder folder;
    std::vector<TFSSpec> files;
    for (const char* name : {"a.mp4", "a.mkv", "a.ts", "gone.mp4"})
        files.emplace_back(MakeClip(folder / name, "-c:v libx264 -an", 1));
    SourceAdder::Rows rows;
    ASSERT_EQ(SourceAdder().AddFiles(files, rows), noErr);
    Listener listener;
    KavelAssetPreviewGenerator& generator = KavelAssetPreviewGenerator::GetInstance();
    generator.AddListener(&listener);
    for (const auto& row : rows) EXPECT_FALSE(row->GetAsset(0)->GetPreviewImage(false));
    generator.Tick();  // the last one's is under way
    rows.pop_back();
    while (listener.items.size() < rows.size()) platform::RunMainLoopSlice(0.01);
    for (const auto& row : rows) {
        EXPECT_TRUE(listener.items.contains(row->GetAsset(0)));
        EXPECT_EQ(row->GetAsset(0)->GetPreviewImage(false).image.GetWidth(), 320);
    }
    LXThread::WaitForAll();
}

/// As all films from DV tapes.
TEST(Preview, PicturesHaveTheShapeThatOnlyTheirCodecTells) {
    const ScratchFolder folder;
    const TFSSpec film(
        MakeClip(folder / "tape.avi", "-c:v dvvideo -pix_fmt yuv420p -aspect 16:9 -an", 0.2, "720x576"));
    SourceAdder::Rows rows;
    ASSERT_EQ(SourceAdder().AddFiles({film}, rows), noErr);
    Listener listener;
    KavelAssetPreviewGenerator::GetInstance().AddListener(&listener);
    KavelAsset& item = *rows[0]->GetAsset(0);
    item.GetPreviewImage(true);
    while (listener.items.empty()) platform::RunMainLoopSlice(0.01);
    const platform::Image picture = item.GetPreviewImage(false).image;
    EXPECT_EQ(picture.GetWidth() * 9, picture.GetHeight() * 16);
    LXThread::WaitForAll();
}

TEST(Preview, TheMainLoopGoesOnWhileADiskStandsStill) {
    const ScratchFolder folder;
    std::vector<TFSSpec> files;
    for (const char* name : {"a.mp4", "a.mkv", "a.ts", "gone.ts"})
        files.emplace_back(MakeClip(folder / name, "-c:v libx264 -an", 1));
    Listener listener;
    KavelAssetPreviewGenerator::GetInstance().AddListener(&listener);
    SourceAdder::Rows rows;
    std::optional<StalledDisk> disk(folder.GetPath());
    platform::Timer timer([&] {
        if (disk && disk->CountReaders() > 0) disk.reset();
    });
    timer.Start(0.01, true);
    ASSERT_EQ(SourceAdder().AddFiles(files, rows), noErr);
    timer.Stop();

    disk.emplace(folder.GetPath());
    for (const auto& row : rows) {
        EXPECT_FALSE(row->GetAsset(0)->GetPreviewImage(true));
        EXPECT_EQ(row->GetAsset(0)->GetPreviewTime(), 0);
    }
    while (disk->CountReaders() < int(rows.size())) platform::RunMainLoopSlice(0.01);
    rows.pop_back();
    disk.reset();
    while (listener.items.size() < rows.size()) platform::RunMainLoopSlice(0.01);
    for (const auto& row : rows) EXPECT_TRUE(row->GetAsset(0)->GetPreviewImage(false));
    LXThread::WaitForAll();
}

TEST(Preview, BadPlacesOnADiscCostNoPicture) {
    const ScratchFolder folder;
    std::vector<TFSSpec> files;
    for (const char* name : {"a.mp4", "a.mkv", "a.ts"})
        files.emplace_back(MakeClip(folder / name, "-c:v libx264 -g 5 -b:v 4M -an", 1));
    for (const TFSSpec& file : files) {
        SCOPED_TRACE(file.GetPOSIXPath());
        SourceAdder::Rows rows;
        ASSERT_EQ(SourceAdder().AddFiles({file}, rows), noErr);
        SetBadPlace(int64_t(std::filesystem::file_size(file.GetPOSIXPath()) / 2));
        KavelAsset& item = *rows[0]->GetAsset(0);
        Listener listener;
        KavelAssetPreviewGenerator::GetInstance().AddListener(&listener);
        item.GetPreviewImage(true);
        while (listener.items.empty()) platform::RunMainLoopSlice(0.01);
        EXPECT_TRUE(item.GetPreviewImage(false));
        SetBadPlace(-1);
    }
    LXThread::WaitForAll();
}

TEST(Preview, ThePosterIsTheFirstFrameWithABrightColor) {
    const ScratchFolder folder;
    MakeLateClip(folder / "red.mp4", 3.2, "red", 9);
    EXPECT_NEAR(FindPosterTime(folder / "red.mp4", 2), 3.5, 0.01);
    EXPECT_NEAR(FindPosterTime(folder / "red.mp4", 6.1), 6.1, 0.01);
}

TEST(Preview, TheWayFromTheKeyFrameHasABound) {
    const ScratchFolder folder;
    RunFFmpeg("-f lavfi -i color=white:s=16x16:r=100:d=100 -c:v libx264 -preset ultrafast -g 99999 " +
              (folder / "long.mp4"));
    EXPECT_LT(FindPosterTime(folder / "long.mp4", 99), 90);
}

TEST(Preview, AStreamWithHeadersAtItsStartAloneGivesItsFirstPicture) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "a.ts", "-an -c:v libx264 -g 10", 4);
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    constexpr uint8_t kParameters[] = {0, 0, 1, 0x67}, kFiller = 0x0C;
    for (auto at = bytes.begin() + 2000; at != bytes.end();) {
        at = std::ranges::search(at, bytes.end(), std::begin(kParameters), std::end(kParameters)).begin();
        if (at != bytes.end()) at[3] = kFiller;
    }
    WriteWholeFile(path, bytes);
    const PreviewFrame frame =
        MakeMPEGPreviewFrame(TFSSpec(path), AnalyzeMPEGStreams(TFSSpec(path), 0).info, {}, 3);
    EXPECT_TRUE(frame.picture);
    EXPECT_EQ(frame.time, 0);
}

TEST(Preview, MPEGSourcesGiveABrightPictureNearTheTime) {
    // Black for two seconds, then red.
    const struct {
        const char* coding;
        double seconds, earliest, latest;
        bool isBright;
    } kCases[] = {
        {"-c:v mpeg2video -bf 2 -g 12 -f vob", 3.3, 3.28, 3.4, true},
        {"-c:v mpeg2video -bf 2 -g 12 -flags +ildct -f mpegts", 1.7, 2, 2.1, true},
        {"-c:v mpeg4 -bf 2 -g 12 -f mpegts", 99, 5.48, 5.6, true},
        {"-c:v libx264 -x264-params keyint=15:b-adapt=0:scenecut=0 -f mpegts", 2.7, 2.68, 2.8, true},
        {"-c:v libx264 -x264-params keyint=100:scenecut=0 -f mpegts", 3, 4, 4, true},
        {"-c:v libx264 -x264-params keyint=infinite:scenecut=0 -f mpegts", 3, 0, 0, false},
    };
    const ScratchFolder folder;
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.coding);
        const std::string path = folder / ("clip" + std::to_string(&test - kCases));
        RunFFmpeg("-f lavfi -i color=black:s=128x96:r=25:d=6 -vf " +
                  Quoted("drawbox=c=0xFF8080:t=fill:enable='gte(t,2)',setdar=16/9") + " " + test.coding +
                  " " + path);
        const TFSSpec source(path);
        const PreviewFrame frame =
            MakeMPEGPreviewFrame(source, AnalyzeMPEGStreams(source, 0).info, {}, test.seconds);
        ASSERT_TRUE(frame.picture);
        EXPECT_GE(double(frame.time) / 90'000, test.earliest);
        EXPECT_LE(double(frame.time) / 90'000, test.latest);
        EXPECT_EQ(frame.picture.image.GetWidth(), 171);
        const uint8_t* pixel = frame.picture.image.GetRow(50);  // blue, green, red
        EXPECT_NEAR(pixel[2], test.isBright ? 255 : 0, 4);
        EXPECT_NEAR(pixel[0], test.isBright ? 128 : 0, 4);
    }
}
