// A real sound server without a sound card: what the program plays is recorded, with the time it was heard.
#pragma once

#include "platform/sound/AudioOutput.h"
#include "support/Tools.h"

#include <signal.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

/// Makes these definitions all the sound devices that the process, and those it starts, can see.
class SoundDevices {
public:
    explicit SoundDevices(const std::string& definitions) {
        std::ofstream(folder_ / "asound.conf") << definitions << "\n";
        setenv("ALSA_CONFIG_PATH", (folder_ / "asound.conf").c_str(), 1);
    }
    ~SoundDevices() { unsetenv("ALSA_CONFIG_PATH"); }

private:
    ScratchFolder folder_;
};

/// Stereo at 48 kHz.
struct SoundRecording {
    static constexpr int kRate = 48000;
    std::vector<float> left, right;
    int64_t beginning = 0;  // platform::GetAudioHostTime

    int64_t GetTime(size_t index) const { return beginning + int64_t(index) * 1'000'000 / kRate; }
    size_t GetIndex(int64_t time) const {
        return std::min(size_t(std::max<int64_t>(time - beginning, 0) * kRate / 1'000'000), left.size());
    }
    /// The times at which the left channel passes the level after 20 ms below it.
    std::vector<int64_t> FindOnsets(float level) const {
        std::vector<int64_t> onsets;
        for (size_t i = 0, quietUntil = 0; i < left.size(); ++i) {
            if (std::abs(left[i]) < level) continue;
            if (i >= quietUntil) onsets.push_back(GetTime(i));
            quietUntil = i + kRate / 50;
        }
        return onsets;
    }
    float GetPeak(int64_t from, int64_t to) const {
        float peak = 0;
        for (size_t i = GetIndex(from); i < GetIndex(to); ++i) peak = std::max(peak, std::abs(left[i]));
        return peak;
    }
    /// The largest difference between neighbouring samples: a click stands out from a low tone.
    float GetLargestStep() const {
        float step = 0;
        for (size_t i = 1; i < left.size(); ++i) step = std::max(step, std::abs(left[i] - left[i - 1]));
        return step;
    }
};

