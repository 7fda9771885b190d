#include "Lib/AV/audio/CodedAudio.h"
#include "Lib/AV/audio/decode/AVAnalogAudioDecoder.h"
#include "Lib/AV/audio/output/AVAnalogAudioOutput.h"
#include "Lib/AV/audio/output/AVNullAudioOutput.h"
#include "Lib/AV/core/host/AVPlayerStatus.h"
#include "Lib/AV/runtime/AVTime.h"
#include "support/SoundServer.h"

#include <numbers>

namespace {

constexpr int64_t kBeepTicks = kTicksPerSecond / 4;
using Signal = double (*)(double seconds);

double Beeps(double seconds) {
    return std::fmod(seconds, 0.25) < 0.02 ? 0.5 : 0;
}
/// Before 100 s it is louder than after.
double Tone(double seconds) {
    return (seconds < 100 ? 0.8 : 0.4) * std::sin(2 * std::numbers::pi * 97 * seconds);
}

void Sleep(double seconds) {
    usleep(useconds_t(seconds * 1e6));
}

/// Reads an endless DVD whose left channel is the signal, and notes the clock every millisecond.
class Player : public AudioChain {
public:
    explicit Player(Signal signal, bool hasDevice = true) : signal_(signal) {
        if (hasDevice)
            Open(MakeCounted<AVAnalogAudioOutput>(config, ChooseAudioDevice(false)));
        else
            Open(MakeCounted<AVNullAudioOutput>(nullptr));
        StartReading(1);
        while (!display->IsInputBlocked()) Sleep(0.005);
    }
    ~Player() override {
        StopReading();
        Close();
    }

    void Play(double rate = 1) {
        clock->SetRate(rate);
        output->SetRateIfChanged(rate);
        output->Play();
        synchronizer->Start();
    }
    void Pause() {
        synchronizer->Stop();
        output->Hold();
    }
    void Seek(double seconds) {
        const StAVAudioDisplaySuspend suspend(display);
        StopReading();
        synchronizer->Reset();
        StartReading(seconds);
    }
    void Watch(double seconds) {
        for (const int64_t end = AVMicroseconds() + int64_t(seconds * 1e6); AVMicroseconds() < end;
             Sleep(0.001))
            times_[AVMicroseconds()] = clock->GetTime();
    }
    /// In milliseconds. The clock may have been noted well after that moment: it has run on meanwhile.
    double GetDistanceToBeep(int64_t hostTime) const {
        const auto noted = times_.lower_bound(hostTime);
        if (noted == times_.end()) return 0;
        const double ticksPerMillisecond = 90 * clock->GetRate();
        const double runOn = double(noted->first - hostTime) / 1000 * ticksPerMillisecond;
        return std::remainder(double(noted->second) - runOn, kBeepTicks) / ticksPerMillisecond;
    }
    double MeasureSpeed(double seconds) const {
        const int64_t time = clock->GetTime(), hostTime = AVMicroseconds();
        const int64_t taken = logic->GetLastTime();
        Sleep(seconds);
        const double elapsed = double(AVMicroseconds() - hostTime) * 0.09;
        const double speed = double(clock->GetTime() - time) / elapsed;
        return std::abs(double(logic->GetLastTime() - taken) / elapsed - speed) < 0.15 ? speed : -1;
    }

    std::atomic<bool> isStalled = false;

private:
    void StartReading(double seconds) {
        decoder_.SetDiscarding(false);
        reader_ = std::jthread([this, seconds](std::stop_token stop) {
            constexpr int kSamples = 1200;
            for (auto first = int64_t(seconds * 48000); !stop.stop_requested(); first += kSamples) {
                while (isStalled) Sleep(0.005);
                Bytes payload = {0, 0x01, 0};
                for (int i = 0; i < kSamples; ++i) {
                    const auto value = int16_t(signal_(double(first + i) / 48000) * 32767);
                    payload.insert(payload.end(), {uint8_t(value >> 8), uint8_t(value), 0, 0});
                }
                decoder_.DecodeFrame(
                    MakeFrame(kFramePCM, kAudioCodecDVDLPCM, payload, 48000, kSamples, first * 15 / 8));
            }
        });
    }
    void StopReading() {
        reader_.request_stop();
        isStalled = false;
        decoder_.SetDiscarding(true);
        reader_.join();
        display->Reset();
    }

