#include "support/PlayerRig.h"
#include "support/SoundServer.h"

namespace av {
namespace {

/// Plays from the first picture to the last of the two, and compares every whole second's picture with its
/// beep.
std::string Measure(SoundServer& server, PlayerRig& player, int first, int last) {
    const int64_t start = AVMicroseconds();
    player.screen->Clear();
    player->SetPaused(false);
    EXPECT_TRUE(RunUntil([&] { return player.screen->GetLast() > last + 2 || player->IsPaused(); }));
    player->SetPaused(true);
    std::vector<int64_t> beeps = server.WaitFor(0.1).FindOnsets(0.05f);
    std::erase_if(beeps, [&](int64_t time) { return time < start; });

    std::string distances;
    bool isGood = true;
    const std::vector<RecordingScreen::Picture> pictures = player.screen->GetPictures();
    for (int number = first; number <= last; number += 25) {
        const auto flash = std::ranges::find(pictures, number, &RecordingScreen::Picture::number);
        if (flash == pictures.end() || beeps.empty()) return "no flash or beep at " + std::to_string(number);
        const auto distance = [&](int64_t beep) { return std::abs(beep - flash->shownAt); };
        const int64_t nearest = *std::ranges::min_element(beeps, {}, distance);
        isGood &= distance(nearest) <= 40'000;
        distances += " " + std::to_string((nearest - flash->shownAt) / 1000) + " ms";
    }
    std::cout << "beep behind flash:" << distances << "\n";
    return isGood ? "" : distances;
}

TEST(LipSync, HoldsAtTheStartAfterSeeksAfterAStallAndAtOtherRates) {
    const ScratchFolder folder;
    SoundServer server;
    const IndexedClip ts(MakeNumberedClip(folder / "a.ts",
                                          "-c:v libx264 -preset veryfast -g 20 -pix_fmt yuv420p -c:a aac", 8,
                                          "25", "320x240"));
    const IndexedClip ps(
        MakeNumberedClip(folder / "a.vob", "-c:v mpeg2video -bf 2 -c:a ac3 -f dvd", 8, "25", "320x240"));
    const struct {
        const IndexedClip& clip;
        double rate;
        int from, first, last;
    } cases[] = {{ts, 1, 0, 25, 25},
                 {ts, 1, 97, 100, 125},
                 {ps, 1, 46, 50, 50},
                 {ts, 0.5, 71, 75, 75},
                 {ps, 2, 17, 25, 75}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.clip.path + " from " + std::to_string(test.from));
        ExpectOneGoodAttempt([&] {
            PlayerRig player(test.clip);
            player->SetRate(test.rate);
            player.Seek(test.from * 3600);
            return Measure(server, player, test.first, test.last);
        });
    }

    ExpectOneGoodAttempt([&] {
        PlayerRig player(ts);
        player.Seek(0);
        player.file->isStalled = true;
        player->SetPaused(false);
        // The clock stops when the audio runs out.
        int64_t clock = 0;
        EXPECT_TRUE(RunUntil([&] {
            platform::RunMainLoopSlice(0.4);
            const int64_t before = std::exchange(clock, player->GetClockTime());
            return before == clock && player.screen->GetLast() > 0;
        }));
        const int next = (player.screen->GetLast() + 35) / 25 * 25;
        EXPECT_LT(next, 175);
        player.file->isStalled = false;
        return Measure(server, player, next, next);
    });
}

TEST(LipSync, HoldsWhateverIsDoneWhileTheDeviceWakes) {
    const ScratchFolder folder;
    SoundServer server;
    const IndexedClip clip(
        MakeNumberedClip(folder / "a.vob", "-c:v mpeg2video -bf 2 -c:a ac3 -f dvd", 8, "25", "320x240"));
    const struct {
        const char* name;
        int shown;
        std::function<void(PlayerRig&)> act;
    } cases[] = {{"nothing", 21, [](PlayerRig&) {}},
                 {"another speed", 21, [](PlayerRig& player) { player->SetRate(2); }},
                 {"a pause", 21,
                  [](PlayerRig& player) {
                      player->SetPaused(true);
                      platform::RunMainLoopSlice(0.3);
                      player->SetPaused(false);
                  }},
                 {"a seek", 60, [](PlayerRig& player) { player.Seek(60 * 3600); }}};
    for (const auto& [name, shown, act] : cases) {
        SCOPED_TRACE(name);
        ExpectOneGoodAttempt([&]() -> std::string {
            server.SetAsleep(true);
            PlayerRig player(clip);
            player.Seek(21 * 3600);
            player->SetPaused(false);
            platform::RunMainLoopSlice(0.3);
            REQUIRE_BETWEEN(player.screen->GetLast(), 21, 21);
            act(player);
            platform::RunMainLoopSlice(0.5);
            REQUIRE_BETWEEN(player.screen->GetLast(), shown, shown);
            server.SetAsleep(false);
            const int next = shown / 25 * 25 + 25;
            return Measure(server, player, next, next + 25);
        });
    }
}

TEST(LipSync, HoldsBehindAGapInTheAudioWhosePicturesAreShown) {
    const ScratchFolder folder;
    SoundServer server;
    const IndexedClip clip(MakeNumberedClip(
        folder / "a.ts",
        "-c:v mpeg2video -c:a mp2 -pes_payload_size 0 -af \"aselect='not(between(t,0.5,1.7))'\"", 3, "25",
        "320x240"));
    ExpectOneGoodAttempt([&] {
        PlayerRig player(clip);
        player.Seek(0);
        const std::string distances = Measure(server, player, 50, 50);
        const std::vector<int> numbers = player.screen->GetNumbers();
        return std::ranges::includes(numbers, Count(1, 50)) ? distances : testing::PrintToString(numbers);
    });
}

}  // namespace
}  // namespace av
