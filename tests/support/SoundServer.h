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

/// While it lives it is the default sound device, or only the desktop's, which ALSA's default passes by.
class SoundServer {
public:
    explicit SoundServer(bool isDefault = true)
        : devices_(isDefault ? "pcm.!default" + type_ + "ctl.!default" + type_
                             : "pcm.default cards.pcm.default\nctl.default cards.ctl.default\npcm.pulse" +
                                   type_ + "ctl.pulse" + type_) {
        // Else the system kills it when a busy machine has kept its real-time thread from sleeping for 0.2 s.
        // And it may end itself when a player closes whose memory it shares with the recorder.
        std::filesystem::create_directories(folder_ / ".config/pulse");
        std::ofstream(folder_ / ".config/pulse/daemon.conf") << "rlimit-rttime = -1\nenable-shm = no\n";
        server_ = Spawn(
            "pulseaudio -n --exit-idle-time=-1 --use-pid-file=no"
            " -L 'module-null-sink sink_name=t rate=48000 format=float32le norewinds=1'"
            " -L 'module-native-protocol-unix auth-anonymous=1 socket=" +
            folder_ / "p" + "'");
        const std::string question = "pactl -s unix:" + folder_ / "p" + " info >/dev/null 2>&1";
        while (std::system(question.c_str()) != 0 && waitpid(server_.id, nullptr, WNOHANG) == 0)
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

    /// From now on sound goes where nothing is recorded: to a device as a server has it without a card, which
    /// computes its silence two seconds ahead.
    void PlayWithoutCard() const {
        const std::string control = "pactl -s unix:" + folder_ / "p";
        RunCommand(control + " load-module module-null-sink sink_name=u && " + control +
                   " set-default-sink u");
    }

    /// In percent.
    int GetSinkVolume() const {
        const std::string text = RunCommand("pactl -s unix:" + folder_ / "p" + " get-sink-volume t");
        return std::atoi(text.substr(text.rfind(' ', text.find('%')) + 1).c_str());
    }
    void SetSinkVolume(int percent) const {
        RunCommand("pactl -s unix:" + folder_ / "p" + " set-sink-volume t " + std::to_string(percent) + "%");
    }
    /// The device takes samples and plays none, as a wireless one does while it wakes. The recording begins
    /// anew when it is awake. It falls asleep once nobody plays.
    void SetAsleep(bool isAsleep) {
        {
            const std::lock_guard lock(mutex_);
            recording_ = {};
        }
        const std::string control = "pactl -s unix:" + folder_ / "p";
        const std::string playing = control + " list sink-inputs | sed -n '/Corked: no/p'";
        while (isAsleep && !RunCommand(playing).empty()) usleep(10'000);
        RunCommand(control + " suspend-sink t " + (isAsleep ? "1" : "0"));
    }
    /// Also one that is paused.
    bool HasStream() const {
        return !RunCommand("pactl -s unix:" + folder_ / "p" + " list short sink-inputs").empty();
    }
    /// What it has got of a stream and hasn't played yet.
    int GetWaitingMicroseconds() const {
        const std::string list = "pactl -s unix:" + folder_ / "p" + " list sink-inputs";
        return std::atoi(RunCommand(list + " | sed -n 's/.*Buffer Latency: //p'").c_str());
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
        // It ends itself when the desktop's own server is on the session's bus.
        const std::string noBus = " DBUS_SESSION_BUS_ADDRESS=disabled:";
        // Where ./test has unpacked the server if it isn't installed.
        const std::string unpacked =
            Quoted(std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../../build/pulseaudio");
        FILE* pipe = popen(("echo $$; HOME=" + home + " XDG_RUNTIME_DIR=" + home +
                            " XDG_CONFIG_HOME=" + home + noBus + " PATH=\"$PATH\":" + unpacked +
                            " LD_LIBRARY_PATH=" + unpacked + " exec " + command + " 2>/dev/null")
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
    SoundDevices devices_;
    Process server_, recorder_;
    std::mutex mutex_;
    SoundRecording recording_;
    bool hasEnded_ = false;
    std::thread reader_;
};

/// Tells whether other programs kept the machine too busy for sound in real time while this object lived.
/// What the test does itself, and the programs that it started, never counts: it can't excuse its own faults.
class OverloadWatch {
public:
    bool IsOverloaded() const {
        const Ticks now = GetTicks();
        const int64_t all = now.all - start_.all, others = now.busy - now.own - (start_.busy - start_.own);
        return worstLateness_ > 10'000 && others * 4 > all;
    }

private:
    struct Ticks {
        int64_t all = 0, busy = 0, own = 0;  // of all processors together
    };

    static Ticks GetTicks() {
        Ticks ticks;
        std::ifstream total("/proc/stat");
        total.ignore(5);  // "cpu "
        int64_t value;    // user, nice, system, idle, waiting for disks, two of interrupts, other machines
        for (int i = 0; i < 8 && total >> value; ++i) {
            ticks.all += value;
            if (i != 3 && i != 4) ticks.busy += value;
        }

        std::map<int, std::pair<int, int64_t>> processes;  // parent and ticks
        std::error_code ignored;
        for (const auto& entry : std::filesystem::directory_iterator("/proc", ignored)) {
            std::ifstream file(entry.path() / "stat");
            std::string text;
            if (!std::isdigit(entry.path().filename().string()[0]) || !std::getline(file, text)) continue;
            std::istringstream fields(text.substr(text.rfind(')') + 4));  // behind the name and the state
            auto& [parent, own] = processes[std::stoi(entry.path().filename())];
            fields >> parent;
            std::string skipped;
            for (int i = 5; i < 14; ++i) fields >> skipped;
            for (int i = 0; i < 4 && fields >> value; ++i) own += value;  // with children that have ended
        }
        for (const auto& [id, process] : processes) {
            int ancestor = id;
            while (ancestor > 1 && ancestor != getpid()) {
                const auto found = processes.find(ancestor);
                ancestor = found == processes.end() ? 0 : found->second.first;
            }
            if (ancestor == getpid()) ticks.own += process.second;
        }
        return ticks;
    }

    void Run(std::stop_token stop) {
        constexpr int64_t kStep = 5'000;  // microseconds
        while (!stop.stop_requested()) {
            const int64_t due = platform::GetAudioHostTime() + kStep;
            usleep(kStep);
            worstLateness_ = std::max<int64_t>(worstLateness_, platform::GetAudioHostTime() - due);
        }
    }

    const Ticks start_ = GetTicks();
    std::atomic<int64_t> worstLateness_ = 0;
    std::jthread thread_{[this](std::stop_token stop) { Run(stop); }};
};

/// Sound in real time drops out on an overloaded machine. The attempt answers what was wrong, or nothing;
/// the test fails when something is wrong every time. An overloaded machine proves nothing: it gets a minute
/// to calm down, then the test is skipped.
inline void ExpectOneGoodAttempt(const std::function<std::string()>& attempt) {
    const auto patience = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    std::string faults;
    for (int count = 0; count < 8 && !testing::Test::IsSkipped();) {
        const OverloadWatch watch;
        const std::string fault = attempt();
        if (fault.empty()) return;
        if (!watch.IsOverloaded())
            faults += fault + "\n", ++count;
        else if (std::chrono::steady_clock::now() > patience)
            GTEST_SKIP() << "other programs keep the machine too busy for sound in real time: " << fault;
    }
    if (!faults.empty()) ADD_FAILURE() << faults;
}

/// For an attempt: ends it with a description unless the value lies in the range.
#define REQUIRE_BETWEEN(value, least, most)                                    \
    if (const double found = double(value); found < (least) || found > (most)) \
    return "line " + std::to_string(__LINE__) + ": " #value " is " + std::to_string(found)
