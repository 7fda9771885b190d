#include "platform/sound/PulledAudioOutput.h"
#include "platform/sound/SystemVolume.h"
#include "support/SoundServer.h"

#include <atomic>
#include <cstring>
#include <numbers>

using platform::GetAudioHostTime;
using platform::PulledAudioOutput;

namespace {

void Sleep(double seconds) {
    usleep(useconds_t(seconds * 1e6));
}

TEST(PulledAudioOutput, SamplesAreHeardAtTheAnnouncedTime) {
    for (const int rate : {48000, 44100, 96000}) {
        ExpectOneGoodAttempt([&]() -> std::string {
            SoundServer server;
            std::vector<int64_t> announced;
            int blocks = 0;
            PulledAudioOutput output([&](std::span<float> samples, int64_t heardAt) {
                const bool isBeep = blocks++ % 10 == 0;
                std::ranges::fill(samples, isBeep ? 0.5f : 0);
                if (isBeep) announced.push_back(heardAt);
                return samples.size();
            });
            output.SetFormat(rate, 1);
            const int64_t start = GetAudioHostTime();
            output.Start();
            server.WaitFor(0.9);
            output.Stop();
            const std::vector<int64_t> heard = server.WaitFor(0.2).FindOnsets(0.05f);
            REQUIRE_BETWEEN(heard.size(), announced.size(), announced.size());
            REQUIRE_BETWEEN(heard.size(), 5, 6);
            // What starts at once is recorded up to a few milliseconds too early.
            REQUIRE_BETWEEN(heard[0] - start, -10'000, 200'000);
            for (size_t i = 0; i < heard.size(); ++i)
                REQUIRE_BETWEEN(heard[i] - announced[i], -20'000, 20'000);
            return {};
        });
    }
}

TEST(PulledAudioOutput, StopsJumpsGapsAndVolumeDontClick) {
    ExpectOneGoodAttempt([]() -> std::string {
        SoundServer server;
        // Every block of this tone ends at its peak: the worst place for a cut.
        constexpr double kStep = 2 * std::numbers::pi * 100 / 48000;
        std::atomic<bool> jumps = false, isStarved = false;
        double phase = 0;
        PulledAudioOutput output([&](std::span<float> samples, int64_t) {
            if (isStarved) return size_t(0);
            if (jumps.exchange(false)) phase += std::numbers::pi;
            for (size_t i = 0; i < samples.size(); i += 2, phase += kStep)
                samples[i] = samples[i + 1] = float(0.8 * std::cos(phase));
            return samples.size();
        });
        output.Start();
        Sleep(0.2);
        output.MarkDiscontinuity();
        jumps = true;
        Sleep(0.1);
        isStarved = true;
        Sleep(0.1);
        isStarved = false;
        Sleep(0.1);
        output.Stop();
        const int64_t stop = GetAudioHostTime();
        Sleep(0.4);
        output.Start();
        Sleep(0.2);
        output.SetVolume(0.25);
        const int64_t softer = GetAudioHostTime();
        const SoundRecording heard = server.WaitFor(0.3);
        REQUIRE_BETWEEN(heard.GetLargestStep(), 0.01, 0.025);
        REQUIRE_BETWEEN(heard.GetPeak(stop + 150'000, stop + 390'000), 0, 0);
        REQUIRE_BETWEEN(heard.GetPeak(softer - 50'000, softer), 0.79, 0.81);
        REQUIRE_BETWEEN(heard.GetPeak(softer + 200'000, softer + 300'000), 0.195, 0.205);
        return {};
    });
}

TEST(PulledAudioOutput, WildSamplesStayWithinFullScaleAndLeaveNoTrace) {
    const ScratchFolder folder;
    const SoundDevices file("pcm.!default { type file file \"" + folder / "heard" +
                            "\" slave.pcm { type null } }");
    {
        const std::optional<float> blocks[] = {1e9f, -INFINITY, NAN, std::nullopt, 0.25f};  // with a gap
        std::atomic<size_t> count = 0;
        PulledAudioOutput output([&](std::span<float> samples, int64_t) {
            const std::optional<float> value = blocks[std::min(count++, std::size(blocks) - 1)];
            std::ranges::fill(samples, value.value_or(0));
            return value ? samples.size() : 0;
        });
        output.Start();
        while (count < 8) Sleep(0.01);
    }
    const std::string bytes = RunCommand("cat " + folder / "heard");
    std::vector<float> heard(bytes.size() / sizeof(float));
    std::memcpy(heard.data(), bytes.data(), heard.size() * sizeof(float));
    ASSERT_FALSE(heard.empty());
    EXPECT_TRUE(std::ranges::all_of(heard, [](float sample) { return std::abs(sample) <= 1; }));
    EXPECT_EQ(heard.back(), 0.25f);
}

TEST(PulledAudioOutput, KeepsItsSpeedWhateverBecomesOfTheDevice) {
    enum Case { kMissing, kTimeless, kUnplugged };
    for (const Case device : {kMissing, kTimeless, kUnplugged}) {
        SCOPED_TRACE(device);
        ExpectOneGoodAttempt([&]() -> std::string {
            std::optional<SoundServer> server;
            std::optional<SoundDevices> devices;
            if (device == kUnplugged)
                server.emplace();
            else
                devices.emplace(device == kTimeless ? "pcm.!default { type null }" : "");
            std::vector<int64_t> times;
            PulledAudioOutput output([&](std::span<float>, int64_t heardAt) {
                times.push_back(heardAt);
                return size_t(0);
            });
            output.Start();
            Sleep(0.3);
            REQUIRE_BETWEEN(output.HasDevice(), device != kMissing, device != kMissing);
            if (server) server->Kill();
            Sleep(0.5);
            output.Stop();
            REQUIRE_BETWEEN(output.HasDevice(), device == kTimeless, device == kTimeless);
            REQUIRE_BETWEEN(times.back() - GetAudioHostTime(), 0, 100'000);
            REQUIRE_BETWEEN(times.back() - times.front() - 20'000 * int64_t(times.size() - 1), -20'000,
                            20'000);
            return {};
        });
    }
}

TEST(PulledAudioOutput, NobodyWaitsForASoundServerThatHangs) {
    ExpectOneGoodAttempt([]() -> std::string {
        SoundServer server;
        int64_t longest = 0, last = 0;
        std::atomic<int> blocks = 0;
        const auto makeOutput = [&] {
            last = 0;
            auto output = std::make_unique<PulledAudioOutput>([&](std::span<float> samples, int64_t) {
                const int64_t now = GetAudioHostTime();
                if (last) longest = std::max(longest, now - last);
                last = now;
                ++blocks;
                std::ranges::fill(samples, 0.5f);
                return samples.size();
            });
            output->Start();
            return output;
        };
        const auto measureClosing = [](std::unique_ptr<PulledAudioOutput> output) {
            const int64_t start = GetAudioHostTime();
            output.reset();
            return GetAudioHostTime() - start;
        };

        auto output = makeOutput();
        Sleep(0.3);
        REQUIRE_BETWEEN(output->HasDevice(), true, true);
        server.SetHanging(true);
        Sleep(0.4);
        const int before = blocks;
        Sleep(2.5);  // also beyond the attempt to open the device again
        REQUIRE_BETWEEN(blocks - before, 122, 128);
        REQUIRE_BETWEEN(longest, 0, 200'000);
        REQUIRE_BETWEEN(output->HasDevice(), false, false);
        REQUIRE_BETWEEN(measureClosing(std::move(output)), 0, 100'000);

        output = makeOutput();  // opened while it hangs
        Sleep(0.5);
        REQUIRE_BETWEEN(blocks - before, 130, 400);
        server.SetHanging(false);
        Sleep(2.5);
        REQUIRE_BETWEEN(output->HasDevice(), true, true);
        const int64_t now = GetAudioHostTime();
        REQUIRE_BETWEEN(server.WaitFor(0.2).GetPeak(now - 200'000, now), 0.49, 0.51);
        REQUIRE_BETWEEN(measureClosing(std::move(output)), 0, 100'000);
        return {};
    });
}

TEST(PulledAudioOutput, BeginsAtOnceWithoutACard) {
    ExpectOneGoodAttempt([]() -> std::string {
        SoundServer server;
        server.PlayWithoutCard();
        std::atomic<int> blocks = 0, rate = 0;
        PulledAudioOutput output([&](std::span<float> samples, int64_t) {
            if (blocks++ > 0) return samples.size();
            output.SetFormat(rate, 2);  // as a film does that begins
            return size_t(0);
        });
        Sleep(2);  // what the server has computed before stays
        for (const int next : {44100, 48000, 32000}) {
            Sleep(0.5);
            rate = next;
            blocks = 0;
            const int64_t start = GetAudioHostTime();
            output.Start();
            while (blocks == 0 || output.IsWaking()) Sleep(0.001);
            REQUIRE_BETWEEN(GetAudioHostTime() - start, 0, 300'000);
            output.Stop();
        }
        return {};
    });
}

TEST(PulledAudioOutput, PlaysThroughTheServerUnlessAnotherDeviceWasChosen) {
    const ScratchFolder folder;
    const auto define = [&](const std::string& device, const char* file) {
        return device + " { type file file \"" + folder / file + "\" slave.pcm { type null } }\n";
    };
    const std::pair<const char*, const char*> cases[] = {
        {"pcm.default cards.pcm.default\ndefaults.pcm.card 0", "server"},
        {"pcm.default cards.pcm.default\ndefaults.pcm.card 1", "card"},
        {"pcm.default cards.pcm.default\ndefaults.pcm.device 3", "card"},
        {"pcm.default chosen", "chosen"},
        {"pcm.default missing", "server"}};
    for (const auto& [choice, expected] : cases) {
        const SoundDevices devices(define("pcm.pulse", "server") + define("cards.pcm.default", "card") +
                                   define("pcm.chosen", "chosen") + choice);
        PulledAudioOutput output([](std::span<float> samples, int64_t) { return samples.size(); });
        output.Start();
        const auto end = std::chrono::steady_clock::now() + kPatience;
        while (!output.HasDevice() && std::chrono::steady_clock::now() < end) Sleep(0.02);
        EXPECT_TRUE(std::filesystem::remove(folder / expected)) << choice;
    }
}

TEST(PulledAudioOutput, TakesNoDeviceForNothing) {
    SoundServer server;
    for (const bool isAudible : {false, true}) {
        std::atomic<bool> hasBegun = false;
        const auto render = [&](std::span<float> samples, int64_t) {
            hasBegun = true;
            return samples.size();
        };
        PulledAudioOutput output(render, platform::kDefaultAudioDevice, isAudible);
        output.SetVolume(isAudible ? 0 : 1);
        output.Start();
        while (!hasBegun) Sleep(0.02);
        output.Stop();
        Sleep(0.5);  // it plays some silence first
        for (const auto end = std::chrono::steady_clock::now() + kPatience;
             server.HasStream() && std::chrono::steady_clock::now() < end;)
            Sleep(0.02);
        EXPECT_FALSE(server.HasStream()) << isAudible;
    }
}

TEST(PulledAudioOutput, WaitsForADeviceThatWakes) {
    ExpectOneGoodAttempt([]() -> std::string {
        constexpr float kFirst = 0.5f, kLater = 0.25f;
        SoundServer server;
        server.SetAsleep(true);
        std::optional<PulledAudioOutput> output;
        std::atomic<int> blocks = 0;
        const auto start = [&](bool isAudible, float volume) {
            output.reset();
            blocks = 0;
            output.emplace([&](std::span<float> samples, int64_t) {
                std::ranges::fill(samples, blocks++ ? kLater : kFirst);
                return samples.size();
            });
            output->SetAudible(isAudible);
            output->SetVolume(volume);
            output->Start();
        };
        const auto measureWait = [&] {
            const int64_t from = GetAudioHostTime();
            while (blocks == 0 || output->IsWaking()) Sleep(0.001);
            return double(GetAudioHostTime() - from) / 1e6;
        };
        start(false, 1);
        REQUIRE_BETWEEN(measureWait(), 0, 0.1);
        start(true, 0);
        REQUIRE_BETWEEN(measureWait(), 0, 0.1);
        start(true, 1);
        REQUIRE_BETWEEN(measureWait(), 0, 2.7);
        start(true, 1);  // it has seemed dead
        REQUIRE_BETWEEN(measureWait(), 0, 0.1);
        server.SetAsleep(false);
        while (!output->HasDevice()) Sleep(0.01);

        // What the device has got is dropped, then.
        const std::tuple<void (*)(PulledAudioOutput&), int, int> cases[] = {
            {[](auto& playing) { playing.SetVolume(0); }, 0, 0},
            {[](auto& playing) { playing.MarkDiscontinuity(); }, 700, 960},  // a block that fades in
            {[](auto& playing) { playing.Stop(), playing.Start(); }, 700, 960}};
        for (const auto& [act, least, most] : cases) {
            output.reset();  // else it would wake the device
            server.SetAsleep(true);
            start(true, 1);
            Sleep(0.5);
            blocks = 0;
            act(*output);
            Sleep(0.2);
            REQUIRE_BETWEEN(output->IsWaking(), least > 0, least > 0);
            server.SetAsleep(false);
            measureWait();
            REQUIRE_BETWEEN(std::ranges::count(server.WaitFor(0.2).left, kFirst), least, most);
        }

        server.SetHanging(true);  // so it isn't closed in time
        Sleep(0.3);
        output->Stop();
        Sleep(0.6);
        server.SetHanging(false);
        Sleep(0.3);
        blocks = 0;
        output->Start();
        REQUIRE_BETWEEN(measureWait(), 0, 0.4);
        return {};
    });
}

TEST(PulledAudioOutput, GivesADeviceThatComesLateAsMuchAtFirst) {
    SoundServer server;
    server.SetAsleep(true);
    std::atomic<bool> hasBegun = false;
    PulledAudioOutput output([&](std::span<float> samples, int64_t) {
        hasBegun = true;
        return samples.size();
    });
    output.SetVolume(0);
    output.Start();
    while (!hasBegun) Sleep(0.02);
    output.SetVolume(1);
    int waiting = 0;
    for (const auto end = std::chrono::steady_clock::now() + kPatience;
         waiting == 0 && std::chrono::steady_clock::now() < end;)
        waiting = server.GetWaitingMicroseconds();
    EXPECT_EQ(waiting, 60'000);
}

TEST(SystemVolume, RisesByOneStepWithoutWaitingForTheServer) {
    for (const bool isDefault : {true, false}) {
        SoundServer server(isDefault);
        server.SetSinkVolume(50);
        server.SetHanging(true);
        const int64_t start = GetAudioHostTime();
        for (int count = 0; count < 20; ++count) platform::PostSystemVolumeUpKey();
        EXPECT_LT(GetAudioHostTime() - start, 100'000);
        server.SetHanging(false);
        for (const auto end = std::chrono::steady_clock::now() + kPatience;
             server.GetSinkVolume() == 50 && std::chrono::steady_clock::now() < end;)
            Sleep(0.02);
        EXPECT_NEAR(server.GetSinkVolume(), 56, 1) << isDefault;
    }
}

}  // namespace
