// Both players in a real window, with GL and a real sound server.
#include "support/SoundServer.h"
#include "support/WatchedPlayer.h"

namespace {

TEST(Playback, WhatIsSeenIsInStepWithWhatIsHeard) {
    TestDesktop desktop;
    SoundServer speakers;
    for (const auto& [name, coding] :
         {std::pair("a.mp4", "-c:v libx264 -c:a aac"), {"a.ts", "-c:v mpeg2video -bf 2 -b:v 2M -c:a mp2"}}) {
        SCOPED_TRACE(name);
        WatchedPlayer player(desktop, MakeBusyNumberedClip(desktop / name, coding, 5, "25", 320, 192),
                             "320 192");
        ExpectOneGoodAttempt([&]() -> std::string {
            player.Send("pause\nseek 1.2");
            EXPECT_TRUE(Eventually([&] { return player.screen->Get() == 30; }));
            player.Send("play");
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

}  // namespace