    const Signal signal_;
    AVAnalogAudioDecoder decoder_{display};
    std::jthread reader_;
    std::map<int64_t, int64_t> times_;
};

TEST(AnalogOutput, TheClockTellsWhatIsHeard) {
    for (const double rate : {1.0, 0.5, 2.0}) {
        ExpectOneGoodAttempt([&]() -> std::string {
            SoundServer server;
            Player player(Beeps);
            player.Play(rate);
            player.Watch(0.9);
            const int64_t sought = AVMicroseconds();
            player.Seek(50.1);
            player.Watch(0.7);
            player.isStalled = true;
            player.Watch(1 / rate);
            REQUIRE_BETWEEN(player.clock->IsRunning(), false, false);
            player.isStalled = false;
            const int64_t recovery = AVMicroseconds();
            player.Watch(0.9);
            // At full level, so none that is fading.
            const std::vector<int64_t> beeps = server.WaitFor(0).FindOnsets(0.45f);
            REQUIRE_BETWEEN(beeps.size(), 8 * rate, 30);
            REQUIRE_BETWEEN(beeps.back(), recovery, AVMicroseconds());
            constexpr int64_t kFading = 150'000;  // so long the sound from before a seek may still be heard
            double worst = 0;
            for (const int64_t beep : beeps)
                if (beep < sought || beep > sought + kFading)
                    worst = std::max(worst, std::abs(player.GetDistanceToBeep(beep)));
            // Less than a picture lasts. Sound servers are up to 20 ms wrong about their own delay.
            REQUIRE_BETWEEN(worst, 0, 40);
            testing::Test::RecordProperty("milliseconds at " + std::to_string(rate), std::to_string(worst));
            return {};
        });
    }
}

TEST(AnalogOutput, StartsAtOnceAndNeverClicks) {
    ExpectOneGoodAttempt([]() -> std::string {
        SoundServer server;
        Player player(Tone);
        const auto after = [](double seconds, const std::function<void()>& action) {
            Sleep(seconds);
            const int64_t time = AVMicroseconds();
            action();
            return time;
        };
        const int64_t start = after(0.2, [&] { player.Play(); });
        const int64_t pause = after(0.4, [&] { player.Pause(); });
        const int64_t pausedTime = player.clock->GetTime();
        Sleep(0.4);
        REQUIRE_BETWEEN(player.clock->GetTime() - pausedTime, 0, 0);
        player.Seek(200);
        const int64_t resume = after(0.1, [&] { player.Play(); });
        const int64_t seek = after(0.4, [&] { player.Seek(10); });
        const int64_t softer = after(0.5, [&] { player.display->SetVolume(0.5); });
        const int64_t mute = after(0.4, [&] { player.output->ClaimDevice(false); });
        const int64_t unmute = after(0.4, [&] {
            player.output->SetChannelMode(kLeftOnBoth);
            player.output->ClaimDevice(true);
        });
        const SoundRecording heard = server.WaitFor(0.4);

        const std::vector<int64_t> onsets = heard.FindOnsets(0.02f);
        REQUIRE_BETWEEN(onsets.size(), 3, 4);
        REQUIRE_BETWEEN(onsets[0] - start, 0, 200'000);
        REQUIRE_BETWEEN(onsets[1] - resume, 0, 200'000);
        REQUIRE_BETWEEN(heard.GetLargestStep(), 0.01, 0.016);  // the tone's own is 0.0102
        REQUIRE_BETWEEN(heard.GetPeak(pause + 200'000, resume), 0, 0);
        REQUIRE_BETWEEN(heard.GetPeak(resume, seek), 0.39, 0.41);
        REQUIRE_BETWEEN(heard.GetPeak(softer - 100'000, softer), 0.79, 0.81);
        REQUIRE_BETWEEN(heard.GetPeak(softer + 200'000, mute), 0.39, 0.41);
        // What starts at once is recorded up to a few milliseconds too early.
        REQUIRE_BETWEEN(heard.GetPeak(mute + 200'000, unmute - 10'000), 0, 0);
        REQUIRE_BETWEEN(heard.GetPeak(unmute, unmute + 400'000), 0.39, 0.41);
        REQUIRE_BETWEEN(heard.right[heard.GetIndex(softer)], 0, 0);
        REQUIRE_BETWEEN(heard.right.back() - heard.left.back(), 0, 0);
        testing::Test::RecordProperty("microseconds to start", std::to_string(onsets[0] - start));
        return {};
    });
}

TEST(AnalogOutput, TheMovieKeepsItsSpeedWithoutSound) {
    enum Case { kNoCard, kUnplugged, kMuted, kNullOutput };
    for (const Case why : {kNoCard, kUnplugged, kMuted, kNullOutput}) {
        SCOPED_TRACE(why);
        ExpectOneGoodAttempt([&]() -> std::string {
            const SoundDevices none("");
            std::optional<SoundServer> server;
            if (why == kUnplugged) server.emplace();
            Player player(Tone, why != kNullOutput);
            player.Play();
            Sleep(0.3);
            if (why == kMuted) player.output->ClaimDevice(false);
            if (why == kMuted) Sleep(0.2);
            if (server) server->Kill();
            REQUIRE_BETWEEN(player.MeasureSpeed(0.6), 0.96, 1.04);
            return {};
        });
    }
}

TEST(AnalogOutput, ARemnantTooShortToStartWithIsUsedUp) {
    const SoundDevices none("");
    AudioChain chain;
    chain.Open(MakeCounted<AVAnalogAudioOutput>(chain.config, ChooseAudioDevice(false)));
    for (int64_t pts = 0; pts < 8100; pts += 900) {
        const auto frame = MakeFrame(kFramePCM, kAudioCodecDVDLPCM, {}, 48000, 480, pts);
        frame->SetPCM(std::vector<float>(960));
        chain.display->PushFrame(frame);
    }
    chain.clock->Start();
    while (chain.display->GetQueuedDuration() > 0) Sleep(0.01);
}

TEST(AnalogOutput, LiveInputThatIsLateIsNeverHeard) {
    ExpectOneGoodAttempt([]() -> std::string {
        const ScratchFolder folder;
        const SoundDevices file("pcm.!default { type file file \"" + folder / "heard" +
                                "\" slave.pcm { type null } }");
        {
            AudioChain chain;
            chain.isLive = true;
            chain.Open(MakeCounted<AVAnalogAudioOutput>(chain.config, ChooseAudioDevice(false)));
            for (const bool isLate : {true, false, true, false}) {
                const auto frame = MakeFrame(kFramePCM, kAudioCodecS302M, {}, 48000, 1920, 1);
                frame->SetPCM(std::vector<float>(2 * 1920, isLate ? -0.5f : 0.5f));
                frame->SetHostTime(AVMicroseconds() + (isLate ? -41'000 : 600'000'000));
                chain.display->PushFrame(frame);
            }
            chain.clock->Start();
            while (chain.display->GetQueuedDuration() > 0) Sleep(0.01);
        }
        const std::vector<float> heard = AsSamples<float>(RunCommand("cat " + folder / "heard"));
        REQUIRE_BETWEEN(std::ranges::max(heard), 0.5, 0.5);
        REQUIRE_BETWEEN(std::ranges::min(heard), 0, 0);
        return {};
    });
}

TEST(AnalogOutput, TheDeviceIsServedWhileAnOperationHoldsTheOutput) {
    struct SlowToGo : AVFrameAudio {
        explicit SlowToGo(std::function<void()> wait) : AVFrameAudio(kFramePCM), wait(std::move(wait)) {}
        ~SlowToGo() override { wait(); }
        const std::function<void()> wait;
    };
    const ScratchFolder folder;
    const SoundDevices file("pcm.!default { type file file \"" + folder / "heard" +
                            "\" slave.pcm { type null } }");
    AudioChain chain;
    chain.Open(MakeCounted<AVAnalogAudioOutput>(chain.config, ChooseAudioDevice(false)));
    bool wasServed = false;
    {
        const auto frame = MakeCounted<SlowToGo>([&] {
            const auto enough = std::filesystem::file_size(folder / "heard") + 100'000;
            const auto deadline = std::chrono::steady_clock::now() + kPatience;
            for (; !wasServed && std::chrono::steady_clock::now() < deadline; Sleep(0.01))
                wasServed = std::filesystem::file_size(folder / "heard") > enough;
        });
        frame->SetFormat(MakeFrame(kFramePCM, kAudioCodecS302M, {}, 8000, 0, 0)->GetFormat());
        frame->SetTimes(0, 0, kTicksPerSecond / 20);
        frame->SetPCM(std::vector<float>(2 * 8000 / 20));  // too little to start with
        chain.display->PushFrame(frame);
    }
    chain.clock->Start();
    while (chain.display->GetQueuedDuration() > 0) Sleep(0.01);
    chain.output->Flush();  // lets the frame go, under the lock
    EXPECT_TRUE(wasServed);
}

TEST(AudioLogic, WaitsForTheClockAndTheFirstPicture) {
    AudioChain chain;
    const auto output = MakeCounted<AVNullAudioOutput>(nullptr);
    chain.logic->SetOutput(output);
    output->Pause();
    const auto push = [&](int64_t pts, int rate = 48000) {
        chain.display->PushFrame(MakeFrame(kFrameAAC, kAudioCodecADTS, {}, rate, 1024, pts));
    };
    chain.synchronizer->SetMode(kKindAudio | kKindVideo);
    chain.synchronizer->NoteVideoTime(200'000);
    for (const int64_t pts : {100'000, 199'999, 200'000, 201'920}) push(pts);
    EXPECT_FALSE(chain.logic->PullFrame());
    chain.display->DropEarlyFrames();
    EXPECT_EQ(chain.display->GetFirstQueuedTime(), 200'000);
    EXPECT_EQ(chain.display->AdjustTime(5, 0), 5);

    chain.clock->Start();
    {
        const StAVAudioDisplaySuspend suspend(chain.display);
        EXPECT_FALSE(chain.logic->PullFrame());
    }
    EXPECT_TRUE(chain.logic->PullFrame());
    EXPECT_EQ(chain.display->AdjustTime(-1, 0), 180'000);
    EXPECT_EQ(chain.display->AdjustTime(5, 199'000), 1005);
    EXPECT_EQ(chain.display->AdjustTime(5, -2'000'000), 900'005);

    push(300'000, 24000);  // another format waits its turn
    EXPECT_EQ(chain.display->GetFirstQueuedTime(), 201'920);
    EXPECT_EQ(chain.layouts, (std::vector<AVAudioLayout>{{false, 48000}, {false, 24000}}));
    AVPlayerStatus status;
    chain.display->GetStatus(status);
    EXPECT_EQ(status.sampleRate, 48000);
}

TEST(AudioLogic, KeepsWhatASeekReadsBeforeItsPictureComes) {
    AudioChain chain;
    const auto output = MakeCounted<AVNullAudioOutput>(nullptr);
    chain.logic->SetOutput(output);
    output->Pause();
    chain.synchronizer->SetMode(kKindAudio | kKindVideo);
    constexpr int64_t kFrame = 75;  // of TrueHD
    int64_t pts = 0;
    const auto read = [&](int seconds) {
        for (const int64_t end = pts + seconds * kTicksPerSecond; pts < end; pts += kFrame)
            chain.display->PushFrame(MakeFrame(kFrameMLP, kAudioCodecMLP, {}, 48000, 40, pts));
    };
    chain.logic->SetSeeking(true);  // nobody pulls, and yet nothing waits
    read(18);
    EXPECT_NEAR(double(chain.display->GetFirstQueuedTime()), 8 * kTicksPerSecond, kFrame);
    chain.synchronizer->NoteVideoTime(15 * kTicksPerSecond);
    chain.logic->SetSeeking(false);
    chain.display->DropEarlyFrames();
    EXPECT_EQ(chain.display->GetFirstQueuedTime(), 15 * kTicksPerSecond);

    chain.clock->Start();
    while (chain.display->GetQueuedDuration() > kTicksPerSecond) EXPECT_TRUE(chain.logic->PullFrame());
    read(1);  // without a wait: the pictures need the reader to stay as far ahead
}

TEST(AnalogOutput, ChangesOfTheSampleRateLoseNothing) {
    ExpectOneGoodAttempt([]() -> std::string {
        SoundServer server;
        AudioChain chain;
        chain.Open(MakeCounted<AVAnalogAudioOutput>(chain.config, ChooseAudioDevice(false)));
        std::jthread reader([&] {
            int64_t pts = kTicksPerSecond;
            for (const int rate : {48000, 44100, 48000, 32000}) {
                const int samples = rate / 100;
                for (int block = 0; block < 40; ++block, pts += kTicksPerSecond / 100) {
                    const auto frame = MakeFrame(kFramePCM, kAudioCodecDVDLPCM, {}, rate, samples, pts);
                    std::vector<float> pcm;
                    for (int i = 0; i < samples; ++i)  // 100 Hz, so that each block continues the last
                        pcm.insert(
                            pcm.end(), 2,
                            0.5f * std::sin(2 * std::numbers::pi_v<float> * float(i) / float(samples)));
                    frame->SetPCM(pcm);
                    chain.display->PushFrame(frame);
                }
            }
        });
        Sleep(0.1);
        chain.synchronizer->Start();
        reader.join();
        const SoundRecording heard = server.WaitFor(1.2);
        const std::vector<int64_t> onsets = heard.FindOnsets(0.1f);
        REQUIRE_BETWEEN(onsets.size(), 1, 1);
        int waves = 0;
        for (size_t i = heard.GetIndex(onsets[0]); i < heard.left.size(); ++i)
            waves += heard.left[i - 1] < 0 && heard.left[i] >= 0;
        REQUIRE_BETWEEN(waves, 156, 160);
        REQUIRE_BETWEEN(heard.GetLargestStep(), 0.005, 0.02);  // the tone's own is 0.0066
        return {};
    });
}

TEST(AnalogOutput, AACBelow16kHzKeepsItsPitch) {
    const CodedAudio audio("-c aac -f adts", "mono", 1, 12000, 0.4);
    ExpectOneGoodAttempt([&]() -> std::string {
        SoundServer server;
        AudioChain chain;
        chain.Open(MakeCounted<AVAnalogAudioOutput>(chain.config, ChooseAudioDevice(false)));
        AVAnalogAudioDecoder decoder(chain.display);
        for (int64_t pts = 0; const Bytes& frame : audio.frames)
            decoder.DecodeFrame(MakeFrame(kFrameAAC, kAudioCodecADTS, frame, 12000, 1024, pts += 7680));
        chain.synchronizer->Start();
        const SoundRecording heard = server.WaitFor(0.6);
        REQUIRE_BETWEEN(heard.FindOnsets(0.1f).size(), 1, 1);
        const size_t first = heard.GetIndex(heard.FindOnsets(0.1f)[0]);
        int waves = 0;
        for (size_t i = first; i < std::min(first + 9600, heard.left.size()); ++i)
            waves += heard.left[i - 1] < 0 && heard.left[i] >= 0;
        REQUIRE_BETWEEN(waves, 61, 63);  // 310 Hz for 0.2 s
        return {};
    });
}

}  // namespace
