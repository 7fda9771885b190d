// The preview's players against mpv: the same clip at the same size on the same display, with software GL. A
// seek counts from the command until the screen shows its frame.
#include "Bench.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "preview/index/GorimMPEGParserBase.h"
#include "support/WatchedPlayer.h"

#include <sys/socket.h>
#include <sys/un.h>

#include <random>

namespace {

struct Clip {
    const char *name, *coding;
    int rate;
    bool isInterlaced;
    const char* demuxerOffset =
        "0";  // mpv reaches a frame of a stream only when it starts a group of pictures early
};
constexpr Clip kMovie{"movie.mp4", "-c:v libx264 -preset veryfast -crf 23 -g 50 -sc_threshold 0 -c:a aac", 25,
                      false};
constexpr Clip kFastMovie{"fast.mp4", "-c:v libx264 -preset veryfast -crf 23 -g 120 -c:a aac", 60, false};
constexpr Clip kStream{"h264.ts", kMovie.coding, 25, false, "2"};
constexpr Clip kBroadcast{"mpeg2.ts",
                          "-c:v mpeg2video -flags +ildct+ilme -vf setfield=tff -b:v 15M -g 12 -bf 2 -c:a ac3",
                          25, true, "0.5"};
constexpr int kSeconds = 12;

std::string GetPath(const Clip& clip) {
    static const ScratchFolder folder;
    const std::string path = folder / clip.name;
    if (!std::filesystem::exists(path))
        MakeBusyNumberedClip(path, clip.coding, kSeconds, std::to_string(clip.rate), 1920, 1080);
    return path;
}

class Mpv {
public:
    Mpv(TestDesktop& desktop, const Clip& clip) {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        (desktop / "mpv").copy(address.sun_path, sizeof address.sun_path - 1);
        process = &desktop.Start(
            std::string("mpv --no-config --vo=gpu --gpu-sw=yes --ao=null --osc=no --osd-level=0 --pause") +
            " --keep-open --geometry=960x540 --input-ipc-server=" + Quoted(address.sun_path) +
            " --hr-seek-demuxer-offset=" + clip.demuxerOffset +
            (clip.isInterlaced ? " --deinterlace=yes " : " ") + Quoted(GetPath(clip)));
        screen.emplace(desktop);
        EXPECT_EQ(connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    }
    ~Mpv() {
        Send("quit");
        process->WaitForEnd();
        close(socket_);
    }

    void Send(const std::string& command) const {
        const std::string line = (command == "play"             ? "set pause no"
                                  : command == "pause"          ? "set pause yes"
                                  : command.starts_with("seek") ? command + " absolute+exact"
                                                                : command) +
                                 "\n";
        EXPECT_EQ(write(socket_, line.data(), line.size()), ssize_t(line.size()));
    }

    Process* process;
    std::optional<NumberOnScreen> screen;

private:
    const int socket_ = socket(AF_UNIX, SOCK_STREAM, 0);
};

/// The median, in seconds. The two count time from different moments of a stream, so a neighbor will do.
template <class Player>
double MeasureSeeks(Player& player, const Clip& clip) {
    std::mt19937 random(1);
    std::vector<double> times;
    for (int i = 0; i < 31; ++i) {
        const int half = kSeconds * clip.rate / 2,
                  frame = (i % 2 ? 0 : half) + 10 + int(random() % unsigned(half - 20));
        const double start = GetWallSeconds();
        player.Send("seek " + std::to_string(double(frame) / clip.rate));
        while (std::abs(player.screen->Get() - frame) > 1 && GetWallSeconds() - start < 5) usleep(300);
        if (GetWallSeconds() - start >= 5)
            throw std::runtime_error("a seek to frame " + std::to_string(frame) + " shows " +
                                     std::to_string(player.screen->Get()));
        times.push_back(GetWallSeconds() - start);
        usleep(150'000);
    }
    std::ranges::sort(times);
    return times[times.size() / 2];
}

/// From the command until the picture moves: the median, in seconds.
template <class Player>
double MeasureStarts(Player& player, const Clip& clip) {
    constexpr int kFrames = 3;
    std::vector<double> times;
    for (int i = 0; i < 15; ++i) {
        player.Send("pause");
        player.Send("seek " + std::to_string(i % 2 ? 7 : 3));
        usleep(700'000);
        const int first = player.screen->Get();
        const double start = GetWallSeconds();
        player.Send("play");
        player.screen->WatchUntil(first + kFrames);
        times.push_back(GetWallSeconds() - start - double(kFrames) / clip.rate);
    }
    std::ranges::sort(times);
    return times[times.size() / 2];
}

/// Cores.
template <class Player>
double MeasurePlaying(Player& player, const Clip& clip) {
    player.Send("play");
    player.screen->WatchUntil(clip.rate);
    const double before = player.process->GetProcessorSeconds(), start = GetWallSeconds();
    const auto seen = player.screen->WatchUntil((kSeconds - 1) * clip.rate);
    const double cores = (player.process->GetProcessorSeconds() - before) / (GetWallSeconds() - start);
    std::printf("# %zu of %d frames were seen\n", seen.size() - 1, seen.back().number - seen.front().number);
    return cores;
}

double Compare(const Clip& clip, const char* unit, const auto& measure) {
    TestDesktop desktop;
    double ours, theirs;
    {
        WatchedPlayer player(desktop, GetPath(clip));
        ours = measure(player, clip);
    }
    Mpv mpv(desktop, clip);
    theirs = measure(mpv, clip);
    std::printf("# %.3f %s against %.3f\n", ours, unit, theirs);
    return theirs / ours;
}

double CompareSeeks(const Clip& clip) {
    return Compare(clip, "s", [](auto& player, const Clip& played) { return MeasureSeeks(player, played); });
}
double CompareStarts(const Clip& clip) {
    return Compare(clip, "s", [](auto& player, const Clip& played) { return MeasureStarts(player, played); });
}
double ComparePlaying(const Clip& clip) {
    return Compare(clip, "cores",
                   [](auto& player, const Clip& played) { return MeasurePlaying(player, played); });
}

}  // namespace

BENCHMARK_RATIO("preview-seek-mp4") {
    return CompareSeeks(kMovie);
}
BENCHMARK_RATIO("preview-seek-ts-h264") {
    return CompareSeeks(kStream);
}
BENCHMARK_RATIO("preview-seek-ts-1080i") {
    return CompareSeeks(kBroadcast);
}
BENCHMARK_RATIO("preview-start-mp4") {
    return CompareStarts(kMovie);
}
BENCHMARK_RATIO("preview-start-ts-1080i") {
    return CompareStarts(kBroadcast);
}
BENCHMARK_RATIO("preview-play-mp4") {
    return ComparePlaying(kMovie);
}
BENCHMARK_RATIO("preview-play-mp4-60") {
    return ComparePlaying(kFastMovie);
}
BENCHMARK_RATIO("preview-play-ts-h264") {
    return ComparePlaying(kStream);
}
BENCHMARK_RATIO("preview-play-ts-1080i") {
    return ComparePlaying(kBroadcast);
}

/// Against ffprobe's list of packets.
BENCHMARK_RATIO("preview-index") {
    const std::string path = GetPath(kBroadcast);
    const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(path)).info;
    std::printf("# %.0f MB\n", double(info.byteSize) / 1e6);
    const auto index = [&] {
        GorimMPEGParserBase parser;
        parser.Begin(TFSSpec(path), info);
        while (parser.ParseNextBlock()) {
        }
    };
    return CompareSpeed(index, [&] {
        RunCommand("ffprobe -v error -select_streams v -show_entries packet=pos " + Quoted(path));
    });
}
