// Hosts that take the frames instead of the screen, hand over frames of their own, or just listen.
#include "Lib/AV/captions/AVVBIQueueThread.h"
#include "core/BitStream.h"
#include "core/Errors.h"
#include "support/DVBHWriter.h"
#include "support/PlayerRig.h"
#include "support/SoundServer.h"

#include <cmath>
#include <deque>

namespace av {
namespace {

class Exporter : public AVExportClient {
public:
    void ReceiveVideoChunk(std::unique_ptr<AVVideoExportChunk> chunk) override {
        hasEnded = chunk->endOfStream;
        if (hasEnded) return;
        times.push_back(chunk->cts);
        for (int y = 0; y < chunk->pictureInfo.height; ++y) {
            for (int x = 0; x < chunk->pictureInfo.width; ++x)
                luma.push_back(chunk->pixels[y * chunk->rowBytes + 2 * x + 1]);
        }
    }
    void ReceiveAudioChunk(std::unique_ptr<AVAudioExportChunk> chunk) override {
        samples.insert(samples.end(), chunk->pcm.begin(), chunk->pcm.end());
    }

    std::atomic<bool> hasEnded = false;
    std::vector<int64_t> times;
    std::vector<uint8_t> luma;
    std::vector<float> samples;
};

template <class Sample>
void ExpectAsFFmpeg(const std::vector<Sample>& ours, const std::string& path, const std::string& arguments,
                    double peak, double decibels) {
    const std::string bytes =
        RunCommand("ffmpeg -v error -nostdin -i " + Quoted(path) + " " + arguments + " -");
    std::vector<Sample> theirs(bytes.size() / sizeof(Sample));
    std::memcpy(theirs.data(), bytes.data(), bytes.size());
    ASSERT_EQ(ours.size(), theirs.size());
    double error = 1e-20;
    for (size_t i = 0; i < ours.size(); ++i) error += std::pow(double(ours[i]) - double(theirs[i]), 2);
    EXPECT_GT(10 * std::log10(peak * peak * double(ours.size()) / error), decibels);
}

TEST(Hosts, AnExportGetsWhatFFmpegDecodes) {
    const ScratchFolder folder;
    const struct {
        const char *name, *coding;
        int32_t flags;
        double decibels;
    } cases[] = {
        {"mpeg2.ts", "-c:v mpeg2video -bf 2 -b:v 2M -c:a mp2 -ac 2", 0, 50},
        {"h264.ts", "-c:v libx264 -preset veryfast -g 20 -c:a aac -aac_pns 0 -ac 2", 0, 200},
        {"mpeg2.vob", "-c:v mpeg2video -bf 2 -b:v 2M -c:a ac3 -ac 2 -f dvd", kPlayerLargeReads, 50},
        {"mpeg4.ts", "-c:v mpeg4 -bf 2 -c:a mp2 -ac 2", kPlayerReaderPerKind, 200},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        const IndexedClip clip(MakeClip(folder / test.name, test.coding));
        Exporter exporter;
        {
            PlayerRig player(clip, [&](PlayerRig::Movie& movie) {
                movie.exportClient = &exporter;
                movie.flags |= test.flags;
            });
            player->SetTime({});
            player.PlayToEnd();
        }
        EXPECT_TRUE(exporter.hasEnded);
        ASSERT_EQ(exporter.times.size(), 50u);
        for (size_t i = 0; i < 50; ++i) EXPECT_EQ(exporter.times[i], int64_t(i) * 3600);
        ExpectAsFFmpeg(exporter.luma, clip.path, "-vf extractplanes=y -fps_mode passthrough -f rawvideo", 255,
                       test.decibels);
        ExpectAsFFmpeg(exporter.samples, clip.path, "-f f32le", 1, 70);
    }
}

class Target : public AVTransferTarget {
public:
    struct Queue : AVTransferQueue {
        AVTransferBuffer* WaitForBuffer(LXTime deadline) override {
            std::unique_lock lock(mutex);
            if (!changed.wait_for(lock, std::chrono::nanoseconds(NanosecondsUntil(deadline)),
                                  [&] { return !buffers.empty(); }))
                return nullptr;
            AVTransferBuffer* buffer = buffers.front();
            buffers.pop_front();
            return buffer;
        }
        void PutBuffer(AVTransferBuffer* buffer) override {
            const std::lock_guard lock(mutex);
            buffers.push_back(buffer);
            changed.notify_all();
        }
        int32_t GetCount() const override {
            const std::lock_guard lock(mutex);
            return int32_t(buffers.size());
        }
        mutable std::mutex mutex;
        std::condition_variable changed;
        std::deque<AVTransferBuffer*> buffers;
    };
    AVTransferQueue& GetFilledQueue(Media media) override { return filled[media]; }
    AVTransferQueue& GetFreeQueue(Media media) override { return free[media]; }
    bool IsPaced() const override { return false; }

