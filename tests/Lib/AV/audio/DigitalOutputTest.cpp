/*
 * Plays coded audio through the digital decoder and output into an ALSA device that writes to a
 * file, then compares what landed there with ffmpeg's own result. The fixture installs the sound
 * configuration and finds the digital device in it. Frames are then queued, the clock is started
 * and the main loop is served until the last timestamp is reached. Further tests cover a device
 * that refuses, two outputs that want the same device, the choice of a device by name, and the
 * order and names in the device list.
 */
#include "Lib/AV/audio/CodedAudio.h"
#include "Lib/AV/audio/digital/AVDigitalAudioDecoder.h"
#include "Lib/AV/audio/digital/AVDigitalAudioOutput.h"
#include "Lib/AV/audio/output/AVAnalogAudioOutput.h"
#include "core/Errors.h"
#include "support/SoundServer.h"

#include <gmock/gmock.h>

using platform::AudioCard;
using platform::AudioPort;
using testing::ElementsAre;

namespace {

// Nothing here gives up: a condition that never comes true keeps the test running. Each slice of
// the main loop lets timers and callbacks act, so conditions may depend on them.
void ServeUntil(const std::function<bool()>& holds) {
    while (!holds()) platform::RunMainLoopSlice(0.01);
}

/// A card whose digital output writes into a file that is named after the channel status.
class DigitalOutput : public testing::Test {
protected:
    void SetUp() override {
        // ALSA joins the strings when the device is opened, so each channel status gets a file of
        // its own. AES0 of 6 and AES3 of 2 make "6-2", and the tests learn from the name which
        // status was asked for.
        UseCard("type file slave.pcm { type null } file { @func concat strings [ \"" + folder / "" +
                "\" $AES0 \"-\" $AES3 ] }");
    }
    void TearDown() override {
        // The fixture's configuration is replaced before the list is rebuilt, so later tests don't
        // find a device that writes into this scratch folder.
        devices.emplace("");
        RefreshAudioDeviceList();
    }

    void UseCard(const std::string& digital) {
        // The four status bytes are declared as arguments with default 0, because the opener
        // passes them with the device name and the file name is built from them.
        std::string arguments = "@args [ AES0 AES1 AES2 AES3 ]";
        for (const char byte : {'0', '1', '2', '3'})
            arguments += std::string(" @args.AES") + byte + " { type integer default 0 }";
        devices.emplace(
            "pcm.sysdefault { type null hint.description \"Card, Speakers\" }\n"
            "pcm.iec958 { " +
            arguments + " " + digital + " hint.description \"Card, Optical\" }");
        RefreshAudioDeviceList();
        // Must follow the refresh, as the lookup depends on the list made from the new
        // configuration.
        device = FindAudioDeviceByName("configured@digital");
    }

    /// Plays the frames to their end; the device is given back afterwards.
    void Play(const std::vector<Bytes>& frames, AVFrameType type, AVAudioCodec codec, int rate, int samples) {
        AudioChain chain;
        chain.Open(MakeCounted<AVDigitalAudioOutput>(chain.config, device));
        AVDigitalAudioDecoder decoder(chain.display, nullptr);
        int64_t pts = kTicksPerSecond;
        // The timestamp is advanced before it is handed over, so the first frame carries one
        // second plus its own length. With 1536 samples at 48000 Hz each step is 2880 ticks.
        for (const Bytes& frame : frames)
            decoder.DecodeFrame(
                MakeFrame(type, codec, frame, rate, samples, pts += samples * kTicksPerSecond / rate));
        // Playing starts only when this process owns the device and all frames are queued. The
        // queued length then equals the distance the timestamps have moved: twelve steps of 2880
        // ticks make 34560.
        ServeUntil([&] {
            return device.GetHogOwner() == getpid() &&
                   chain.logic->GetQueuedDuration() == pts - kTicksPerSecond;
        });
        chain.synchronizer->Start();
        ServeUntil([&] { return chain.logic->GetLastTime() == pts; });
        platform::RunMainLoopSlice(0.1);  // PCM waits for the frame behind it
        chain.output->Pause();
        EXPECT_TRUE(chain.warnings.empty());
    }

