// KAVEL_ENDURANCE_SECONDS makes the random run longer.
#include "support/PlayerRig.h"
#include "support/SoundServer.h"

#include <malloc.h>

#include <random>

namespace av {
namespace {

constexpr int64_t kPictureTime = 3600;
constexpr int kFrames = 150;

std::vector<IndexedClip> MakeClips(const ScratchFolder& folder) {
    const auto make = [&](const char* name, const std::string& coding) {
        const std::string audio = " -map 0 -map 1 -map 1 -c:a:0 mp2 -c:a:1 ac3";
        return IndexedClip(MakeNumberedClip(folder / name, coding + audio, kFrames / 25, "25", "160x120"));
    };
    return {make("a.ts", "-c:v mpeg2video -g 12 -bf 2"),
            make("b.ts", "-c:v libx264 -preset veryfast -g 20 -pix_fmt yuv420p"),
            make("a.vob", "-c:v mpeg2video -g 15 -bf 2 -flags +ildct+ilme -vf setfield=tff -f dvd")};
}

TEST(Endurance, RandomCommandsLeaveNoStalePictureAndNeverHang) {
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    const std::vector<IndexedClip> clips = MakeClips(folder);
    const char* seconds = getenv("KAVEL_ENDURANCE_SECONDS");
    const auto seed = unsigned(testing::UnitTest::GetInstance()->random_seed());
    std::mt19937 random(seed);
    const int64_t end = AVMicroseconds() + int64_t(seconds ? std::atoi(seconds) : 8) * 1'000'000;

    int commands = 0;
    while (AVMicroseconds() < end && !HasFailure()) {
        const IndexedClip& clip = clips[random() % clips.size()];
        PlayerRig player(clip);
        std::string history = clip.path + " seed " + std::to_string(seed) + ":";
        for (size_t count = random() % 60; count > 0 && !HasFailure(); --count, ++commands) {
            const int number = int(random() % kFrames);
            const size_t command = random() % 10;
            history += " " + std::to_string(command) + "/" + std::to_string(number);
            switch (command) {
                case 0:
                case 1:
                    player->SetPaused(false);
                    break;
                case 2:
                    player->SetPaused(true);
                    break;
                case 3:
                    player->SetTime({number * kPictureTime, number % 4});
                    break;
                case 4:
                    player->StepFrame(1);
                    break;
                case 5:
                    player->SetRate(std::array{-2., -1., 0.5, 1., 2., 8.}[size_t(number) % 6]);
                    break;
                case 6:
                    player->GetPIDInterface().SetStream(
                        kSlotAudio, PlayerRig::EntryOf(clip.info.audio[size_t(number) % 2]));
                    player->GetPIDInterface().ApplyStreams(false);
                    break;
                case 7:
                    number % 4 ? player->SetMuted(number % 2) : player->RefreshAudioDevice();
                    break;
                default:
                    player->SetPaused(true);
                    if (player->GetRate() < 0) player->SetRate(1);
                    EXPECT_EQ(player.Seek(number * kPictureTime), number) << history;
                    platform::RunMainLoopSlice(0.005);
                    EXPECT_EQ(player.screen->GetLast(), number) << history;
            }
            player->GetStatus();
            player->GetCurrentTime();
            platform::RunMainLoopSlice(random() % 4 == 0 ? double(random() % 200) / 1000 : 0);
        }
        // Every picture carried its own time, the last one also that of the audio behind it.
        for (const RecordingScreen::Picture& picture : player.screen->GetPictures()) {
            ASSERT_EQ(std::min<int64_t>(picture.cts / kPictureTime, kFrames - 1), picture.number) << history;
        }
    }
    std::cout << commands << " commands\n";
}

TEST(Endurance, AHundredPlayersLeaveNothingBehind) {
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    const std::vector<IndexedClip> clips = MakeClips(folder);
    const auto open = [&](int times) {
        for (int i = 0; i < times; ++i) {
            PlayerRig player(clips[size_t(i) % clips.size()]);
            if (i % 4 != 3) player.Seek(i % kFrames * kPictureTime);
            player->SetPaused(i % 2);
            platform::RunMainLoopSlice(0.001);
            if (i % 3 == 0) player.CloseInBackground();
        }
        EXPECT_TRUE(LXThread::WaitForAll(GetCurrentLXTime() + std::chrono::nanoseconds(kPatience).count()));
    };
    const auto count = [] {
        std::array<ptrdiff_t, 3> counts{};  // threads, descriptors, child processes
        for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
            std::ifstream children(task.path() / "children");
            ++counts[0];
            counts[2] += std::distance(std::istream_iterator<int>(children), {});
        }
        counts[1] = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
        return counts;
    };
    open(6);  // the decoders' helper is started once and serves all players
    platform::RunMainLoopSlice(0.3);
    const auto before = count();
    const size_t memory = mallinfo2().uordblks;
    open(100);
    EXPECT_TRUE(RunUntil([&] { return std::ranges::equal(count(), before, std::less_equal()); }))
        << testing::PrintToString(before) << " before, now " << testing::PrintToString(count());
    EXPECT_LT(mallinfo2().uordblks, memory + 100 * 1024);
}

}  // namespace
}  // namespace av