    Queue filled[3], free[3];
};

TEST(Hosts, TransferredPicturesAndSamplesArePresentedAndGivenBack) {
    const SoundDevices noDevices("");
    const auto target = std::make_shared<Target>();
    std::array<AVVideoTransferBuffer, 5> pictures;
    for (size_t number = 0; number < pictures.size(); ++number) {
        AVVideoTransferBuffer& picture = pictures[number];
        picture.width = 320, picture.height = 180, picture.rowBytes = 640, picture.displayAspect = 9. / 16;
        picture.duration = 3600, picture.time = 90000 + 3600 * int64_t(number);
        picture.pixels = std::make_shared<uint8_t[]>(640 * 180);
        for (size_t i = 1; i < 640 * 180; i += 2)
            picture.pixels[ptrdiff_t(i)] = number >> (i % 640 / 64) & 1 ? 235 : 16;
    }
    const std::vector<int16_t> samples(2 * 1920, 16384);
    AVAudioTransferBuffer audio;
    audio.samples = samples.data(), audio.samplesPerChannel = 1920, audio.channels = 2,
    audio.sampleRate = 48000;
    audio.duration = 3600, audio.time = 90000;

    const auto screen = std::make_shared<RecordingScreen>();
    auto player = AVPublicInterfaceKavel::CreateMoviePlayer({.transferTarget = target});
    player->SetChunkClient(screen);
    Target::Queue& returned = target->free[Target::kVideo];
    target->filled[Target::kVideo].PutBuffer(&pictures[0]);
    ASSERT_TRUE(RunUntil([&] { return returned.GetCount() == 1; }))
        << "a paused player gives buffers straight back";

    player->SetPaused(false);
    for (AVVideoTransferBuffer& picture : std::span(pictures).subspan(1))
        target->filled[Target::kVideo].PutBuffer(&picture);
    target->filled[Target::kAudio].PutBuffer(&audio);
    ASSERT_TRUE(RunUntil(
        [&] { return screen->GetLast() == 4 && returned.GetCount() == 4 && screen->audioFrames == 1; }));
    EXPECT_EQ(screen->GetNumbers(), Count(1, 5));
    EXPECT_EQ(pictures[3].inUseTag, 0u);
    EXPECT_EQ(pictures[4].inUseTag, FourCC("Play"));
    EXPECT_EQ(target->free[Target::kAudio].GetCount(), 1);
    const AVPlayerStatus status = player->GetStatus();
    EXPECT_EQ(std::tuple(status.width, status.aspectCode, status.frameRate, status.sampleRate),
              std::tuple(320, 3, 25., 48000));
    player.reset();
    EXPECT_EQ(returned.GetCount(), 5);
}

class Listener : public AVMoviePlayerClient {
public:
    struct Log {
        std::mutex mutex;
        std::string text;
        std::string Get() {
            const std::lock_guard lock(mutex);
            return text;
        }
    };
    Listener(Log& log, std::string name) : log_(log), name_(std::move(name)) {}
    void HandlePlayerEvent(AVPlayerEvent event, const void* data) override {
        const std::lock_guard lock(log_.mutex);
        log_.text += event == kEventUserData
                         ? std::to_string(static_cast<const AVUserData::Entry*>(data)->time / 3600) + " "
                         : name_ + std::to_string(event) + " ";
    }

private:
    Log& log_;
    const std::string name_;
};

TEST(Hosts, ClientsHearOfTimesAudioAndUserDataInDisplayOrder) {
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    // User data in front of every picture's first slice.
    const std::vector<uint8_t> plain =
        ReadWholeFile(MakeNumberedClip(folder / "a.m2v", "-an -c:v mpeg2video -bf 2 -g 6", 0.48));
    std::vector<uint8_t> marked;
    for (size_t i = 0; i < plain.size(); ++i) {
        if (i + 4 < plain.size() && GetBE32(&plain[i]) == 0x101)
            marked.insert(marked.end(), {0, 0, 1, 0xB2, 'x'});
        marked.push_back(plain[i]);
    }
    WriteWholeFile(folder / "a.m2v", marked);
    RunFFmpeg("-fflags +genpts -i " + folder / "a.m2v" + " -f lavfi -i sine=d=0.48 -c:v copy -c:a mp2 " +
              folder / "a.ts");

    Listener::Log timers, audio, userData;
    Listener ofAudio(audio, "audio"), ofUserData(userData, "");
    PlayerRig player((IndexedClip(folder / "a.ts")));
    player->AddTimerCallback(3600, std::make_unique<Listener>(timers, "cancelled"));
    player.Seek(11 * 3600);
    ASSERT_TRUE(RunUntil([&] { return player->IsAtEndOfData(); }));
    player->AddClient(kClientOfUserData, ofUserData);
    player->AddClient(kClientOfAudio, ofAudio);
    player->AddClient(kClientOfAudio, ofAudio);
    player.Seek(0);
    player->AddTimerCallback(9 * 3600, std::make_unique<Listener>(timers, "late"));
    player->AddTimerCallback(3600, std::make_unique<Listener>(timers, "early"));
    player.PlayToEnd();
    player->RemoveClient(kClientOfUserData, ofUserData);
    EXPECT_TRUE(timers.Get().starts_with("cancelled3 ")) << timers.Get();
    EXPECT_TRUE(timers.Get().find("early2") != std::string::npos &&
                timers.Get().find("late2") != std::string::npos)
        << timers.Get();
    EXPECT_TRUE(audio.Get().starts_with("audio7 audio7 audio8 ")) << audio.Get();
    EXPECT_TRUE(userData.Get().ends_with("0 1 2 3 4 5 6 7 8 9 10 11 ")) << userData.Get();
}

TEST(Hosts, ASignalledAspectHoldsUntilItIsNoLongerRepeated) {
    const SoundDevices noDevices("");
    const auto target = std::make_shared<Target>();
    const AVVBISlicedLine signal = {.line = 23, .bitCount = 16, .service = kVBIWideScreen, .data = {0, 0x1C}};
    std::array<AVVBITransferBuffer, 8> buffers;
    const auto player = AVPublicInterfaceKavel::CreateMoviePlayer({.transferTarget = target});
    for (int64_t time = 90000; AVVBITransferBuffer & buffer : buffers) {
        buffer.time = time += 3600;
        buffer.payload = {reinterpret_cast<const uint8_t*>(&signal), sizeof signal};
        buffer.fields[0] = {23, 1};
        buffer.isPreSliced = true;
        target->filled[Target::kVBI].PutBuffer(&buffer);
    }
    ASSERT_TRUE(RunUntil([&] { return target->free[Target::kVBI].GetCount() == 8; }));
    EXPECT_EQ(player->GetSignalledAspect(), 9. / 16);
    EXPECT_TRUE(RunUntil([&] { return player->GetSignalledAspect() == 0; }));
}

TEST(Hosts, AnotherDevicePassesAudioThroughAndKeepsPlaceAndChannelMode) {
    const ScratchFolder folder;
    std::string arguments = "@args [ AES0 AES1 AES2 AES3 ]";
    for (const char byte : {'0', '1', '2', '3'})
        arguments += std::string(" @args.AES") + byte + " { type integer default 0 }";
    {
        const SoundDevices card(
            "pcm.sysdefault { type null hint.description \"Card, Speakers\" }\npcm.iec958 { " + arguments +
            " type file slave.pcm { type null } file \"" + folder / "heard" +
            "\" hint.description \"Card, Optical\" }");
        RefreshAudioDeviceList();
        PlayerRig player(
            IndexedClip(MakeNumberedClip(folder / "a.ts", "-c:v mpeg2video -c:a ac3 -ar 48000", 2)));
        player.Seek(20 * 3600);
        player->SetChannelMode(2);
        player->SetAudioDevice(FindAudioDeviceByName("configured@digital"), true);
        ASSERT_TRUE(RunUntil([&] { return !player->IsSeeking(); }));
        EXPECT_TRUE(player->IsPassThrough());
        EXPECT_EQ(player->GetChannelMode(), 2);
        EXPECT_EQ(player.screen->GetLast(), 20);
        player.PlayToEnd();
    }
    const SoundDevices noDevices("");
    RefreshAudioDeviceList();
    EXPECT_GT(Probe(folder / "heard", "-f spdif -show_packets").size(), 25u);
}

TEST(Hosts, AMovieOpenedAsTheWrongContainerPlaysOnceItIsCorrected) {
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    const IndexedClip clip(MakeNumberedClip(folder / "a.vob", "-c:v mpeg2video -c:a mp2 -f dvd", 2));
    Listener::Log log;
    Listener listener(log, "container");
    PlayerRig player(clip, [](PlayerRig::Movie& movie) { movie.containerKind = kContainerTransportStream; });
    player->AddClient(kClientOfContainer, listener);
    player->SetContainerKind(kContainerProgramStream);
    ASSERT_TRUE(RunUntil([&] { return log.Get() == "container5 "; }));
    EXPECT_EQ(player.Seek(30 * 3600), 30);
}

TEST(Hosts, ADVBHRecordingPlaysAndSeeks) {
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    const IndexedClip source(MakeNumberedClip(folder / "a.ts",
                                              "-an -c:v libx264 -bf 0 -g 10 -sc_threshold 0 -pix_fmt yuv420p",
                                              3, "25", "320x240"));
    RunFFmpeg("-f lavfi -i anoisesrc=d=3:r=24000:seed=1 -ac 2 -c:a aac -b:a 96k " + Quoted(folder / "a.m4a"));
    const auto audio = Packetize(folder / "a.m4a", 97, "-rtpflags latm");
    const auto timeOf = [](const std::vector<uint8_t>& packet) { return GetBE32(&packet.at(4)); };
    const auto isRTCP = [](const std::vector<uint8_t>& packet) { return packet.at(1) == 200; };

    DVBHWriter recording;
    std::vector<AVMovieIndexEntry> index;
    std::optional<uint32_t> start;
    auto nextAudio = audio.begin();
    for (const auto& packet : Packetize(source.path, 96)) {
        if (isRTCP(packet)) continue;
        if (!start) start = timeOf(packet);
        const int64_t time = timeOf(packet) - *start;
        if (time == std::ssize(index) * 10 * 3600) {
            index.push_back({std::ssize(recording.GetBytes()), time});
            recording.AddRecordingInformation();
        }
        recording.AddUDP(5000, packet);
        for (; nextAudio != audio.end() && (nextAudio - audio.begin()) * 3840 <= time; ++nextAudio)
            recording.AddUDP(5002, *nextAudio);
    }
    index.push_back({std::ssize(recording.GetBytes()), 75 * 3600});
    WriteWholeFile(source.path, {recording.GetBytes().begin(), recording.GetBytes().end()});

    ExpectOneGoodAttempt([&] {
        PlayerRig player(source, [&](PlayerRig::Movie& movie) {
            movie.containerKind = kContainerDVBH;
            movie.metaData = std::make_shared<AVMovieMetaData>(index);
        });
        for (const int number : {47, 3, 30}) EXPECT_EQ(player.Seek(number * 3600), number);
        player.screen->Clear();
        const std::vector<int> numbers = player.PlayToEnd();
        EXPECT_EQ(player.screen->audioCodec, kAudioCodecADTS);
        return numbers == Count(31, 75) ? "" : testing::PrintToString(numbers);
    });
}

TEST(Hosts, ErrorsAreShownAndThrownAndWarningsWaitForTheMainLoop) {
    std::vector<std::string> alerts;
    AVErrorInterfaceKavel errors([&](auto, const TCFString& message, const TCFString& explanation) {
        alerts.push_back(message.GetUTF8CString() + " / " + explanation.GetUTF8CString());
    });
    platform::EnsureApplication();
    std::thread([&] { errors.ReportWarning(-50); }).join();
    EXPECT_THROW(errors.ReportError(-108), LException);
    ASSERT_TRUE(RunUntil([&] { return alerts.size() == 2; }));
    EXPECT_TRUE(alerts[0].ends_with("pictures / -108")) << alerts[0];
    EXPECT_NE(alerts[1].find("(error -50)"), std::string::npos) << alerts[1];
}

}  // namespace
}  // namespace av