    bool IsAsFound() const {
        // Two traces would show that the device is still in use: an owner of the hog, or an open
        // descriptor of this process that points into the scratch folder. The "|| true" keeps a
        // failing ls from failing the command.
        return device.GetHogOwner() == AVAudioDevice::kNoOwner &&
               RunCommand("ls -l /proc/" + std::to_string(getpid()) + "/fd/ 2>&1 || true")
                       .find(folder / "") == std::string::npos;
    }

    ScratchFolder folder;
    std::optional<SoundDevices> devices;
    AVAudioDevice device;
};

TEST_F(DigitalOutput, FFmpegReadsTheSameFramesOutOfTheBursts) {
    struct Case {
        const char* coding;
        AVFrameType type;
        AVAudioCodec codec;
        int rate, samples;
        const char* status;  // not audio; the rate
    };
    // The two rates differ in AES3, so each case writes a file of its own: 0 for 44100 Hz and 2
    // for 48000 Hz.
    for (const Case& coding : {Case{"-c ac3 -f ac3", kFrameAC3, kAudioCodecAC3, 44100, 1536, "6-0"},
                               Case{"-c dca -f dts", kFrameDTS, kAudioCodecDTS, 48000, 512, "6-2"}}) {
        const CodedAudio audio(coding.coding, "5.1(side)", 6, coding.rate, 0.384);
        // Word for word what ffmpeg's own muxer makes, repetition periods included.
        const std::string expected = RunCommand("ffmpeg -v error -i " + audio.path + " -c copy -f spdif -");
        // An attempt reports success with an empty string and otherwise says what went wrong.
        ExpectOneGoodAttempt([&]() -> std::string {
            Play(audio.frames, coding.type, coding.codec, coding.rate, coding.samples);
            EXPECT_TRUE(IsAsFound());
            const std::string captured = RunCommand("cat " + folder / coding.status);
            const size_t first = captured.find("\x72\xF8\x1F\x4E");
            // Whatever precedes the first burst is ignored, and so is anything after the expected
            // length. The npos test has to come first, since substr would throw for that position.
            const bool isSame = first != captured.npos && captured.substr(first, expected.size()) == expected;
            return isSame ? "" : std::string("other words: ") + coding.coding;
        });
        // A skip raised inside the helper only leaves the helper, so the test has to return by
        // itself.
        if (IsSkipped()) return;
        EXPECT_EQ(CodedAudio::ReadPackets(folder / coding.status, "-f spdif"), audio.frames) << coding.coding;
    }
}

TEST_F(DigitalOutput, EAC3LeavesAsAC3) {
    const CodedAudio audio("-c eac3 -f eac3", "5.1(side)", 6, 48000, 0.384);
    const std::vector<float> source = audio.Decode();
    std::vector<float> heard;
    ExpectOneGoodAttempt([&]() -> std::string {
        // The frame type is the same as for AC-3; only the codec tells the decoder that these
        // frames are E-AC-3.
        Play(audio.frames, kFrameAC3, kAudioCodecEAC3, 48000, 1536);
        heard = AsSamples<float>(RunCommand("ffmpeg -v error -f spdif -i " + folder / "6-2" + " -f f32le -"));
        // Both bounds are equal, so exactly as many samples must come back as went in. The shifted
        // comparison below relies on this.
        REQUIRE_BETWEEN(heard.size(), source.size(), source.size());
        return {};
    });
    if (IsSkipped()) return;
    const std::vector<ProbeRow> streams = Probe(folder / "6-2", "-f spdif -show_streams");
    ASSERT_EQ(streams.size(), 1u);
    EXPECT_EQ(streams[0].at("codec_name"), "ac3");
    // Samples of the six channels are interleaved, so a delay of 256 samples per channel is 1536
    // floats.
    constexpr size_t kEncoderDelay = 256 * 6;
    // The first 3000 samples of each channel are left out. The tolerance is needed because the
    // sound has been encoded a second time.
    for (size_t i = 6 * 3000; i < heard.size(); ++i)
        ASSERT_NEAR(heard[i], source[i - kEncoderDelay], 0.01) << i;
}

TEST_F(DigitalOutput, OtherCodingsLeaveAsPCM) {
    const CodedAudio audio("-c s302m -sample_fmt s16 -f mpegts", "stereo", 2, 48000, 0.384);
    const std::string expected = RunCommand("ffmpeg -v error -i " + audio.path + " -f s16le -");
    ExpectOneGoodAttempt([&] {
        Play(audio.frames, kFramePCM, kAudioCodecS302M, 48000, 1024);
        // The file "4-2" differs from the bursts' "6-2" only in AES0. Searching for the whole text
        // of samples permits other data around it, but no gap or repeat within it.
        const bool isWhole = RunCommand("cat " + folder / "4-2").find(expected) != std::string::npos;
        return isWhole ? "" : "not all samples in a row";
    });
}

TEST_F(DigitalOutput, ChangesOfTheFormatLoseNothing) {
    const std::string pcm = "-c s302m -sample_fmt s16 -f mpegts";
    // The last part has another rate than the first on purpose: at 48000 Hz both would belong to
    // the file "6-2" and could not be told apart.
    const CodedAudio first("-c ac3 -f ac3", "stereo", 2, 48000, 0.6), samples(pcm, "stereo", 2, 48000, 0.6),
        last("-c ac3 -f ac3", "stereo", 2, 44100, 0.6);
    ExpectOneGoodAttempt([&]() -> std::string {
        AudioChain chain;
        chain.Open(MakeCounted<AVDigitalAudioOutput>(chain.config, device));
        AVDigitalAudioDecoder decoder(chain.display, nullptr);
        // One running timestamp spans all three parts, so the changes of format fall in the middle
        // of unbroken playback.
        int64_t pts = kTicksPerSecond;
        const auto add = [&](const CodedAudio& audio, AVFrameType type, AVAudioCodec codec, int rate,
                             int samples) {
            for (const Bytes& frame : audio.frames)
                decoder.DecodeFrame(
                    MakeFrame(type, codec, frame, rate, samples, pts += samples * kTicksPerSecond / rate));
        };
        add(first, kFrameAC3, kAudioCodecAC3, 48000, 1536);
        add(samples, kFramePCM, kAudioCodecS302M, 48000, 1024);
        add(last, kFrameAC3, kAudioCodecAC3, 44100, 1536);
        ServeUntil([&] { return device.GetHogOwner() == getpid(); });
        chain.synchronizer->Start();
        ServeUntil([&] { return chain.logic->GetLastTime() == pts; });
        platform::RunMainLoopSlice(0.3);  // the device still has to take the last frame
        chain.output->Pause();
        if (CodedAudio::ReadPackets(folder / "6-2", "-f spdif") != first.frames) return "the first part";
        if (CodedAudio::ReadPackets(folder / "6-0", "-f spdif") != last.frames) return "the last part";
        const std::string expected = RunCommand("ffmpeg -v error -i " + samples.path + " -f s16le -");
        return RunCommand("cat " + folder / "4-2").find(expected) != std::string::npos ? "" : "the samples";
    });
}

TEST_F(DigitalOutput, ADeviceThatRefusesIsToldOnceAndTheMoviePlaysOn) {
    UseCard("type hw card 99");
    AudioChain chain;
    chain.Open(MakeCounted<AVDigitalAudioOutput>(chain.config, device));
    // Frames go straight to the display, past the decoder. Their content doesn't matter, as no
    // device ever takes them.
    for (int64_t pts = 2880; pts <= 10 * 2880; pts += 2880)
        chain.display->PushFrame(MakeFrame(kFrameAC3, kAudioCodecAC3, Bytes(100), 48000, 1536, pts));
    chain.synchronizer->Start();
    // The queue must run empty although the device can't be opened, which shows that time goes on
    // without it.
    ServeUntil([&] { return !chain.warnings.empty() && chain.display->GetQueuedDuration() == 0; });
    // Leaves time for a second warning to turn up, which the exact match below would catch.
    platform::RunMainLoopSlice(0.6);
    EXPECT_THAT(chain.warnings, ElementsAre(kErrNotFound));
    EXPECT_TRUE(IsAsFound());
}

TEST_F(DigitalOutput, TwoPlayersTakeTurns) {
    AudioChain chains[2];
    for (AudioChain& chain : chains) {
        chain.Open(MakeCounted<AVDigitalAudioOutput>(chain.config, device));
        chain.output->ClaimDevice(false);
        chain.output->SetFormat({48000, 2, kAudioAC3});
    }
    // An output counts as heard when it is not consuming. Both start without a claim and must be
    // seen in the unheard state first, so that the later change means something.
    const auto isHeard = [](AudioChain& chain) { return !chain.output->IsConsuming(true); };
    for (AudioChain& chain : chains) ServeUntil([&] { return !isHeard(chain); });
    chains[0].output->ClaimDevice(true);
    ServeUntil([&] { return isHeard(chains[0]); });
    chains[1].output->ClaimDevice(true);
    // The second claim has to wait while the first one stands, and the pause gives it time to go
    // wrong.
    platform::RunMainLoopSlice(0.6);
    EXPECT_FALSE(isHeard(chains[1]));
    chains[0].output->ClaimDevice(false);
    EXPECT_FALSE(IsAsFound());  // it stays set up for the other
    ServeUntil([&] { return isHeard(chains[1]) && !isHeard(chains[0]); });
    chains[1].output->ClaimDevice(false);
    // Both claims are withdrawn by now. This call comes before the check that neither ownership
    // nor an open file remains.
    RevokeUnrequestedAudioHogs();
    EXPECT_TRUE(IsAsFound());
}

TEST_F(DigitalOutput, IsChosenByNameButNeverForAnalogOnly) {
    EXPECT_TRUE(ChooseAudioDevice(true).isSystemDefault);
    SetSelectedAudioDeviceName("configured@digital");
    EXPECT_EQ(ChooseAudioDevice(false).name, "Optical");
    // With true the selected digital device is passed over and the card's analog one is taken.
    EXPECT_EQ(ChooseAudioDevice(true).name, "Speakers");
    devices.emplace("");
    EXPECT_TRUE(ChooseAudioDevice(false).isSystemDefault);
    AudioChain chain;
    // The fixture still holds the device found in the earlier configuration, so opening it must
    // throw.
    EXPECT_THROW(MakeCounted<AVDigitalAudioOutput>(chain.config, device), LException);
    // The selection is not part of the fixture, so it is put back by hand for the tests that
    // follow.
    SetSelectedAudioDeviceName("$System Audio Output");
}

TEST(AudioDeviceList, OrdersAndNamesTheCards) {
    const AudioPort analog = {AudioPort::Kind::kAnalog, "Line", ""},
                    hdmi = {AudioPort::Kind::kHDMI, "HDMI 0", ""};
    // Writes each device as selection name, shown name, abilities and buffer time, so
    // "B@analog|Line|a|9000" is an analog port with a buffer of 9000.
    const auto describe = [](const std::vector<AudioCard>& cards) {
        std::vector<std::string> lines;
        for (const AVAudioDevice& device : MakeAudioDeviceList(cards))
            lines.push_back((device.selectionName + "|" + device.name).GetUTF8CString() + "|" +
                            (device.IsAnalogUsable() ? "a" : "") + (device.IsDigitalCapable() ? "d" : "") +
                            "|" + std::to_string(GetAudioBufferTimeForDevice(device)));
        return lines;
    };
    const AudioCard firewire = {"F", "Box", "", AudioCard::Bus::kFireWire, {analog}};
    // The input is deliberately in the wrong order: the built-in card must move ahead of the
    // FireWire one and its analog port ahead of HDMI. The FireWire entry also names its card and
    // gets three times the buffer time.
    EXPECT_THAT(describe({firewire, {"B", "Board", "", AudioCard::Bus::kBuiltIn, {hdmi, analog}}}),
                ElementsAre("$System Audio Output|||9000", "B@analog|Line|a|9000", "B@digital|HDMI 0|d|9000",
                            "F|Line (Box)|a|27000"));
    EXPECT_THAT(describe({{"G", "Graphics", "", AudioCard::Bus::kBuiltIn, {hdmi}}}),
                ElementsAre("$System Audio Output|||9000", "G@digital|HDMI 0|d|9000"));
}

}  // namespace
