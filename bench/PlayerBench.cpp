// The player's input against the share of a core that it may take, and its seeks against ffmpeg's.
#include "Bench.h"
#include "support/PlayerRig.h"
#include "support/StreamInput.h"

namespace {

const std::string kAt60Megabits =
    " -b:v 60M -minrate 60M -maxrate 60M -bufsize 9M -vf noise=alls=20:allf=t -c:a ac3";

/// The ratio is that of 2 % of a core to what demultiplexing and parsing take.
double MeasureInput(const std::string& name, const std::string& coding) {
    constexpr double kSeconds = 2;
    ScratchFolder scratch;
    StreamInput input(ReadWholeFile(MakeClip(scratch / name, coding + kAt60Megabits, kSeconds, "1920x1080")));
    input.keepsFrames = false;
    double best = 1e9;
    for (int run = 0; run < 9; ++run) {
        const double start = GetProcessorSeconds();
        input.Read();
        best = std::min(best, GetProcessorSeconds() - start);
    }
    const double share = best * 60e6 / (double(input.data.GetEnd()) * 8);
    std::printf("# %.0f Mbit/s; 60 take %.2f %% of a core\n", double(input.data.GetEnd()) * 8e-6 / kSeconds,
                share * 100);
    return 0.02 / share;
}

double MeasureSeeks(const std::string& coding, const std::string& size) {
    constexpr int kSeeks = 20;
    ScratchFolder scratch;
    const IndexedClip clip(MakeClip(scratch / "clip.ts", coding + " -c:a ac3", 4, size));
    PlayerRig player(clip);
    player.Seek(0);
    std::vector<double> times;
    for (int i = 1; i <= kSeeks; ++i) times.push_back(Seconds([&] { player.Seek(i * 37 % 100 * 3600); }, 1));
    std::ranges::sort(times);
    std::printf("# a seek takes %.0f ms, the slowest %.0f ms\n", times[kSeeks / 2] * 1000,
                times.back() * 1000);
    return Seconds([&] { RunFFmpeg("-ss 2.2 -i " + clip.path + " -frames:v 1 -f null -"); }, 3) /
           times[kSeeks / 2];
}

}  // namespace

BENCHMARK_RATIO("player-input-mpeg2-ts") {
    return MeasureInput("clip.ts", "-c:v mpeg2video");
}
BENCHMARK_RATIO("player-input-h264-ts") {
    return MeasureInput("clip.ts", "-c:v libx264 -preset ultrafast");
}
BENCHMARK_RATIO("player-input-mpeg2-ps") {
    return MeasureInput("clip.vob", "-c:v mpeg2video -f vob -muxrate 70M");
}
BENCHMARK_RATIO("player-seek-576i") {
    return MeasureSeeks("-c:v mpeg2video -g 15 -bf 2 -b:v 6M -flags +ildct+ilme", "720x576");
}
BENCHMARK_RATIO("player-seek-1080i") {
    return MeasureSeeks("-c:v mpeg2video -g 15 -bf 2 -b:v 18M -flags +ildct+ilme", "1920x1080");
}
BENCHMARK_RATIO("player-seek-h264") {
    return MeasureSeeks("-c:v libx264 -preset veryfast -g 25 -b:v 10M", "1920x1080");
}
