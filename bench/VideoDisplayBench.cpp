// HD video from the decoder to the screen, in real time on two processors with software GL. The ratio is the
// share of its frames that were seen on the screen, by the numbers burnt into them.
#include "Bench.h"
#include "support/Screen.h"
#include "support/VideoChain.h"

#include <sched.h>

#include <set>

using namespace video_chain;

namespace {

constexpr int kSeconds = 8;

/// Of the helpers and the display server that this process has started.
double GetChildrenSeconds(const std::string& name) {
    std::istringstream lines(RunCommand("cat /proc/" + std::to_string(getpid()) +
                                        "/task/*/children | xargs -n1 | "
                                        "xargs -I@ cat /proc/@/stat 2>/dev/null | grep '(" +
                                        name +
                                        "' | "
                                        "sed 's/.*) //' | cut -d' ' -f12,13"));
    double ticks = 0;
    for (double value; lines >> value;) ticks += value;
    return ticks / double(sysconf(_SC_CLK_TCK));
}

void KeepToTwoProcessors() {
    cpu_set_t allowed, kept;
    sched_getaffinity(0, sizeof allowed, &allowed);
    CPU_ZERO(&kept);
    for (int cpu = CPU_SETSIZE; cpu-- > 0 && CPU_COUNT(&kept) < 2;)
        if (CPU_ISSET(cpu, &allowed)) CPU_SET(cpu, &kept);
    sched_setaffinity(0, sizeof kept, &kept);
}

double Play(const std::string& coding) {
    const ScratchFolder folder;
    RunFFmpeg(NumberedInputs(kSeconds, "25", "1920x200") +
              " -f lavfi -i testsrc2=size=1920x880:rate=25:duration=" + std::to_string(kSeconds) +
              ",noise=alls=12:allf=t -filter_complex [0][2]vstack -an " + coding + " " +
              Quoted(folder / "clip.ts"));
    const Clip clip = ReadClip(folder / "clip.ts");
    KeepToTwoProcessors();

    Screen& screen = Screen::Get();
    const auto desktopWindow = screen.OpenWindow();
    const auto output = AVImageBufferContext(AVWindow::Create({}, true)).CreateVideoOutput();
    output->SetPort(&desktopWindow->GetContentView());
    output->SetBounds({0, 0, 960, 540});
    VideoChain chain(output);
    const auto readScreen = [&] {
        int number = 0;
        for (int bit = 0; bit < kNumberBits; ++bit)
            number |= (screen.GetPixel(96 * bit + 48, 40).green > 127) << bit;
        return number;
    };

    chain.clock->Stop();
    chain.clock->SetRate(1);
    std::atomic<bool> hasEnded = false;
    const std::jthread feeder([&] { chain.Play(clip), hasEnded = true; });
    if (!ServeUntil([&] {
            return chain.pool.IsStarved() && screen.GetPixel(5, 5).red < 50 &&
                   screen.GetPixel(40, 400).red > 200;
        }))
        return 0;
    const auto used = [] {
        return std::array{GetProcessorSeconds(), GetChildrenSeconds("Ostrev"), GetChildrenSeconds("Xvfb")};
    };
    const auto before = used();
    chain.clock->Start();
    std::set<int> seen;
    std::vector<double> delays;
    (void)ServeUntil([&] {
        if (const int number = readScreen(); seen.insert(number).second)
            delays.push_back(double(chain.clock->GetTime()) / 90 - number * 40);
        return hasEnded && (seen.contains(int(clip.size()) - 1) ||
                            chain.clock->GetTime() > (kSeconds + 1) * kTicksPerSecond);
    });
    const auto after = used();
    std::ranges::sort(delays);
    double load = 0;
    getloadavg(&load, 1);
    std::printf(
        "# cores: %.2f the player, %.2f its helper, %.2f the display server; on screen after %.0f ms "
        "(median); load %.1f\n",
        (after[0] - before[0]) / kSeconds, (after[1] - before[1]) / kSeconds,
        (after[2] - before[2]) / kSeconds, delays[delays.size() / 2], load);
    output->SetPort(nullptr);
    return double(seen.size()) / double(clip.size());
}

/// A process connects to one display server, and only before anything else has used the main loop.
double PlayInOwnProcess(const std::string& name, const std::string& coding) {
    if (getenv("BENCH_ALONE")) return Play(coding);
    const std::string said =
        RunCommand("BENCH_ALONE=1 " + Quoted(std::filesystem::read_symlink("/proc/self/exe")) + " " + name);
    std::printf("%s", said.substr(0, said.find(name)).c_str());
    return std::atof(said.substr(said.rfind(' ')).c_str());
}

}  // namespace

BENCHMARK_RATIO("video-display-1080i-mpeg2") {
    return PlayInOwnProcess("video-display-1080i-mpeg2",
                            "-c:v mpeg2video -flags +ildct+ilme -vf setfield=tff -bf 2 -b:v 17M");
}

BENCHMARK_RATIO("video-display-1080p-h264") {
    return PlayInOwnProcess("video-display-1080p-h264", "-c:v libx264 -preset veryfast -g 50 -b:v 10M");
}
