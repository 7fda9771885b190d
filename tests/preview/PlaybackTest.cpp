// Both players in a real window, with GL and a real sound server.
#include "support/SoundServer.h"
#include "support/WatchedPlayer.h"

#include <future>

namespace {

TEST(Playback, WhatIsSeenIsInStepWithWhatIsHeard) {
    TestDesktop desktop;
    for (const auto& [name, coding] :
         {std::pair("a.mp4", "-c:v libx264 -c:a aac"), {"a.ts", "-c:v mpeg2video -bf 2 -b:v 2M -c:a mp2"}}) {
        SCOPED_TRACE(name);
        const std::string film = MakeBusyNumberedClip(desktop / name, coding, 5, "25", 320, 192);
        for (const bool wakesLate : {false, true}) {
            ExpectOneGoodAttempt([&]() -> std::string {
                SoundServer speakers;
                WatchedPlayer player(desktop, film, "320 192");
                player.Send("pause\nseek 1.2");
                EXPECT_TRUE(Eventually([&] { return player.screen->Get() == 30; }));
                if (wakesLate) speakers.SetAsleep(true);
                player.Send("play");
                std::future<void> waking;
                if (wakesLate) {
                    usleep(1'000'000);
                    REQUIRE_BETWEEN(player.screen->Get(), 30, 30);
                    waking = std::async(std::launch::async, [&] { speakers.SetAsleep(false); });
                }
                const auto seen = player.screen->WatchUntil(80);
                const std::vector<int64_t> beeps = speakers.WaitFor(0.1).FindOnsets(0.1f);
                REQUIRE_BETWEEN(seen.size(), 51, 51);
                REQUIRE_BETWEEN(beeps.size(), 2, 1000);
                REQUIRE_BETWEEN(seen[50 - 30].time - beeps[beeps.size() - 2], -40'000, 40'000);
                REQUIRE_BETWEEN(seen[75 - 30].time - beeps.back(), -40'000, 40'000);
                return {};
            });
        }
    }
}

TEST(Playback, AHangingSoundServerStopsNeitherFilmNorProgram) {
    TestDesktop desktop;
    SoundServer speakers;
    for (const auto& [name, coding] :
         {std::pair("a.mp4", "-c:v libx264 -c:a aac"), {"a.ts", "-c:v mpeg2video -bf 2 -b:v 2M -c:a mp2"}}) {
        SCOPED_TRACE(name);
        ExpectOneGoodAttempt([&]() -> std::string {
            std::optional<WatchedPlayer> player;
            player.emplace(desktop, MakeBusyNumberedClip(desktop / name, coding, 7, "25", 320, 192),
                           "320 192");
            player->Send("play");
            player->screen->WatchUntil(25);
            speakers.SetHanging(true);
            const auto seen = player->screen->WatchUntil(150);
            const int64_t start = platform::GetAudioHostTime();
            player.reset();
            const int64_t end = platform::GetAudioHostTime();
            speakers.SetHanging(false);
            REQUIRE_BETWEEN(seen.back().number, 150, 152);
            REQUIRE_BETWEEN(seen.back().time - seen.front().time, 4'800'000, 5'400'000);
            for (size_t i = 1; i < seen.size(); ++i)
                REQUIRE_BETWEEN(seen[i].time - seen[i - 1].time, 0, 400'000);
            REQUIRE_BETWEEN(end - start, 0, 1'000'000);
            return {};
        });
    }
}

}  // namespace
