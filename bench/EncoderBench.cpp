// The whole kavel-convert command against the ffmpeg tool: same source, same sizes, same settings of the
// H.264 encoder.
#include "Bench.h"
#include "conversion/EncoderComponent.h"
#include "support/Tools.h"

#include <sys/resource.h>

#include <chrono>

namespace {

struct Case {
    int rate;            // of the moving picture; two of them make an interlaced one
    const char* source;  // what ffmpeg makes the clip with
    const char* file;
    const char (&preset)[5];
    const char* filter;  // what ffmpeg needs to come to the same picture
    int seconds = 12;
};
constexpr const char* kMPEG2 =
    "-vf tinterlace=interleave_top,fieldorder=tff -pix_fmt yuv420p -c:v mpeg2video -b:v 20M -flags "
    "+ilme+ildct -f mpegts";
constexpr Case kFilm = {25, "-c:v libx264 -preset veryfast -crf 23", "film.mkv", "H180", "null"};
constexpr Case kTelevision = {50, kMPEG2, "television.ts", "H180", "bwdif=mode=send_frame:deint=interlaced"};
constexpr const char* kCamera = "-c:v libx264 -preset veryfast -crf 20";
constexpr Case kSmallerMP4 = {25, kCamera, "clip.mp4", "H720", "scale=1280:720"};
constexpr Case kSmallerMatroska = {25, kCamera, "clip.mkv", "H720", "scale=1280:720"};
constexpr Case kSmallerStream = {25, kCamera, "clip.ts", "H720", "scale=1280:720"};
/// As cameras write it; the clips above have five times as many bits, and decoding them takes a third of the
/// time.
constexpr Case kLongMP4 = {25, "-c:v libx264 -preset veryfast -b:v 20M", "clip.mp4", "H720", "scale=1280:720",
                           60};
constexpr Case kLongTelevision = {
    50, kMPEG2, "television.ts", "H720", "bwdif=mode=send_frame:deint=interlaced,scale=1280:720", 60};

struct Cost {
    double seconds = 1e9, processorSeconds = 1e9;
    long kilobytes = 0;  // at most at one time

    void Add(const Cost& run) {
        seconds = std::min(seconds, run.seconds);
        processorSeconds = std::min(processorSeconds, run.processorSeconds);
        kilobytes = std::max(kilobytes, run.kilobytes);
    }
};

/// Runs in a process of its own, so that its memory can be told.
Cost Measure(const std::string& command) {
    const auto start = std::chrono::steady_clock::now();
    const pid_t child = fork();
    if (child == 0) _exit(execl("/bin/sh", "sh", "-c", ("exec " + command + " >/dev/null").c_str(), nullptr));
    int status = 0;
    rusage usage{};
    wait4(child, &status, 0, &usage);
    if (status != 0) throw std::runtime_error("the conversion failed");
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    const auto toSeconds = [](timeval value) { return double(value.tv_sec) + double(value.tv_usec) / 1e6; };
    return {time.count(), toSeconds(usage.ru_utime) + toSeconds(usage.ru_stime), usage.ru_maxrss};
}

/// What the H.264 encoder notes about its settings in the first picture: "options: cabac=1 ref=3 …".
std::string ReadEncoderSettings(const std::string& path) {
    return RunCommand("grep -a -m1 -o 'options: cabac[ -~]*' " + Quoted(path));
}

std::string FindSetting(const std::string& settings, const std::string& name) {
    const size_t start = settings.find(" " + name + "=") + name.size() + 2;
    return settings.substr(start, settings.find(' ', start) - start);
}

struct Ratios {
    double speed, memory;  // above 1 where ours is the better one
};

double FindMedian(std::vector<double> values) {
    std::ranges::nth_element(values, values.begin() + std::ssize(values) / 2);
    return values[values.size() / 2];
}

Ratios Compare(const Case& c) {
    ScratchFolder folder;
    const std::string source = folder / c.file, theirs = folder / "theirs.mp4", results = folder / "out";
    const std::string ours = results / std::filesystem::path(c.file).replace_extension("mp4");
    const std::string program =
        CBundle::GetMain()->GetFolder().GetPOSIXPath() + "/Contents/Linux/kavel-convert";
    const std::string seconds = std::to_string(c.seconds);
    std::filesystem::create_directory(results);
    RunFFmpeg("-f lavfi -i testsrc2=size=1920x1080:rate=" + std::to_string(c.rate) + ":duration=" + seconds +
              ",noise=alls=12:allf=t -f lavfi -i sine=duration=" + seconds + " -c:a ac3 " + c.source + " " +
              Quoted(source));
    KavelSettings settings = GetDefaultPreset();
    for (const KavelSettings& preset : GetEncoderPresets()) {
        if (preset.code == int32_t(FourCC(c.preset))) settings = preset;
    }

    Cost our, their;
    std::vector<double> speeds;  // one after the other, so that a busy machine slows both down
    for (int run = 0; run < 3; ++run) {
        const Cost ourRun = Measure(Quoted(program) + " --replace --encoder MC --preset " + c.preset +
                                    " --to " + Quoted(results) + " " + Quoted(source));
        const std::string used = ReadEncoderSettings(ours);
        const std::string command =
            "ffmpeg -v error -nostdin -y -i " + Quoted(source) + " -vf " + Quoted(c.filter) +
            " -pix_fmt yuv420p -c:v libx264 -preset medium -crf " + FindSetting(used, "crf") + " -maxrate " +
            FindSetting(used, "vbv_maxrate") + "k -bufsize " + FindSetting(used, "vbv_bufsize") + "k -g " +
            FindSetting(used, "keyint") + " -c:a aac -ac 2 -b:a " +
            std::to_string(settings.params.audioBitRate) + "k " + Quoted(theirs);
        const Cost theirRun = Measure(command);
        our.Add(ourRun);
        their.Add(theirRun);
        speeds.push_back(theirRun.seconds / ourRun.seconds);
        if (ReadEncoderSettings(theirs) != used) throw std::runtime_error("the settings differ: " + used);
    }
    std::printf("# %.1f s (processor %.1f) against %.1f (%.1f)\n", our.seconds, our.processorSeconds,
                their.seconds, their.processorSeconds);
    return {FindMedian(speeds), double(their.kilobytes) / double(our.kilobytes)};
}

BENCHMARK_RATIO("encoder/1080p-h264") {
    return Compare(kFilm).speed;
}
BENCHMARK_RATIO("encoder/1080i-mpeg2") {
    return Compare(kTelevision).speed;
}
BENCHMARK_RATIO("encoder/720p-from-mp4") {
    return Compare(kSmallerMP4).speed;
}
BENCHMARK_RATIO("encoder/720p-from-mkv") {
    return Compare(kSmallerMatroska).speed;
}
BENCHMARK_RATIO("encoder/720p-from-ts") {
    return Compare(kSmallerStream).speed;
}
BENCHMARK_RATIO("encoder/minute-of-mp4") {
    return Compare(kLongMP4).speed;
}
BENCHMARK_RATIO("encoder/minute-of-1080i-mpeg2") {
    return Compare(kLongTelevision).speed;
}
BENCHMARK_RATIO("encoder/memory") {
    return Compare(kFilm).memory;
}

}  // namespace
