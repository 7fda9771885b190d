// Runs the foreign tools that judge our work, and makes the clips that it is judged with.
#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

/// How long tests wait for what must come. On a busy machine all takes long; only what hangs takes so long.
inline constexpr std::chrono::minutes kPatience(4);

/// A folder for the length of a test; it disappears with everything in it.
class ScratchFolder {
public:
    ScratchFolder() {
        std::string pattern = (std::filesystem::temp_directory_path() / "kavel-test-XXXXXX").string();
        if (!mkdtemp(pattern.data())) throw std::runtime_error("no scratch folder");
        path_ = std::filesystem::canonical(pattern);
    }
    ~ScratchFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    ScratchFolder(const ScratchFolder&) = delete;

    const std::filesystem::path& GetPath() const { return path_; }
    std::string operator/(const std::string& name) const { return (path_ / name).string(); }

private:
    std::filesystem::path path_;
};

/// One word for the shell, whatever is in it.
inline std::string Quoted(const std::string& text) {
    std::string quoted = "'";
    for (char c : text) quoted += c == '\'' ? std::string("'\\''") : std::string(1, c);
    return quoted + "'";
}

/// What the command prints. A command that fails fails the test, with what it said.
inline std::string RunCommand(const std::string& command) {
    ScratchFolder scratch;
    const std::string errors = scratch / "errors";
    FILE* pipe = popen(("( " + command + " ) </dev/null 2>" + Quoted(errors)).c_str(), "r");
    if (!pipe) throw std::runtime_error("no shell");
    std::string output;
    char buffer[65536];
    while (size_t count = fread(buffer, 1, sizeof buffer, pipe)) output.append(buffer, count);
    const int status = pclose(pipe);
    if (!WIFEXITED(status) || WEXITSTATUS(status) != 0) {
        std::ifstream said(errors);
        std::stringstream text;
        text << said.rdbuf();
        ADD_FAILURE() << command << "\nends with " << status << ": " << text.str();
    }
    return output;
}

/// Debian's own Python, which has the modules that the tests install; another one may come first on the path.
inline const std::string kPython = "/usr/bin/python3";

/// Runs ffmpeg; an existing result is replaced.
inline void RunFFmpeg(const std::string& arguments) {
    RunCommand("ffmpeg -v error -nostdin -y " + arguments);
}

/// Two seconds, 25 frames a second, 320 x 240 with moving pictures and a tone, coded as the arguments say:
/// MakeClip(folder / "a.mp4", "-c:v libx264 -bf 2 -c:a aac"). Later inputs and lengths may be given, too.
inline std::string MakeClip(const std::string& path, const std::string& coding, double seconds = 2,
                            const std::string& size = "320x240", const std::string& rate = "25") {
    const std::string length = std::to_string(seconds);
    RunFFmpeg("-f lavfi -i testsrc2=size=" + size + ":rate=" + rate + ":duration=" + length +
              " -f lavfi -i sine=frequency=440:sample_rate=48000:duration=" + length + " " + coding + " " +
              Quoted(path));
    return path;
}

/// One line of ffprobe's output: values by their names.
using ProbeRow = std::map<std::string, std::string>;

/// The rows that ffprobe prints for `-show_packets`, `-show_frames`, `-show_streams` …, in its order.
///
///     for (const ProbeRow& packet : Probe(file, "-select_streams v:0 -show_packets")) packet.at("pts");
inline std::vector<ProbeRow> Probe(const std::string& path, const std::string& arguments) {
    std::istringstream lines(RunCommand("ffprobe -v error -of default " + arguments + " " + Quoted(path)));
    std::vector<ProbeRow> rows;
    int depth = 0;  // sections inside a row (side data) add to it
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with("[/")) {
            --depth;
        } else if (line.starts_with("[")) {
            if (depth++ == 0) rows.emplace_back();
        } else if (const size_t equals = line.find('='); equals != std::string::npos && !rows.empty()) {
            rows.back().emplace(line.substr(0, equals), line.substr(equals + 1));
        }
    }
    return rows;
}

/// The MD5 of every decoded picture or audio frame, as `ffmpeg -f framemd5` prints them.
inline std::vector<std::string> FrameHashes(const std::string& path, const std::string& arguments) {
    std::istringstream lines(
        RunCommand("ffmpeg -v error -nostdin -i " + Quoted(path) + " " + arguments + " -f framemd5 -"));
    std::vector<std::string> hashes;
    for (std::string line; std::getline(lines, line);)
        if (!line.starts_with("#")) hashes.push_back(line.substr(line.rfind(' ') + 1));
    return hashes;
}

/// How often threads of this process go to sleep within that time.
inline int64_t CountWakeups(double seconds) {
    const auto count = [] {
        rusage usage = {};
        getrusage(RUSAGE_SELF, &usage);
        return int64_t(usage.ru_nvcsw);
    };
    const int64_t before = count();
    usleep(useconds_t(seconds * 1e6));
    return count() - before;
}

inline std::vector<uint8_t> ReadWholeFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}
inline void WriteWholeFile(const std::string& path, const std::vector<uint8_t>& bytes) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
}