/// While it lives it is the default sound device.
class SoundServer {
public:
    SoundServer() {
        server_ = Spawn(
            "pulseaudio -n --exit-idle-time=-1 --use-pid-file=no"
            " -L 'module-null-sink sink_name=t rate=48000 format=float32le norewinds=1'"
            " -L 'module-native-protocol-unix auth-anonymous=1 socket=" +
            folder_ / "p" + "'");
        while (!std::filesystem::exists(folder_ / "p") && waitpid(server_.id, nullptr, WNOHANG) == 0)
            usleep(10'000);
        recorder_ = Spawn("parec -s unix:" + folder_ / "p" +
                          " -d t.monitor --format=float32le --rate=48000 --channels=2 --latency-msec=5");
        reader_ = std::thread([this] { Record(); });
        WaitUntil(platform::GetAudioHostTime());
    }
    ~SoundServer() {
        Kill();
        reader_.join();
        pclose(recorder_.pipe);
        pclose(server_.pipe);
    }

    /// As if the device were unplugged.
    void Kill() {
        for (const Process& process : {server_, recorder_}) kill(process.id, SIGKILL);
    }

    /// In percent.
    int GetSinkVolume() const {
        const std::string text = RunCommand("pactl -s unix:" + folder_ / "p" + " get-sink-volume t");
        return std::atoi(text.substr(text.rfind(' ', text.find('%')) + 1).c_str());
    }
    void SetSinkVolume(int percent) const {
        RunCommand("pactl -s unix:" + folder_ / "p" + " set-sink-volume t " + std::to_string(percent) + "%");
    }
    /// It takes no sample and answers no call until it goes on.
    void SetHanging(bool isHanging) const { kill(server_.id, isHanging ? SIGSTOP : SIGCONT); }

    /// Waits until what is heard at that time is recorded.
    SoundRecording WaitUntil(int64_t time) {
        for (;; usleep(5'000)) {
            const std::lock_guard lock(mutex_);
            const size_t count = recording_.left.size();
            if (hasEnded_ || (count > 0 && recording_.GetTime(count) >= time)) return recording_;
        }
    }
    SoundRecording WaitFor(double seconds) {
        return WaitUntil(platform::GetAudioHostTime() + int64_t(seconds * 1e6));
    }

private:
    struct Process {
        FILE* pipe = nullptr;
        pid_t id = 0;
    };

    Process Spawn(const std::string& command) const {
        const std::string home = Quoted(folder_.GetPath());
        FILE* pipe = popen(("echo $$; HOME=" + home + " XDG_RUNTIME_DIR=" + home +
                            " XDG_CONFIG_HOME=" + home + " exec " + command + " 2>/dev/null")
                               .c_str(),
                           "r");
        char line[32];
        if (!pipe || !fgets(line, sizeof line, pipe)) throw std::runtime_error("no shell");
        return {pipe, std::atoi(line)};
    }

    void Record() {
        for (float block[2 * 96]; fread(block, sizeof block, 1, recorder_.pipe) == 1;) {
            const int64_t now = platform::GetAudioHostTime();
            const std::lock_guard lock(mutex_);
            const bool isFirst = recording_.left.empty();
            for (size_t i = 0; i < std::size(block); i += 2) {
                recording_.left.push_back(block[i]);
                recording_.right.push_back(block[i + 1]);
            }
            // The block that came with the least delay tells the time best.
            const int64_t lateness = now - recording_.GetTime(recording_.left.size());
            if (isFirst || lateness < 0) recording_.beginning += lateness;
        }
        const std::lock_guard lock(mutex_);
        hasEnded_ = true;
    }

    ScratchFolder folder_;
    const std::string type_ = " { type pulse server \"unix:" + folder_ / "p" + "\" }\n";
    SoundDevices devices_{"pcm.!default" + type_ + "ctl.!default" + type_};
    Process server_, recorder_;
    std::mutex mutex_;
    SoundRecording recording_;
    bool hasEnded_ = false;
    std::thread reader_;
};

/// Tells how late the machine has woken a thread while this object lives.
class LatenessWatch {
public:
    int64_t GetWorst() const { return worst_; }  // microseconds

private:
    void Run(std::stop_token stop) {
        constexpr int64_t kStep = 5'000;
        while (!stop.stop_requested()) {
            const int64_t due = platform::GetAudioHostTime() + kStep;
            usleep(kStep);
            worst_ = std::max<int64_t>(worst_, platform::GetAudioHostTime() - due);
        }
    }

    std::atomic<int64_t> worst_ = 0;
    std::jthread thread_{[this](std::stop_token stop) { Run(stop); }};
};

/// Sound in real time drops out on an overloaded machine. The attempt answers what was wrong, or nothing;
/// the test fails when something is wrong every time. While the machine is overloaded that proves nothing, so
/// it gets some minutes to calm down.
inline void ExpectOneGoodAttempt(const std::function<std::string()>& attempt) {
    constexpr int64_t kOverload = 10'000, kLongestOverload = 120'000'000;
    const int64_t start = platform::GetAudioHostTime();
    std::string faults;
    for (int count = 0; count < 8;) {
        const LatenessWatch watch;
        const std::string fault = attempt();
        if (fault.empty()) return;
        const bool isOverloaded = watch.GetWorst() > kOverload;
        faults += fault + (isOverloaded ? ", on an overloaded machine\n" : "\n");
        count += !isOverloaded || platform::GetAudioHostTime() - start > kLongestOverload;
    }
    ADD_FAILURE() << faults;
}

/// For an attempt: ends it with a description unless the value lies in the range.
#define REQUIRE_BETWEEN(value, least, most)                                    \
    if (const double found = double(value); found < (least) || found > (most)) \
    return "line " + std::to_string(__LINE__) + ": " #value " is " + std::to_string(found)
